#pragma once
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include <QFuture>
#include <QPromise>
#include <QTimer>
#include <deque>

// Presses keys for the user, one movement after another: a guest looks at its keyboard a hundred times a second, and
// forgets what comes faster. Texts and chords wait for each other, so they never mix.
class GuestTyping {
public:
    struct Result {
        int typed = 0;     // characters that the guest has got
        int untypable = 0; // those that a US keyboard doesn't have
        int left = 0;      // those beyond the longest text, or after the guest's end
        int lost() const { return untypable + left; }
        bool operator==(const Result&) const = default;
    };
    static constexpr int longestText = 512; // characters as people count them

    GuestTyping();

    Platform::GuestDisplay* display = nullptr; // without one nothing is typed
    static Result plan(const QString& text);   // what typing it comes to, unless the guest ends meanwhile
    QFuture<Result> type(const QString& text);
    void press(const QList<int>& chord); // keys as GuestDisplay numbers them: down in this order, up in reverse
    void wait(bool waits);               // in the middle of a text, while the guest stands still
    void stop();

private:
    struct Movement {
        int key = 0;
        bool pressed = false;
        bool endsCharacter = false;
    };
    struct Run {
        std::deque<Movement> movements;
        Result result;
        QPromise<Result> promise;
    };
    static Run runFor(const QString& text);
    void start(Run run);
    void moveNext();

    std::deque<Run> m_runs;
    QTimer m_timer;
    bool m_waits = false;
};
