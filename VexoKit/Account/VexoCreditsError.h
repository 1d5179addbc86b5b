/*
 * Declares one exception type for the account's failures, told apart by kind. The factories are
 * the way to make one, and they fill in the extra fields that belong to its kind.
 */
#pragma once
#include "Platform/Foundation/Error.h"
#include <optional>

// A failure of the credits account, worded in the language in force.
class VexoCreditsError : public Platform::Error {
public:
    // The store treats two of these apart when it reads the account: notSignedIn shows the
    // signed-out state without an error, and unauthorized drops the profile.
    enum class Kind {
        insufficientCredits,
        serverError,
        signInFailed,
        invalidGatewayURL,
        notSignedIn,
        unauthorized,
        signInTimedOut,
        signInCancelled,
    };

    static VexoCreditsError insufficientCredits(std::optional<qint64> availableMicros);
    static VexoCreditsError serverError(int status, const QString& message);
    static VexoCreditsError unreadableAnswer(const QString& detail, int status = 0); // a serverError too
    static VexoCreditsError signInFailed(const QString& reason);
    static VexoCreditsError invalidGatewayURL();
    static VexoCreditsError notSignedIn();
    static VexoCreditsError unauthorized();
    static VexoCreditsError signInTimedOut();
    static VexoCreditsError signInCancelled();

    Kind kind;
    int status = 0;                        // of a serverError
    std::optional<qint64> availableMicros; // of insufficientCredits, where known

private:
    // Private, so that a kind can't be paired with a foreign text or left without its status.
    VexoCreditsError(Kind kind, const QString& text, const QString& detail = {})
        : Platform::Error(text, detail)
        , kind(kind) {}
};
