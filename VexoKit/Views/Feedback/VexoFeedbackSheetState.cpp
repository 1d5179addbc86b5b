/*
 * Carries out what the sheet's buttons do. Pasted and chosen pictures both pass through attach(),
 * which reads and scales them in the background and then adds them to the list; submitFeedback()
 * copies the fields into a report and waits for a receipt or an error. The sheet learns of the
 * outcome through the published members.
 */
#include "VexoKit/Views/Feedback/VexoFeedbackSheetState.h"
#include "VexoKit/Texts/VexoText.h"
#include <QBuffer>
#include <QClipboard>
#include <QGuiApplication>

using VexoFeedbackService::maxScreenshotBytes;

// Of a file that is too large, one byte too many is read; of one that can't be read, nothing.
static VexoFeedbackScreenshot screenshotFromFile(const QString& path) {
    // Suffixes are compared in lower case, and one not listed counts as PNG: "Shot.JPG" gives
    // image/jpeg, "shot.png" the default.
    static const QMap<QString, QString> types{
        {"jpg", "image/jpeg"}, {"jpeg", "image/jpeg"}, {"webp", "image/webp"}, {"gif", "image/gif"}};
    const QFileInfo info(path);
    QFile file(path);
    return {.filename = info.fileName(),
            .mimeType = types.value(info.suffix().toLower(), "image/png"),
            .data = info.isFile() && file.open(QFile::ReadOnly) ? file.read(maxScreenshotBytes + 1) : QByteArray()};
}

bool VexoFeedbackSheetState::hasRoom() {
    if (screenshots->size() < VexoFeedbackService::maxScreenshots) return true;
    errorMessage = VexoFeedbackError(VexoFeedbackError::Kind::tooManyScreenshots).text();
    return false;
}

QCoro::Task<bool> VexoFeedbackSheetState::attach(std::function<VexoFeedbackScreenshot()> read) {
    // `read` runs in the background, so it must bring its data along and not touch the state. The
    // preview covers at least 224 by 136: a picture of 1600 by 800 becomes 272 by 136.
    const Attachment attachment = co_await Platform::inBackground([read] {
        Attachment made{read()};
        const QImage picture = QImage::fromData(made.screenshot.data);
        if (!picture.isNull())
            made.preview = picture.scaled(224, 136, Qt::KeepAspectRatioByExpanding, Qt::SmoothTransformation);
        return made;
    });
    // Room is checked again because other pictures may have been added during the wait. Empty data
    // ends it without a message.
    if (attachment.screenshot.data.isEmpty() || !hasRoom()) co_return false;
    if (attachment.screenshot.data.size() > maxScreenshotBytes) {
        errorMessage = VexoFeedbackError(VexoFeedbackError::Kind::screenshotTooLarge).text();
        co_return false;
    }
    screenshots = *screenshots + QList{attachment};
    co_return true;
}

QCoro::Task<> VexoFeedbackSheetState::pasteFromClipboard(VexoLanguage language) {
    // Cleared first, since hasRoom() puts its own message there.
    errorMessage = QString();
    if (!hasRoom()) co_return;
    const QMimeData* clipboard = QGuiApplication::clipboard()->mimeData();
    const QByteArray png = clipboard ? clipboard->data("image/png") : QByteArray();
    // PNG bytes are kept as they are; only without them is the image taken, to be encoded below.
    // Both are fetched here because the clipboard belongs to the GUI thread.
    const QImage other = png.isEmpty() ? QGuiApplication::clipboard()->image() : QImage();
    if (png.isEmpty() && other.isNull()) {
        statusHint = vexoText(
            "No image found on the clipboard right now. Take a screenshot first, then click Paste.",
            "Panoda görsel bulunamadı. Önce ekran görüntüsü alıp ardından Panodan Yapıştır'a tıklayın.", {}, language);
        co_return;
    }
    const auto readScreenshotFromPasteboard = [png, other] {
        VexoFeedbackScreenshot screenshot{
            .filename = QStringLiteral("clipboard-%1.png").arg(QDateTime::currentSecsSinceEpoch()),
            .mimeType = "image/png",
            .data = png};
        if (QBuffer encoded(&screenshot.data); png.isEmpty()) other.save(&encoded, "PNG");
        return screenshot;
    };
    if (co_await attach(readScreenshotFromPasteboard))
        statusHint = vexoText("Screenshot pasted from clipboard.", "Panodaki ekran görüntüsü eklendi.", {}, language);
}

QCoro::Task<> VexoFeedbackSheetState::pickScreenshotsFromDisk(Platform::Desktop& desktop) {
    errorMessage = QString();
    const QStringList paths =
        co_await desktop.chooseFiles({.extensions = {"png", "jpg", "jpeg", "webp", "gif"}, .multiple = true});
    for (const QString& path : paths) {
        // With one place left and three readable files of allowed size, the first goes in and the
        // second ends the loop with the error. A file that is too large doesn't end it.
        if (!hasRoom()) break;
        co_await attach([path] { return screenshotFromFile(path); });
    }
}

void VexoFeedbackSheetState::removeScreenshot(const QUuid& id) {
    screenshots.change([&](auto& list) { list.removeIf([&](const Attachment& item) { return item.id() == id; }); });
}

// The options come by value, as the coroutine can outlast the caller's.
QCoro::Task<> VexoFeedbackSheetState::submitFeedback(VexoFeedbackSheetOptions options) {
    errorMessage = QString();
    isSubmitting = true;
    // Resets the flag on every way out, also when an exception other than VexoFeedbackError passes
    // through.
    const auto ended = atExit([this] { isSubmitting = false; });
    VexoFeedbackReport report{options.appName, options.version, *kind, *email,           *senderName,
                              *subject,        *message,        {},    options.language, options.baseURL};
    for (const Attachment& attachment : *screenshots) report.screenshots << attachment.screenshot;
    try {
        receipt = co_await VexoFeedbackService::submit(report);
    } catch (const VexoFeedbackError& error) {
        // The fields keep what was entered, so the report can be sent again.
        errorMessage = error.text();
    }
}

void VexoFeedbackSheetState::sendAnother() {
    // Kind, email and name stay for the next report.
    receipt = std::nullopt;
    for (auto* text : {&subject, &message, &errorMessage}) *text = QString();
    screenshots = QList<Attachment>();
}
