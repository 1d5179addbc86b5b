/*
 * Sends feedback to the vendor's server and builds the address of the web form that can be used
 * instead. submit() checks the report, resolves the address, turns the report into form fields and
 * a multipart body, posts it and reads the answer into a receipt. webFeedbackURL() shares the
 * address check and the wire names with it. Nothing is kept between calls; what a call needs comes
 * from its arguments and from the running system.
 */
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Identity/ServiceAddress.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <QCoreApplication>
#include <QSysInfo>
#include <QTextBoundaryFinder>
#include <QUrlQuery>

QString symbolName(VexoFeedbackKind kind) {
    switch (kind) {
    case VexoFeedbackKind::bug: return QStringLiteral("ladybug.fill");
    case VexoFeedbackKind::feature: return QStringLiteral("sparkles");
    case VexoFeedbackKind::newApp: return QStringLiteral("lightbulb.fill");
    // Leaves for the return below, which also serves a value outside the enum. With no default
    // label, the compiler can warn when a new kind has no case.
    case VexoFeedbackKind::general: break;
    }
    return QStringLiteral("bubble.left.and.bubble.right.fill");
}

QString title(VexoFeedbackKind kind, VexoLanguage language) {
    switch (kind) {
    case VexoFeedbackKind::bug: return vexoText("Bug Report", "Hata Bildirimi", {}, language);
    case VexoFeedbackKind::feature: return vexoText("Feature & Improvement", "Özellik & İyileştirme", {}, language);
    case VexoFeedbackKind::newApp: return vexoText("New App Idea", "Yeni Program Fikri", {}, language);
    case VexoFeedbackKind::general: break;
    }
    return vexoText("General Feedback", "Genel Görüş", {}, language);
}

// Goes into both the posted form and the web address, so the two routes name a kind alike. For a
// new app it also stands in for the slug, as there is no existing program to name.
static QString wireName(VexoFeedbackKind kind) {
    return kind == VexoFeedbackKind::newApp ? QStringLiteral("new_app") : Platform::rawValue(kind);
}

QString VexoFeedbackScreenshot::formattedSize() const { return VexoByteFormatter::format(data.size()); }

// Only two kinds use the detail: a rejection shows it as the whole message, a network failure sets
// it into a sentence. For the others it is ignored.
static QString describe(VexoFeedbackError::Kind kind, const QString& detail) {
    using enum VexoFeedbackError::Kind;
    switch (kind) {
    case tooManyScreenshots:
        return vexoText("You can attach up to {0} screenshots.", "En fazla {0} ekran görüntüsü ekleyebilirsiniz.",
                        {VexoFeedbackService::maxScreenshots});
    case screenshotTooLarge:
        return vexoText("Each screenshot must be smaller than {0} MB.", "Her ekran görüntüsü en fazla {0} MB olabilir.",
                        {VexoFeedbackService::maxScreenshotBytes >> 20});
    case serverRejected: return detail;
    case networkFailure:
        return vexoText(
            "The PellandOn feedback server couldn't be reached ({0}). You can open the feedback page in your browser "
            "instead.",
            "PellandOn geri bildirim sunucusuna ulaşılamadı ({0}). Dilerseniz tarayıcıdan göndermeyi deneyebilirsiniz.",
            {detail});
    case invalidEndpoint:
        return vexoText("Feedback server address could not be resolved.", "Geri bildirim sunucu adresi çözümlenemedi.");
    case invalidEmail:
        return vexoText("Please enter a valid email address.", "Lütfen geçerli bir e-posta adresi girin.");
    case messageTooShort: break;
    }
    return vexoText("Please write a bit more detail (at least 10 characters).",
                    "Lütfen en az 10 karakterlik kısa bir açıklama yazın.");
}

VexoFeedbackError::VexoFeedbackError(Kind kind, const QString& detail) : Error(describe(kind, detail)), kind(kind) {}

// As a reader counts them.
static int characters(const QString& text) {
    int count = 0;
    // Counts grapheme boundaries, so a letter with a separate combining accent is one character
    // although it takes two QChars. At the end the finder returns -1, which stops the loop; an
    // empty text gives 0.
    for (QTextBoundaryFinder finder(QTextBoundaryFinder::Grapheme, text); finder.toNextBoundary() > 0;) ++count;
    return count;
}

