/*
 * Turns an answer that the caller cannot use into the error to throw: the server's words from its
 * JSON, else the text of a refusal, else a short note of what came.
 */
#include "VexoKit/Account/GatewayAnswer.h"

using namespace Qt::StringLiterals;

VexoCreditsError GatewayAnswer::failure(const Platform::Http::Response& answer) {
    const QString body = answer.body.isValidUtf8() ? QString::fromUtf8(answer.body).trimmed() : QString();
    const QJsonObject object = LenientJson::object(answer.body);
    const QJsonValue error = object[u"error"];
    // The bare "error" is tried last, since it may be a mere code where "message" holds a
    // sentence.
    const auto words =
        LenientJson::firstText({object[u"message"], object[u"error_description"], error[u"message"], error});
    if (words) return VexoCreditsError::serverError(answer.status, *words);
    // A refusal says why, in whatever form. What holds a token, and a proxy's page, are for nobody's eyes.
    static const QRegularExpression token(uR"("\w*token"\s*:)"_s, QRegularExpression::CaseInsensitiveOption);
    if (!answer.ok() && answer.body.isValidUtf8() && !body.startsWith(u'<') && !body.contains(token))
        return VexoCreditsError::serverError(answer.status, body.left(300));
    // Of a JSON object only the member names are shown, never the values, which may hold a token.
    const QString seen = object.isEmpty() ? body.left(300) : object.keys().join(u", "_s);
    return VexoCreditsError::unreadableAnswer(answer.url.host() + u": "_s + seen, answer.status);
}
