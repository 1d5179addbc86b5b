#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Account/VexoCreditsError.h"

// Reading what the gateway said.
namespace GatewayAnswer {

template<class T> T read(const Platform::Http::Response& answer) {
    try {
        return Json::read<T>(answer.body);
    } catch (const Json::Error& error) {
        throw VexoCreditsError::unreadableAnswer(answer.url.host() + QStringLiteral(": ") + error.text() + u' ' +
                                                 error.detail());
    }
}

// Empty where none was handed out.
inline QString accessToken(const Platform::Http::Response& answer) {
    return answer.ok() ? LenientJson::object(answer.body).value(u"access_token").toString().trimmed() : QString();
}

// With the server's own words, if they are any: whatever stands between may have answered with a page of HTML.
VexoCreditsError failure(const Platform::Http::Response& answer);

} // namespace GatewayAnswer