// Throws at the first rule broken, so the order decides which message the user sees. Texts are
// trimmed as in formFields(), so that the lengths checked are those of what is sent. The limits
// themselves are allowed: five screenshots pass, and so does one of exactly the largest size.
static void validate(const VexoFeedbackReport& report) {
    using enum VexoFeedbackError::Kind;
    const QString email = report.email.trimmed();
    if (!email.contains(u'@') || !email.contains(u'.') || characters(email) <= 4) throw VexoFeedbackError(invalidEmail);
    if (characters(report.message.trimmed()) < 10) throw VexoFeedbackError(messageTooShort);
    if (report.screenshots.size() > VexoFeedbackService::maxScreenshots) throw VexoFeedbackError(tooManyScreenshots);
    for (const auto& screenshot : report.screenshots)
        if (screenshot.data.size() > VexoFeedbackService::maxScreenshotBytes)
            throw VexoFeedbackError(screenshotTooLarge);
}

static QList<std::pair<QString, QString>> formFields(const VexoFeedbackReport& report) {
    using namespace VexoFeedbackService;
    // Trimmed before it is measured, so blanks do not count. A subject of fewer than three
    // characters, such as "ok", gives way to the app's name and the title of the kind in the
    // report's language.
    const QString subject = report.subject.trimmed();
    return {
        {"type", wireName(report.kind)},
        {"program_slug",
         report.kind == VexoFeedbackKind::newApp ? wireName(report.kind) : normalizedAppSlug(report.appName)},
        {"program_name", report.appName},
        {"email", report.email.trimmed()},
        {"sender_name", report.senderName.trimmed()},
        {"subject", characters(subject) >= 3 ? subject : report.appName + " — " + title(report.kind, report.language)},
        {"message", report.message.trimmed()},
        {"app_version", report.version.shortVersion},
        {"os_info", currentOSDescription()},
        {"locale", report.language.rawValue()},
        {"source", "desktop_app"}};
}

// Invalid unless it is a web address: the desktop would open anything else too, as a file or in another program.
static QUrl vendorAddress(const std::optional<QString>& baseURL, const QString& path) {
    // Strict parsing makes a malformed address invalid, where the tolerant mode would try to
    // repair it.
    const QUrl url(VexoFeedbackService::resolvedBaseURL(baseURL) + path, QUrl::StrictMode);
    // QUrl keeps the scheme in lower case, so "HTTPS" passes as well.
    const bool isWeb = url.scheme() == u"https" || url.scheme() == u"http";
    return url.isValid() && isWeb && !url.host().isEmpty() ? url : QUrl();
}

