/*
 * Asks the desktop to open a page and, when that reports failure, starts a coroutine that shows an
 * alert and can copy the address.
 */
#include "VexoKit/Browser/OpenInBrowser.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Texts/VexoText.h"

// page is taken by value because the coroutine can outlive the caller's reference; desktop is a
// reference and must outlast the alert.
static QCoro::Task<> offerAddress(Platform::Desktop& desktop, QUrl page) {
    Platform::Alert alert;
    alert.message = vexoText("No browser is set up to open this page", "Bu sayfayı açacak bir tarayıcı ayarlı değil");
    // Only the shown text drops the query; the copied address keeps it.
    alert.information = page.toString(QUrl::RemoveQuery);
    alert.buttons = {{.title = vexoText("Copy Address", "Adresi Kopyala"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    if ((co_await desktop.ask(alert)).button == 0) desktop.setClipboardText(page.toString(QUrl::FullyEncoded));
}

void openInBrowser(Platform::Desktop& desktop, const QUrl& page) {
    if (!desktop.open(page)) Platform::spawn(offerAddress(desktop, page));
}
