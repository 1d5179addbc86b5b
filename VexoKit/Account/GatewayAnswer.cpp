#include "VexoKit/Account/GatewayAnswer.h"

using namespace Qt::StringLiterals;

VexoCreditsError GatewayAnswer::failure(const Platform::Http::Response& answer) {
    const QString body = answer.body.isValidUtf8() ? QString::fromUtf8(answer.body).trimmed() : QString();
    const QJsonObject object = LenientJson::object(answer.body);
    const QJsonValue error = object[u"error"];
    const auto words =
        LenientJson::firstText({object[u"message"], object[u"error_description"], error[u"message"], error});
    const bool isSentence =
        !body.isEmpty() && body.size() <= 300 && !body.contains(u'\n') && !body.startsWith(u'<') && object.isEmpty();
    if (words || isSentence) return VexoCreditsError::serverError(answer.status, words.value_or(body));
    // An object may hold a token.
    const QString seen = object.isEmpty() ? body.left(300) : object.keys().join(u", "_s);
    return VexoCreditsError::unreadableAnswer(answer.url.host() + u": "_s + seen, answer.status);
}
