#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Account/VexoCreditsError.h"

// Reading what the gateway said.
namespace GatewayAnswer {

// Empty where the body is no JSON object.
inline QJsonObject object(const Platform::Http::Response& answer) {
    return QJsonDocument::fromJson(answer.body).object();
}

// Empty where none was handed out.
inline QString accessToken(const Platform::Http::Response& answer) {
    return answer.ok() ? object(answer).value(u"access_token").toString().trimmed() : QString();
}

inline VexoCreditsError failure(const Platform::Http::Response& answer) {
    return VexoCreditsError::serverError(answer.status,
                                         answer.body.isValidUtf8() ? QString::fromUtf8(answer.body) : QString());
}

} // namespace GatewayAnswer
