/*
 * Turns text, key chords and mouse events into single movements and sends them to the guest's
 * display at a measured pace. Requests wait in m_runs in the order they came, each with a promise
 * that is finished once its movements are gone. One timer drives moveNext, which sends a step and
 * sets the time of the next. A plain mouse move skips the queue unless a pointer movement is
 * waiting in it. Without a display, moveNext empties the queue and still finishes the promises.
 */
#include "VexoVM/Console/GuestTyping.h"
#include <QTextBoundaryFinder>
#include <linux/input-event-codes.h>

using Platform::GuestDisplay;

namespace {

struct Key {
    int code = 0; // 0: there is none
    bool shifted = false;
};

// A US keyboard, row by row: without Shift, then with it.
Key keyFor(QChar character) {
    static const struct {
        int first;
        QLatin1StringView plain, shifted;
    } rows[] = {
        {KEY_1, QLatin1StringView("1234567890-="), QLatin1StringView("!@#$%^&*()_+")},
        {KEY_Q, QLatin1StringView("qwertyuiop[]"), QLatin1StringView("QWERTYUIOP{}")},
        {KEY_A, QLatin1StringView("asdfghjkl;'`"), QLatin1StringView("ASDFGHJKL:\"~")},
        {KEY_BACKSLASH, QLatin1StringView("\\zxcvbnm,./"), QLatin1StringView("|ZXCVBNM<>?")},
        {KEY_SPACE, QLatin1StringView(" "), {}},
        {KEY_ENTER, QLatin1StringView("\n"), {}},
        {KEY_TAB, QLatin1StringView("\t"), {}},
    };
    // The key codes of a row follow each other: '%' stands at 4 in the shifted digits, which gives
    // KEY_1 + 4, that is KEY_5, with Shift.
    for (const auto& row : rows) {
        if (const auto at = row.plain.indexOf(character); at >= 0) return {row.first + int(at), false};
        if (const auto at = row.shifted.indexOf(character); at >= 0) return {row.first + int(at), true};
    }
    return {};
}

} // namespace

GuestTyping::GuestTyping() {
    m_timer.setTimerType(Qt::PreciseTimer);
    m_timer.callOnTimeout([this] { moveNext(); });
}

GuestTyping::Run GuestTyping::runFor(const QString& text) {
    // A carriage return and line feed together would be one grapheme of two units, and so
    // untypable; this makes them one Enter.
    const QString lines = QString(text).replace("\r\n", "\n").replace(u'\r', u'\n');
    Run run;
    bool shift = false;
    const auto hold = [&](bool shifted) { // only where it changes
        if (std::exchange(shift, shifted) != shifted) run.movements.push_back({KEY_LEFTSHIFT, shifted});
    };
    QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, lines);
    int count = 0;
    for (qsizetype from = 0, to; (to = characters.toNextBoundary()) > from; from = to) {
        if (++count > longestText) {
            ++run.result.left;
            continue;
        }
        // A letter with a separate accent is one grapheme of two units: it counts as untypable
        // instead of losing its accent.
        const Key key = to - from == 1 ? keyFor(lines[from]) : Key();
        if (!key.code) {
            ++run.result.untypable;
            continue;
        }
        // For "aB" this gives a down, a up, Shift down, B down, B up; the hold after the loop lets
        // Shift go.
        hold(key.shifted);
        run.movements.push_back({key.code, true});
        run.movements.push_back({key.code, false, true});
    }
    hold(false);
    return run;
}

GuestTyping::Result GuestTyping::plan(const QString& text) {
    const Run run = runFor(text);
    Result result = run.result;
    result.typed = int(std::ranges::count_if(run.movements, &Movement::endsCharacter));
    return result;
}

QFuture<GuestTyping::Result> GuestTyping::type(const QString& text) {
    Run run = runFor(text);
    run.promise.start();
    QFuture<Result> result = run.promise.future();
    start(std::move(run));
    return result;
}

void GuestTyping::move(int key, bool pressed) { add({key, pressed}); }

void GuestTyping::repeat(int key) {
    // Dropped while anything waits, so that repeats don't pile up and run on after the key is let
    // go.
    if (m_runs.empty() && display && !display->isBehindWithKeys()) move(key, true);
}

