#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoLanguage.h"

// Why a provider gave no reply. Its text is in the language that was in force when it arose.
class VexoAIClientError : public Platform::Error {
public:
    enum class Kind {
        appBudgetExceeded,
        insufficientCredits,
        httpError,
        invalidEndpoint,
        missingAPIKey,
        emptyResponse
    };
    struct Details {
        int statusCode = 0;                  // of httpError
        std::optional<QString> message = {}; // the server's own words
        std::optional<QString> app = {};     // of appBudgetExceeded
        bool operator==(const Details&) const = default;
    };

    explicit VexoAIClientError(Kind kind) : VexoAIClientError(kind, Details{}) {}
    VexoAIClientError(Kind kind, const Details& details);
    QString localizedDescription(VexoLanguage language) const;
    bool operator==(const VexoAIClientError& other) const { return kind == other.kind && details == other.details; }

    Kind kind;
    Details details;
};
