#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Views/Feedback/VexoFeedbackSheet.h"

// What has been entered into the feedback sheet, and what its buttons do. A report under way is still delivered when
// the sheet goes.
struct VexoFeedbackSheetState : Platform::TaskOwner {
    struct Attachment {
        VexoFeedbackScreenshot screenshot;
        QImage preview; // null where it is no picture
        QUuid id() const { return screenshot.id; }
        bool operator==(const Attachment& other) const { return id() == other.id(); }
    };

    Platform::Published<VexoFeedbackKind> kind{VexoFeedbackKind::feature};
    Platform::Published<QString> email, senderName, subject, message;
    Platform::Published<QList<Attachment>> screenshots;
    Platform::Published<bool> isSubmitting;
    Platform::Published<QString> errorMessage, statusHint;
    Platform::Published<std::optional<VexoFeedbackReceipt>> receipt;

    QCoro::Task<> pasteFromClipboard(VexoLanguage language);
    QCoro::Task<> pickScreenshotsFromDisk(Platform::Desktop& desktop);
    void removeScreenshot(const QUuid& id);
    QCoro::Task<> submitFeedback(VexoFeedbackSheetOptions options);
    void sendAnother();

private:
    bool hasRoom(); // else it says so
    QCoro::Task<bool> attach(std::function<VexoFeedbackScreenshot()> read);
};