void GuestTyping::point(QPoint place, Qt::MouseButtons buttons, int wheel) {
    const Pointing pointing{place, buttons, wheel, std::exchange(m_buttons, buttons) != buttons};
    if (!pointing.isMove() || keepsPointer()) return add({.pointing = pointing});
    if (display) carryOut({.pointing = pointing});
}

bool GuestTyping::keepsPointer() const {
    return std::ranges::any_of(m_runs,
                               [](const Run& run) { return !run.movements.empty() && run.movements.front().pointing; });
}

void GuestTyping::add(const Movement& movement) {
    if (!display) return;
    const auto isMove = [](const Movement& one) { return one.pointing && one.pointing->isMove(); };
    // There is a back() to look at: a plain move gets here only if keepsPointer() has found a
    // waiting run.
    if (isMove(movement) && !m_runs.back().movements.empty() && isMove(m_runs.back().movements.back())) {
        m_runs.back().movements.back() = movement; // of several places, the last one counts
        return;
    }
    Run run;
    run.movements.push_back(movement);
    run.promise.start();
    start(std::move(run));
}

void GuestTyping::press(const QList<int>& chord) {
    Run run;
    for (const int key : chord) run.movements.push_back({key, true});
    // Let go in reverse: Ctrl, Alt, Delete go down, then Delete, Alt, Ctrl come up.
    for (auto key = chord.rbegin(); key != chord.rend(); ++key) run.movements.push_back({*key, false});
    run.promise.start();
    start(std::move(run));
}

void GuestTyping::start(Run run) {
    m_runs.push_back(std::move(run));
    if (!m_timer.isActive()) moveNext();
}

void GuestTyping::moveNext() {
    if (display && display->isBehindWithKeys()) return m_timer.start(10);
    while (!m_runs.empty() && (!display || m_runs.front().movements.empty())) {
        // Taken out of the queue first, since finishing may run a continuation that starts another
        // run.
        Run done = std::move(m_runs.front());
        m_runs.pop_front();
        // Finds something only without a display: stopped after 2 of 5 characters, left grows by
        // 3.
        for (const Movement& movement : done.movements) done.result.left += movement.endsCharacter;
        done.promise.addResult(done.result);
        done.promise.finish();
    }
    if (m_runs.empty() || m_waits) return m_timer.stop();
    Run& run = m_runs.front();
    const Movement movement = run.movements.front();
    m_timer.start(10);
    if (movement.pointing && movement.pointing->movesButton && wouldBounce()) return;
    run.movements.pop_front();
    carryOut(movement);
    // A typed key is let go at once: the guest would repeat it while this program is busy.
    if (run.movements.empty() || !run.movements.front().endsCharacter) return;
    m_timer.start(20);
    carryOut(run.movements.front());
    run.movements.pop_front();
    ++run.result.typed;
}

// Linux guests take a button that moves again at once for one that bounces: of two clicks that come late, together,
// they would make a drag from the first place to the second.
bool GuestTyping::wouldBounce() {
    // While the display is late the pause starts over, so it is counted from when it has caught
    // up.
    if (display->isLate()) buttonsRest();
    return !m_bounce.hasExpired();
}

void GuestTyping::carryOut(const Movement& movement) {
    if (!movement.pointing) return display->key(movement.key, movement.pressed);
    const auto& [place, buttons, wheel, movesButton] = *movement.pointing;
    display->scroll(place, buttons, wheel);
    // After a rest, with a move at 0 ms and a press at 40, 60 ms of waking remain, so the next
    // button movement waits 50 + 60 = 110 ms.
    if (m_use.hasExpired()) m_waking.setRemainingTime(100);
    m_use.setRemainingTime(1500);
    if (movesButton) buttonsRest();
}

// Guests put a mouse to sleep that nobody has used for two seconds. What comes while it wakes, they hear at once.
void GuestTyping::buttonsRest() { m_bounce.setRemainingTime(50 + m_waking.remainingTime()); }

// While this is set, requests still join the queue, and finished runs are still answered.
void GuestTyping::wait(bool waits) {
    m_waits = waits;
    if (!waits && !m_timer.isActive()) moveNext();
}

void GuestTyping::stop() {
    display = nullptr;
    moveNext();
}