namespace VexoFeedbackService {

QByteArray buildMultipartBody(const QByteArray& boundary, const QList<std::pair<QString, QString>>& fields,
                              const QList<VexoFeedbackScreenshot>& screenshots) {
    // Ends just after the quote that opens the name, so each part goes on with its field name and
    // closes the quote itself.
    const QByteArray opening = "--" + boundary + "\r\nContent-Disposition: form-data; name=\"";
    QByteArray body;
    // Empty values are left out, so an optional field such as the sender's name is missing rather
    // than blank.
    for (const auto& [name, value] : fields)
        if (!value.isEmpty()) body += opening + name.toUtf8() + "\"\r\n\r\n" + value.toUtf8() + "\r\n";
    for (const auto& screenshot : screenshots) {
        // A quote or line break in the name would end the quoted value or the header line early.
        const QString filename = QString(screenshot.filename).remove(u'"').remove(u'\r').remove(u'\n');
        body += opening + "screenshots[]\"; filename=\"" + filename.toUtf8() +
                "\"\r\nContent-Type: " + screenshot.mimeType.toUtf8() + "\r\n\r\n" + screenshot.data + "\r\n";
    }
    // The two dashes after the last boundary mark the end of the body. The boundary must be the
    // one announced in the Content-Type header.
    return body + "--" + boundary + "--\r\n";
}

// The report is taken by value because the coroutine still reads it after the wait, when a
// caller's object might be gone. Errors thrown in here reach the caller when it awaits the task.
QCoro::Task<VexoFeedbackReceipt> submit(VexoFeedbackReport report) {
    using enum VexoFeedbackError::Kind;
    validate(report);
    const QUrl endpoint = vendorAddress(report.baseURL, "/api/v1/feedback");
    if (!endpoint.isValid()) throw VexoFeedbackError(invalidEndpoint);

    // A fresh UUID makes it practically impossible for the boundary to occur inside a screenshot,
    // where it would end the part too soon.
    const QByteArray boundary = "VexoFeedback-" + QUuid::createUuid().toByteArray(QUuid::WithoutBraces).toUpper();
    Platform::Http::Response reply;
    try {
        reply = co_await Platform::Http::send(
            {.url = endpoint,
             .method = "POST",
             .headers = {{"Content-Type", "multipart/form-data; boundary=" + boundary},
                         {"Accept", "application/json"},
                         {"User-Agent", "PellandOn/" + report.appName.toUtf8() + " VexoKit"}},
             .body = buildMultipartBody(boundary, formFields(report), report.screenshots),
             .timeout = std::chrono::seconds(25),
             .mustArriveWhole = true});
    } catch (const Platform::Http::Error& error) {
        throw VexoFeedbackError(networkFailure, error.text());
    }

    // Read before the status is looked at, because a refusal may also explain itself in "message".
    // Without a reason the error shows the status, such as "HTTP 503".
    const QJsonObject answer = LenientJson::object(reply.body);
    if (!reply.ok()) {
        const QString reason = answer["message"].toString();
        throw VexoFeedbackError(serverRejected, reason.isEmpty() ? "HTTP " + QString::number(reply.status) : reason);
    }
    // Each value has a fallback, so a successful reply that lacks them still yields a full
    // receipt. If no count comes back for three screenshots, the receipt says 3.
    co_return VexoFeedbackReceipt{
        answer["reference_code"].toString("VEXO-FB-OK"),
        answer["attachments_count"].toInteger(report.screenshots.size()),
        answer["message"].toString(vexoText("Thank you! Your feedback has been received.",
                                            "Teşekkürler! Geri bildiriminiz bize ulaştı.", {}, report.language))};
}

QString resolvedCurrentAppName(const QString& fallback) {
    const QString name = QCoreApplication::applicationName().trimmed(); // the process's, where none was given
    return name.isEmpty() ? fallback : name;
}

QString normalizedAppSlug(const QString& appName) {
    QString slug;
    // Goes by whole code points, so a letter beyond the 16-bit range is not split into two
    // surrogates. "Disk Tool 2!" becomes "disktool2"; a name of symbols alone gives an empty slug,
    // which callers must expect.
    for (const char32_t character : appName.toLower().toUcs4())
        if (QChar::isLetterOrNumber(character) || QChar::isMark(character)) slug += QString::fromUcs4(&character, 1);
    return slug;
}

QString currentOSDescription() {
    return QStringLiteral("%1 (%2)").arg(QSysInfo::prettyProductName(), QSysInfo::currentCpuArchitecture());
}

// The result is not checked here; vendorAddress() does that once the path is attached.
QString resolvedBaseURL(const std::optional<QString>& override) {
    const ServiceAddress address{"PELLANDON_FEEDBACK_BASE_URL", vexoIdentifier(QStringLiteral("feedbackBaseURL")),
                                 QStringLiteral("https://www.pellandon.example")};
    return address.resolvedBase(override);
}

QUrl webFeedbackURL(const QString& appName, const VexoAppVersion& version, VexoFeedbackKind kind, VexoLanguage language,
                    const std::optional<QString>& baseURL) {
    // Turkish has a translated path of its own; other languages differ only in the first part, so
    // a raw value of "de" gives "/de/feedback".
    const QString path = language == VexoLanguage::tr ? QStringLiteral("/tr/geri-bildirim")
                                                      : u'/' + language.rawValue() + QStringLiteral("/feedback");
    QUrl url = vendorAddress(baseURL, path);
    // Callers get an empty address and have to test for it before opening it.
    if (!url.isValid()) return {};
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
