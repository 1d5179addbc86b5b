#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "VexoKit/Identity/ServiceAddress.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <QCoreApplication>
#include <QSysInfo>
#include <QUrlQuery>

QString symbolName(VexoFeedbackKind kind) {
    switch (kind) {
    case VexoFeedbackKind::bug: return QStringLiteral("ladybug.fill");
    case VexoFeedbackKind::feature: return QStringLiteral("sparkles");
    case VexoFeedbackKind::newApp: return QStringLiteral("lightbulb.fill");
    case VexoFeedbackKind::general: break;
    }
    return QStringLiteral("bubble.left.and.bubble.right.fill");
}

QString title(VexoFeedbackKind kind) {
    switch (kind) {
    case VexoFeedbackKind::bug: return vexoText("Bug Report", "Hata Bildirimi");
    case VexoFeedbackKind::feature: return vexoText("Feature & Improvement", "Özellik & İyileştirme");
    case VexoFeedbackKind::newApp: return vexoText("New App Idea", "Yeni Program Fikri");
    case VexoFeedbackKind::general: break;
    }
    return vexoText("General Feedback", "Genel Görüş");
}

static QString wireName(VexoFeedbackKind kind) {
    return kind == VexoFeedbackKind::newApp ? QStringLiteral("new_app") : Platform::rawValue(kind);
}

namespace VexoFeedbackService {

QString resolvedCurrentAppName(const QString& fallback) {
    const QString name = QCoreApplication::applicationName().trimmed(); // the process's, where none was given
    return name.isEmpty() ? fallback : name;
}

QString normalizedAppSlug(const QString& appName) {
    QString slug;
    for (const char32_t character : appName.toLower().toUcs4())
        if (QChar::isLetterOrNumber(character) || QChar::isMark(character)) slug += QString::fromUcs4(&character, 1);
    return slug;
}

QString currentOSDescription() {
    return QStringLiteral("%1 (%2)").arg(QSysInfo::prettyProductName(), QSysInfo::currentCpuArchitecture());
}

QUrl webFeedbackURL(const QString& appName, const VexoAppVersion& version, VexoFeedbackKind kind, VexoLanguage language,
                    const std::optional<QString>& baseURL) {
    const ServiceAddress address{"PELLANDON_FEEDBACK_BASE_URL", vexoIdentifier(QStringLiteral("feedbackBaseURL")),
                                 QStringLiteral("https://www.pellandon.example")};
    const QString path = language == VexoLanguage::tr ? QStringLiteral("/tr/geri-bildirim")
                                                      : u'/' + language.rawValue() + QStringLiteral("/feedback");
    QUrl url(address.resolved(baseURL) + path);
    QUrlQuery query;
    query.addQueryItem(QStringLiteral("type"), wireName(kind));
    query.addQueryItem(QStringLiteral("source"), QStringLiteral("desktop_app"));
    query.addQueryItem(QStringLiteral("os"), currentOSDescription());
    const QString slug = normalizedAppSlug(appName);
    if (!slug.isEmpty()) query.addQueryItem(QStringLiteral("app"), slug);
    if (!version.shortVersion.isEmpty()) query.addQueryItem(QStringLiteral("version"), version.shortVersion);
    url.setQuery(query);
    return url;
}

} // namespace VexoFeedbackService
