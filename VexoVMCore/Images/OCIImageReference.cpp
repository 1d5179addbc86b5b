/*
 * Splits an image's name into registry, repository and tag, and builds addresses in the registry's
 * v2 interface from them.
 */
#include "VexoVMCore/Images/OCIImageReference.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Texts/VexoText.h"
#include <QRegularExpression>

using namespace Qt::StringLiterals;

OCIImageReference OCIImageReference::parse(const QString& text) {
    // The registry must be given, and a repository is in lower case. "localhost:5000/a/b" becomes
    // registry "localhost:5000", repository "a/b" and, having no tag, "latest".
    static const QRegularExpression form(uR"(\A((?:[A-Za-z0-9][A-Za-z0-9.-]*|\[[0-9A-Fa-f:]+\])(?::\d{1,5})?))"
                                         uR"(/([a-z0-9][a-z0-9._-]*(?:/[a-z0-9][a-z0-9._-]*)*))"
                                         uR"((?::(\w[\w.-]{0,127}))?\z)"_s);
    const auto match = form.match(text.trimmed());
    const OCIImageReference reference{match.captured(1), match.captured(2),
                                      match.hasCaptured(3) ? match.captured(3) : u"latest"_s};
    // The form lets a port such as 99999 through; building an address finds out that it is
    // impossible.
    if (!match.hasMatch() || !reference.address({}).isValid())
        throw OCIError(vexoText("'{0}' isn't an image reference of the form registry/repository:tag.",
                                "'{0}', kayıt/depo:etiket biçiminde bir imaj başvurusu değil.", {text.trimmed()}));
    return reference;
}

QUrl OCIImageReference::address(const QString& resource) const {
    QUrl url(u"https://%1/v2/%2/%3"_s.arg(registry, repository, resource));
    if (Platform::Http::isThisComputer(url.host())) url.setScheme(u"http"_s);
    return url;
}
