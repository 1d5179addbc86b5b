#include "VexoVMCore/Images/TransferFailure.h"
#include "VexoKit/Texts/VexoText.h"

using Kind = Platform::Http::Error::Kind;

static QString explainedRefusal(int status, const QString& host) {
    if (status == 404 || status == 410)
        return vexoText("{0} doesn't have this file any more (HTTP {1}). Its official page may name a newer one.",
                        "{0} artık bu dosyayı sunmuyor (HTTP {1}). Resmi sayfasında daha yenisi olabilir.",
                        {host, status});
    if (status == 401 || status == 403)
        return vexoText("{0} doesn't hand this file out (HTTP {1}). It may ask for a login on its page.",
                        "{0} bu dosyayı vermiyor (HTTP {1}). Sayfası oturum açmanızı isteyebilir.", {host, status});
    return vexoText("{0} can't deliver the file now (HTTP {1}). Try again later.",
                    "{0} dosyayı şu an veremiyor (HTTP {1}). Daha sonra yeniden deneyin.", {host, status});
}

QString explained(const Platform::Http::Error& error, const QString& host) {
    switch (error.kind) {
    case Kind::refused:
        if (error.status != 0) return explainedRefusal(error.status, host);
        break;
    case Kind::unreachable:
        return vexoText("The connection to {0} failed. Check your network and try again: {1}",
                        "{0} bağlantısı kurulamadı. Ağınızı denetleyip yeniden deneyin: {1}", {host, error.text()});
    case Kind::refusedByProxy:
        return vexoText(
            "Your network's proxy doesn't let VexoVM through to {0}: {1}. If it wants a login, start VexoVM "
            "with that in `https_proxy` and `http_proxy`: http://NAME:PASSWORD@PROXY:PORT",
            "Ağınızın vekil sunucusu VexoVM'in {0} adresine bağlanmasına izin vermiyor: {1}. Oturum "
            "istiyorsa VexoVM'i başlatırken `https_proxy` ve `http_proxy` değişkenlerine yazın: "
            "http://AD:PAROLA@VEKİL:PORT",
            {host, error.detail()});
    case Kind::timedOut:
        return vexoText("{0} doesn't answer. Check your network and try again.",
                        "{0} yanıt vermiyor. Ağınızı denetleyip yeniden deneyin.", {host});
    case Kind::outOfDate: return error.text();
    case Kind::cancelled: return vexoText("The transfer was cancelled.", "Aktarım iptal edildi.");
    case Kind::tooLarge:
    case Kind::badRedirect: break;
    }
    return vexoText("Unusable answer from {0}: {1}", "{0} kullanılamayan bir yanıt gönderdi: {1}",
                    {host, error.text()});
}
