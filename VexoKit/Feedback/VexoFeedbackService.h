/*
 * Declares what passes between a feedback form and the vendor's server: the report with its
 * screenshots goes into submit(), and a receipt or a VexoFeedbackError comes out. The limits stand
 * here too, so that a form can apply the same ones before it sends.
 */
#pragma once
#include "VexoKit/Log/VexoAppVersion.h"
#include "VexoKit/Texts/VexoLanguage.h"
#include <QCoroTask>
#include <QUrl>

// A new kind also needs a case in symbolName() and title(), which otherwise treat it as general.
enum class VexoFeedbackKind { bug, feature, newApp, general };
QString symbolName(VexoFeedbackKind kind);
QString title(VexoFeedbackKind kind, VexoLanguage language);

struct VexoFeedbackScreenshot {
    // Made anew for each screenshot constructed, while a copy keeps it. It is not sent.
    QUuid id = QUuid::createUuid();
    QString filename, mimeType;
    QByteArray data;
    QString formattedSize() const;
};

struct VexoFeedbackReport {
    QString appName;
    VexoAppVersion version;
    VexoFeedbackKind kind = VexoFeedbackKind::feature;
    QString email, senderName, subject, message;
    QList<VexoFeedbackScreenshot> screenshots = {};
    VexoLanguage language = VexoLanguage::current();
    // Where unset, resolvedBaseURL() has to find the address without it.
    std::optional<QString> baseURL = {};
};

struct VexoFeedbackReceipt {
    QString referenceCode;
    // The server's count, or the number of screenshots sent where the answer gives none.
    qint64 attachmentsCount = 0;
    QString message;
    bool operator==(const VexoFeedbackReceipt&) const = default;
};

class VexoFeedbackError : public Platform::Error {
public:
    enum class Kind {
        tooManyScreenshots,
        screenshotTooLarge,
        serverRejected,
        networkFailure,
        invalidEndpoint,
        invalidEmail,
        messageTooShort
    };
    // The text is composed here, once; callers that need to tell failures apart use the kind.
    explicit VexoFeedbackError(Kind kind, const QString& detail = {});
    Kind kind;
};

// Reports and wishes for the vendor.
namespace VexoFeedbackService {

inline constexpr int maxScreenshots = 5;
inline constexpr qint64 maxScreenshotBytes = 5 << 20;

// Checks the report and sends it, once. Throws VexoFeedbackError.
QCoro::Task<VexoFeedbackReceipt> submit(VexoFeedbackReport report);
QString resolvedBaseURL(const std::optional<QString>& override);
QByteArray buildMultipartBody(const QByteArray& boundary, const QList<std::pair<QString, QString>>& fields,
                              const QList<VexoFeedbackScreenshot>& screenshots);

// The web form, filled in with what the program knows. Open it with Desktop::open().
QUrl webFeedbackURL(const QString& appName, const VexoAppVersion& version, VexoFeedbackKind kind, VexoLanguage language,
                    const std::optional<QString>& baseURL = {});

QString resolvedCurrentAppName(const QString& fallback); // of the running program
QString normalizedAppSlug(const QString& appName);
QString currentOSDescription();

} // namespace VexoFeedbackService
