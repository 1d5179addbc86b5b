/*
 * Fetches an image's manifest and blobs from a registry over HTTP. Both go through open(), which
 * sends the request and, if challenged, has fetchToken() get a token and tries once more. The
 * token stays in m_token for later requests of the same engine. The manifest comes first, because
 * it names the digests by which blobs are addressed, and its layers are checked before they are
 * handed out.
 */
#include "VexoVMCore/Images/OCIRegistryPullEngine.h"
#include "Platform/Foundation/Json.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Images/DigestCheck.h"
#include "VexoVMCore/Images/TransferFailure.h"
#include <QRegularExpression>
#include <QUrlQuery>

using namespace Qt::StringLiterals;
namespace Http = Platform::Http;

namespace {

constexpr qint64 largestDocument = 4 << 20, largestLayer = 1ll << 42;
// An index is accepted as well, so the registry can answer with what it has instead of refusing.
constexpr auto manifestTypes = "application/vnd.oci.image.manifest.v1+json, application/vnd.oci.image.index.v1+json, "
                               "application/vnd.docker.distribution.manifest.v2+json, "
                               "application/vnd.docker.distribution.manifest.list.v2+json";

struct TokenAnswer {
    QString token, accessToken; // registries use either
    static void fields(auto& f) {
        f.field("token", &TokenAnswer::token);
        f.field("access_token", &TokenAnswer::accessToken);
    }
};

template<class T> T registryDocument(const QByteArray& bytes, const QString& host) {
    try {
        return Json::read<T>(bytes);
    } catch (const Json::Error& error) {
        throw OCIError(
            vexoText("The answer of {0} can't be read: {1}", "{0} yanıtı okunamıyor: {1}", {host, error.text()}));
    }
}

// Bearer realm="https://…",service="…",scope="…"
QMap<QString, QString> challengeParameters(const QString& challenge) {
    // The group (?|…) numbers both alternatives alike, so a value is capture 2 with or without
    // quotes. Quotes keep commas inside: scope="repository:a:pull,push" is one value.
    static const QRegularExpression parameter(uR"re((\w+)=(?|"([^"]*)"|([^\s,]+)))re"_s);
    QMap<QString, QString> parameters;
    for (const auto& match : parameter.globalMatch(challenge))
        parameters.insert(match.captured(1).toLower(), match.captured(2));
    return parameters;
}

// A digest becomes part of an address, and sizes are added up.
void checkDescriptor(const OCILayerDescriptor& layer) {
    // The pattern has no slash, dot or question mark, so a digest can't lead the address
    // elsewhere.
    static const QRegularExpression digest(uR"(\A[a-z0-9]+:[0-9a-f]{32,128}\z)"_s);
    if (!digest.match(layer.digest).hasMatch() || layer.size < 0 || layer.size > largestLayer)
        throw OCIError(vexoText("The manifest names a layer with an impossible digest or size.",
                                "Bildirim, geçersiz özet veya boyutlu bir katman içeriyor."));
}

[[noreturn]] void refuse(const OCIImageReference& image, const Http::Head& answer) {
    const QString reason = answer.status == 404 ? vexoText("it doesn't have it", "orada yok")
                           : answer.status == 401 || answer.status == 403
                               ? vexoText("it isn't public, or doesn't exist", "herkese açık değil veya yok")
                               : vexoText("it reports a failure", "sunucu hata bildiriyor");
    // The host is that of the answer, so when the token is refused, the text names the server that
    // hands out tokens.
    const QString host = answer.url.host(), name = image.canonicalString(), code = QString::number(answer.status);
    const QString text = vexoText("{0} doesn't deliver {1}: {2} (HTTP {3}).",
                                  "{0}, {1} imajını vermiyor: {2} (HTTP {3}).", {host, name, reason, code});
    // Callers can tell these by the type RegistryIsBusy and try again; other refusals are final.
    if (answer.status >= 500 || answer.status == 429) throw RegistryIsBusy(text);
    throw OCIError(text);
}

} // namespace

OCIRegistryPullEngine::OCIRegistryPullEngine(OCIImageReference image, std::stop_token stop)
    : m_image(std::move(image))
    , m_stop(std::move(stop)) {}

QCoro::Task<OCIManifestSummary> OCIRegistryPullEngine::inspectRemoteManifest(QString reference) {
    // Lives in the coroutine's frame and so outlasts the wait for manifest(). The reference is
    // taken by value for the same reason.
    OCIRegistryPullEngine registry(OCIImageReference::parse(reference));
    // Only network errors are reworded here; an OCIError passes as it is.
    try {
        co_return co_await registry.manifest();
    } catch (const Http::Error& error) {
        throw Platform::Error(explained(error, registry.m_image.registry));
    }
}

QCoro::Task<OCIManifestSummary> OCIRegistryPullEngine::manifest() {
    const auto stream = co_await open(u"manifests/"_s + m_image.tag, manifestTypes);
    auto summary = registryDocument<OCIManifestSummary>(co_await stream->readAll(), m_image.registry);
    summary.reference = m_image;
    if (summary.mediaType.isEmpty()) summary.mediaType = QString::fromLatin1(stream->head().headers["content-type"]);
    // One bad layer rejects the whole manifest.
    std::ranges::for_each(summary.layers, checkDescriptor);
    co_return summary;
}

QCoro::Task<QByteArray> OCIRegistryPullEngine::smallBlob(OCILayerDescriptor layer) {
    const auto stream = co_await openBlob(layer);
    const QByteArray bytes = co_await stream->readAll();
    // The bytes are in memory by now, and they are returned only if size and digest fit.
    DigestCheck check(layer.digest, layer.size);
    check.add(bytes);
    check.finish();
    co_return bytes;
}

QCoro::Task<std::shared_ptr<Http::Stream>> OCIRegistryPullEngine::openBlob(OCILayerDescriptor layer) {
    return open(u"blobs/"_s + layer.digest, "*/*");
}

QCoro::Task<std::shared_ptr<Http::Stream>> OCIRegistryPullEngine::open(QString resource, QByteArray accepted) {
    // "identity" asks for the bytes as they are stored, since sizes and digests are counted over
    // those, not over a compressed transfer.
    Http::Request request{.url = m_image.address(resource),
                          .headers = {{"Accept", accepted}, {"Accept-Encoding", "identity"}},
                          .maximumSize = largestDocument,
                          .cancellation = m_stop};
    // A token runs out during a long pull, so every request may be challenged, once.
    for (bool wasChallenged = false;; wasChallenged = true) {
        // Inside the loop, because fetchToken() may have changed the token since the last round.
        if (!m_token.isEmpty()) request.headers.insert("Authorization", "Bearer " + m_token);
        const auto stream = co_await Http::open(request);
        const Http::Head& answer = stream->head();
        if (answer.ok()) co_return stream;
        const auto challenge = QString::fromLatin1(answer.headers["www-authenticate"]);
        // A first request without a token gets 401, fetches one and succeeds in the second round.
        // If that is refused too, or the challenge isn't for a bearer token, it ends here, so
        // there are two requests at most.
        if (wasChallenged || answer.status != 401 || !challenge.startsWith("bearer "_L1, Qt::CaseInsensitive))
            refuse(m_image, answer);
        co_await fetchToken(challenge);
    }
}

QCoro::Task<> OCIRegistryPullEngine::fetchToken(QString challenge) {
    const auto parameters = challengeParameters(challenge);
    // A challenge without a realm gives an empty address, which has no scheme and is refused
    // below.
    QUrl url(parameters[u"realm"_s]);
    // Plain HTTP is allowed only if both the token's server and the registry are on this computer.
    const bool isLocal = Http::isThisComputer(url.host()) && Http::isThisComputer(m_image.address({}).host());
    if (url.scheme() != "https"_L1 && !(url.scheme() == "http"_L1 && isLocal))
        throw OCIError(vexoText("{0} hands out its tokens at an address that is not safe.",
                                "{0} anahtarlarını güvenli olmayan bir adreste veriyor.", {m_image.registry}));
    // Starts from the realm's own query, so parameters that it already has are kept.
    QUrlQuery query(url);
    if (parameters.contains(u"service"_s)) query.addQueryItem(u"service"_s, parameters[u"service"_s]);
    // Built from the image, not taken from the challenge: the token is asked for reading this
    // repository and nothing else.
    query.addQueryItem(u"scope"_s, u"repository:%1:pull"_s.arg(m_image.repository));
    url.setQuery(query);

    const auto answer = co_await Http::send({.url = url, .maximumSize = largestDocument, .cancellation = m_stop});
    if (!answer.ok()) refuse(m_image, answer);
    const auto tokens = registryDocument<TokenAnswer>(answer.body, url.host());
    const QString token = tokens.token.isEmpty() ? tokens.accessToken : tokens.token;
    // Visible ASCII without spaces. The token goes into a header, where a line break would begin
    // another one; an empty token fails as well.
    static const QRegularExpression headerText(uR"(\A[!-~]+\z)"_s);
    if (!headerText.match(token).hasMatch())
        throw OCIError(
            vexoText("{0} hands out no usable token.", "{0} kullanılabilir bir anahtar vermiyor.", {url.host()}));
    m_token = token.toLatin1();
}
