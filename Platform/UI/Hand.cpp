#include "Platform/UI/Hand.h"
#include "Platform/UI/Desktop/Activation.h"
#include <QApplication>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QPointer>
#include <QRegularExpression>
#include <QStyleHints>
#include <QTextEdit>
#include <QWindow>

namespace UI {

static bool moves(const QKeyEvent& key) {
    switch (key.key()) {
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_Left:
    case Qt::Key_Right:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
    case Qt::Key_Home:
    case Qt::Key_End:
    case Qt::Key_Tab:
    case Qt::Key_Backtab: return true;
    default: return false;
    }
}

static bool isGuest(const QObject* target) { return dynamic_cast<const HandsKeysOn*>(target); }

static bool acts(const QKeyEvent& key, const QWidget& target) {
    const bool hasLines = qobject_cast<const QPlainTextEdit*>(&target) || qobject_cast<const QTextEdit*>(&target);
    switch (key.key()) {
    case Qt::Key_Escape: return true;
    case Qt::Key_Return:
    case Qt::Key_Enter: return !hasLines || key.modifiers().testFlag(Qt::ControlModifier);
    case Qt::Key_Space: // else it is typed, or turns pages
        return !hasLines && !target.testAttribute(Qt::WA_InputMethodEnabled);
    default: return false;
    }
}

static bool entersSetup(const QKeyEvent& key) { // or a boot menu, which waits for no pause
    return key.key() == Qt::Key_Escape || key.key() == Qt::Key_Delete ||
           (key.key() >= Qt::Key_F1 && key.key() <= Qt::Key_F12);
}

static bool types(const QKeyEvent& key, const QWidget& target) {
    switch (key.key()) { // they begin a shortcut, perhaps of the desktop
    case Qt::Key_Control:
    case Qt::Key_Alt:
    case Qt::Key_Meta:
    case Qt::Key_Super_L:
    case Qt::Key_Super_R: return false;
    default: break;
    }
    if (isGuest(&target)) return true;
    const bool isChord = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    if (isChord || key.text().isEmpty() || acts(key, target)) return false;
    return target.testAttribute(Qt::WA_InputMethodEnabled) || key.text().front().isPrint();
}

class RulesForHands : public QObject {
public:
    RulesForHands() {
        connect(qApp, &QGuiApplication::focusWindowChanged, this, [this](QWindow* window) {
            if (window && m_holdsForGuests && isWithin(m_sinceRaise, 3000)) m_sinceTyped.start();
            // Qt sees to it only for questions that lock all windows.
            if (!window || !isOrdinary(*window)) return;
            if (QWindow* front = foremostOver(window); front != window) front->requestActivate();
        });
    }

protected:
    bool eventFilter(QObject* target, QEvent* event) override {
        const auto key = [&]() -> const QKeyEvent& { return *static_cast<QKeyEvent*>(event); };
        switch (event->type()) {
        case QEvent::ShortcutOverride: // who accepts it keeps the key from all shortcuts
            if (!isMeantElsewhere(target, key()) && (!isHeld(key()) || moves(key()))) return false;
            event->accept();
            return true;
        case QEvent::KeyPress:
            m_sinceInput.start();
            if (isMeantElsewhere(target, key())) return true;
            return target->isWidgetType() && !isGuest(target) && isHeld(key()) &&
                   acts(key(), *static_cast<QWidget*>(target));
        case QEvent::KeyRelease:
            if (target->isWindowType()) m_released = {key().key(), key().timestamp()};
            return false;
        case QEvent::MouseButtonPress:
            if (!target->isWindowType()) return false;
            finishWord();
            hasActed();
            m_isLost = isTooLate(*static_cast<QWindow*>(target), *static_cast<QMouseEvent*>(event));
            m_sinceInput.start();
            return m_isLost;
        case QEvent::MouseButtonDblClick: return target->isWindowType() && m_isLost; // it follows its press
        case QEvent::MouseButtonRelease: m_sinceInput.start(); return false;
        case QEvent::InputMethod: return composes(*static_cast<QInputMethodEvent*>(event));
        case QEvent::ZOrderChange: // by the program
            if (target->isWidgetType() && static_cast<QWidget*>(target)->isWindow()) comesToFront();
            return false;
        case QEvent::Show:
        case QEvent::Hide:
            if (target->isWindowType()) windowMoved(*static_cast<QWindow*>(target));
            return false;
        default: return false;
        }
    }

private:
    static bool isOrdinary(const QWindow& window) { return window.type() == Qt::Window || window.type() == Qt::Dialog; }
    // An X server tells of a key that is held as if it were let go and pressed anew at the same moment. Where the two
    // arrive apart, Qt believes it.
    bool isHeld(const QKeyEvent& press) const {
        return press.isAutoRepeat() ||
               (press.timestamp() > 0 && m_released == std::pair(press.key(), press.timestamp()));
    }
    bool isMeantElsewhere(QObject* target, const QKeyEvent& press) {
        if (!target->isWindowType() || press.key() == Qt::Key_Shift || press.key() == Qt::Key_AltGr) return false;
        const QWidget* typed = QApplication::activePopupWidget() ? nullptr : QApplication::focusWidget();
        if (m_holdsForGuests && isGuest(typed) && entersSetup(press)) return false;
        return goesOnElsewhere(static_cast<QWindow*>(target), typed && types(press, *typed));
    }
    // Whoever types on while a window comes or goes means the one that had the keyboard until then: a guest's shell
    // would run the end of a note, and "cd Doc", Tab, Return would choose what a question warns of. After a click, a
    // shortcut or Return they may mean the window that these have led to, and always the one that they went to.
    bool goesOnElsewhere(QWindow* window, bool isText) {
        if (window && !isOrdinary(*window)) return false;
        const bool isFree = window != m_typedIn && !isGuest(QApplication::focusWidget());
        if (std::exchange(m_holdsForGuests, false) && isFree) hasActed();
        const bool isElsewhere = window != m_typedIn && isWithin(m_sinceTyped, 1000) && isWithin(m_sinceRaise, 3000);
        if (isText) m_sinceTyped.start();
        if (isElsewhere && isText) m_sinceRaise.start();
        if (isElsewhere) return true;
        m_typedIn = window;
        if (!isText) hasActed();
        return false;
    }
    void hasActed() {
        m_sinceTyped.invalidate();
        m_sinceRaise.invalidate();
    }
    // What comes right after a click or shortcut is what it has led to, also for who types before it is there.
    void keyboardMoves() {
        if (isWithin(m_sinceTyped, 1000)) m_sinceRaise.start();
    }
    // Who reads what a shell says, or works in another program, may type on just as a guest comes by itself.
    void comesToFront() {
        const QWindow* inUse = QGuiApplication::focusWindow();
        const bool typesHere = inUse && inUse == m_typedIn && m_sinceTyped.isValid();
        if (!isWithin(m_sinceTyped, 1000) && (typesHere || (!inUse && !isWithin(m_sinceInput, 1000)))) {
            if (!inUse) m_typedIn = nullptr;
            m_sinceTyped.start();
            m_holdsForGuests = true;
        }
        keyboardMoves();
    }
    bool composes(const QInputMethodEvent& event) {
        if (comesTwice(event.commitString())) return true;
        const bool isText = !event.commitString().isEmpty() || !event.preeditString().isEmpty();
        return isText && goesOnElsewhere(QGuiApplication::focusWindow(), true);
    }
    // What an input method still composes, as the last word in Vietnamese, is in the field only to the eye. Qt puts it
    // there when the focus moves, but a button leaves that where it is: "rm -r /srv/old" would run as "rm -r /srv/".
    void finishWord() {
        const QWidget* typed = QApplication::focusWidget();
        if (!typed || typed->underMouse()) return;
        m_isFinishing = true;
        QGuiApplication::inputMethod()->commit();
        QGuiApplication::inputMethod()->reset(); // where Fcitx 5.0 does it
        m_isFinishing = false;
    }
    // IBus then sends the word by itself, too.
    bool comesTwice(const QString& word) {
        if (word.isEmpty()) return false;
        if (m_isFinishing) m_sinceWord.start();
        const QString last = std::exchange(m_word, m_isFinishing ? word : QString());
        return !m_isFinishing && word == last && isWithin(m_sinceWord, 500);
    }
    static bool isWithin(const QElapsedTimer& since, int milliseconds) {
        return since.isValid() && !since.hasExpired(milliseconds);
    }

