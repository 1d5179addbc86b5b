#include "VexoVMCore/Images/TransferFailure.h"
#include "VexoKit/Texts/VexoText.h"

using Kind = Platform::Http::Error::Kind;

static QString explainedRefusal(int status, const QString& host) {
    const QString code = QStringLiteral(" (HTTP %1)").arg(status);
    if (status == 404 || status == 410)
        return vexoText(host + " doesn't have this file any more" + code + ". Its official page may name a newer one.",
                        host + " artık bu dosyayı sunmuyor" + code + ". Resmi sayfasında daha yenisi olabilir.");
    if (status == 401 || status == 403)
        return vexoText(host + " doesn't hand this file out" + code + ". It may ask for a login on its page.",
                        host + " bu dosyayı vermiyor" + code + ". Sayfası oturum açmanızı isteyebilir.");
    return vexoText(host + " can't deliver the file now" + code + ". Try again later.",
                    host + " dosyayı şu an veremiyor" + code + ". Daha sonra yeniden deneyin.");
}

QString explained(const Platform::Http::Error& error, const QString& host) {
    switch (error.kind) {
    case Kind::refused:
        if (error.status != 0) return explainedRefusal(error.status, host);
        break;
    case Kind::unreachable:
        return vexoText("The connection to " + host + " failed. Check your network and try again: " + error.text(),
                        host + " bağlantısı kurulamadı. Ağınızı denetleyip yeniden deneyin: " + error.text());
    case Kind::timedOut:
        return vexoText(host + " doesn't answer. Check your network and try again.",
                        host + " yanıt vermiyor. Ağınızı denetleyip yeniden deneyin.");
    case Kind::cancelled: return vexoText("The transfer was cancelled.", "Aktarım iptal edildi.");
    case Kind::tooLarge:
    case Kind::badRedirect: break;
    }
    return vexoText("Unusable answer from " + host + ": " + error.text(),
                    host + " kullanılamayan bir yanıt gönderdi: " + error.text());
}
