/*
 * Sends each input as a request to a local sign-in redirect that expects the state "expected", and
 * demands that markup, sent encoded or raw as in the last seed, never comes back as markup.
 */
#include "Fuzzers/Support/HttpPeer.h"
#include "VexoKit/Account/SignIn/LoopbackRedirect.h"

QList<QByteArray> Fuzzer::seeds() {
    return {request("GET /?code=a%2Bb&state=expected"), request("GET /?code=a&state=other"),
            request("GET /favicon.ico"), request("GET /?error=denied&error_description=%3Cxss%3E+<xss>")};
}

void Fuzzer::feed(const QByteArray& input) {
    const LoopbackRedirect redirect("expected", [](QString code) -> QCoro::Task<QString> { co_return code; });
    const QByteArray reply = replyTo(input, quint16(QUrl(redirect.address()).port()));
    demand(!reply.contains("<xss"), "a stranger's markup is shown as text");
}
