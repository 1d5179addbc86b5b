#pragma once
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include <QFuture>
#include <QPromise>
#include <QTimer>
#include <deque>

// Whatever the guest's keyboard and mouse do, one movement after another: a guest looks at its keyboard a hundred times
// a second, and forgets what comes faster. Texts, chords and what a person types and clicks wait for each other, so
// they never mix, and a guest that is late gets all of it later.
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
    void move(int key, bool pressed); // a person's own
    void repeat(int key);             // of one that is held; left out where something waits
    void point(QPoint place, Qt::MouseButtons buttons, int wheel = 0);
    void press(const QList<int>& chord); // keys as GuestDisplay numbers them: down in this order, up in reverse
    void wait(bool waits);               // in the middle of a text, while the guest stands still
    void stop();

private:
    struct Pointing {
        QPoint place;
        Qt::MouseButtons buttons;
        int wheel = 0;
        bool movesButton = false;
        bool isMove() const { return !movesButton && wheel == 0; }
    };
    struct Movement {
        int key = 0;
        bool pressed = false;
        bool endsCharacter = false;
        std::optional<Pointing> pointing = {}; // and no key
    };
    struct Run {
        std::deque<Movement> movements;
        Result result;
        QPromise<Result> promise;
    };
    static Run runFor(const QString& text);
    void start(Run run);
    void add(const Movement& movement);
    void moveNext();
    void carryOut(const Movement& movement);
    bool wouldBounce();
    void buttonsRest();
    bool keepsPointer() const; // or its way would be another

    std::deque<Run> m_runs;
    QTimer m_timer;
    Qt::MouseButtons m_buttons;
    QDeadlineTimer m_bounce{0}, m_use{0}, m_waking{0};
    bool m_waits = false;
};
