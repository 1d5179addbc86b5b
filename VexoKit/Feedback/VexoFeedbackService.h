#pragma once
#include "VexoKit/Log/VexoAppVersion.h"
#include "VexoKit/Texts/VexoLanguage.h"
#include <QUrl>

enum class VexoFeedbackKind { bug, feature, newApp, general };
QString symbolName(VexoFeedbackKind kind);
QString title(VexoFeedbackKind kind);

// Reports and wishes for the vendor.
namespace VexoFeedbackService {

// The web form, filled in with what the program knows. Open it with Desktop::open().
QUrl webFeedbackURL(const QString& appName, const VexoAppVersion& version, VexoFeedbackKind kind, VexoLanguage language,
                    const std::optional<QString>& baseURL = {});

QString resolvedCurrentAppName(const QString& fallback); // of the running program
QString normalizedAppSlug(const QString& appName);
QString currentOSDescription();

} // namespace VexoFeedbackService