    bool isTooLate(const QWindow& window, const QMouseEvent& press) {
        const QPoint place = press.globalPosition().toPoint();
        QWidget* content = QWidget::find(window.winId());
        // One beside a menu closes it, and comes again for what lies there.
        if (!content || !content->rect().contains(press.position().toPoint())) return false;
        QWidget* child = content->childAt(press.position().toPoint());
        QWidget* thing = child ? child : content;
        static const QRegularExpression figures(QStringLiteral("\\d+")); // which may count on
        const QString name = thing->accessibleName().remove(figures);

        // By the window system's clock: what the first click has led to may have kept the program busy since.
        const auto pressed = press.timestamp() ? qint64(press.timestamp()) : QDeadlineTimer::current().deadline();
        const int quick = QApplication::doubleClickInterval(); // nobody sees a change and answers it in that time
        const bool isAgain = pressed - m_pressed < quick &&
                             (place - m_place).manhattanLength() <= qApp->styleHints()->mouseDoubleClickDistance();
        if (!isAgain) {
            m_thing = thing;
            m_name = name;
        }
        const bool hasMoved = isWithin(m_sinceMove, quick) && m_moved.contains(place) && &window != m_stayed;
        if (thing != m_thing || name != m_name || hasMoved) return true;
        m_pressed = pressed;
        m_place = place;
        return false;
    }

    void windowMoved(const QWindow& window) {
        constexpr int answer = 100; // what comes later isn't what the hand has just done
        if (!isOrdinary(window)) return;
        window.isVisible() ? comesToFront() : keyboardMoves();
        if (isWithin(m_sinceInput, answer)) return;
        m_moved = window.geometry();
        m_stayed = QGuiApplication::focusWindow();
        m_sinceMove.start();
    }

    std::pair<int, quint64> m_released; // the key, and when
    QElapsedTimer m_sinceInput, m_sinceMove;
    qint64 m_pressed = 0;      // the last press, in ms
    QPoint m_place;            // where that was
    QPointer<QWidget> m_thing; // that the first of several quick ones met there
    QString m_name;
    QRect m_moved;              // where a window has come or gone
    QPointer<QWindow> m_stayed; // the one that had the focus then
    bool m_isLost = false;
    QPointer<QWindow> m_typedIn;
    QElapsedTimer m_sinceTyped, m_sinceRaise;
    bool m_holdsForGuests = false; // else any window may be typed in at once
    QString m_word;                // that a click has finished
    QElapsedTimer m_sinceWord;
    bool m_isFinishing = false;
};

QObject* rulesForHands() {
    static RulesForHands rules;
    return &rules;
}

} // namespace UI
