/*
 * Lets a view take input and tell screen readers about itself. The View methods wrap a view in a
 * node that carries the settings, and the element of that node applies them on an update, either
 * to the widget its content already has or to one of its own. What has to wait is put off: an
 * announcement until its words have settled, a change of focus until the layout is done. Callbacks
 * that reach back into an element are stopped or emptied in left(), since widgets, timers and
 * signals could otherwise call into a view that has gone.
 */
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/KeyList.h"
#include "Platform/UI/MarkedText.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Shape.h"
#include "Platform/UI/Wrap.h"
#include <QApplication>
#include <QDragEnterEvent>
#include <QMimeData>
#include <QRegularExpression>
#include <QShortcut>
#include <QTimer>

namespace UI {

// ---------------------------------------------------------------------------------------------- names and tooltips
struct DescriptionNode : Wraps<class DescriptionElement> {
    // A null name or description means that nothing is said about it, while an empty one is set as
    // it stands. For the tooltip empty and null are the same.
    QString tooltip, name, description;
    QAccessible::Role role = QAccessible::NoRole;
};
// Describes the control inside it, or itself where there is none.
class DescriptionElement : public WrapperOf<DescriptionNode> {
public:
    // A drawing with a name is part of what a person reads in the button or row around it.
    QString reads() const override {
        // The name counts only where describe() had to make a widget of its own and the content
        // has no text. With text in it, the button around would be read with both.
        const bool isDrawing = widget() && !children().empty() && textWithin(content()).isEmpty();
        return isDrawing ? node().name : QString();
    }

private:
    void update(const DescriptionNode* before) override {
        // The content comes first, because describe() looks for a widget in it and reads its text.
        WrapperOf::update(before);
        describe();
    }
    void contentChanged() override {
        if (!children().empty()) describe(); // a button that appears under the pointer changes before it is our child
    }
    void describe() {
        // Once a widget of our own exists it stays the target, even if a control turns up in the
        // content later. Only its role then changes to that of a group.
        QWidget* target = widget() ? widget() : onlyWidget(content());
        const auto& n = node();
        // Kept in the element and not taken from the earlier node, because contentChanged() leads
        // here too and has none to offer.
        const QString before = std::exchange(m_tooltip, n.tooltip);
        // Only a tooltip that was set here is taken back. One that the control has from elsewhere
        // stays.
        if (!before.isEmpty() && n.tooltip.isEmpty() && target) {
            target->setToolTip({});
            describeIt(target, {});
        }
        // With nothing to say no widget is made, so an empty tooltip around a drawing costs only
        // the wrapper.
        if (n.tooltip.isEmpty() && n.name.isNull() && n.description.isNull() && n.role == QAccessible::NoRole) return;
        if (!target) setWidget(target = new Described);
        if (widget()) {
            const bool isGroup = holdsWidget(content());
            // Worked out anew each time, as the content may have gained or lost its controls. A
            // group gets no text of its own here, and a role given in the node still replaces this
            // one below.
            static_cast<Described*>(widget())->role = isGroup ? QAccessible::Grouping : QAccessible::StaticText;
            if (n.name.isNull()) callIt(target, isGroup ? QString() : textWithin(content()));
        }
        if (auto* described = dynamic_cast<Described*>(target); described && n.role != QAccessible::NoRole)
            described->role = n.role;
        if (!n.tooltip.isEmpty()) {
            // As rich text a tooltip would guess at markup, but only so does it break long lines.
            const bool plain = n.tooltip.size() < 80;
            // A text of 79 characters stays plain unless it looks like markup, one of 80 goes into
            // the span. It is cut before it is escaped, so that no escaped character is torn in
            // two.
            target->setToolTip(plain && !Qt::mightBeRichText(n.tooltip)
                                   ? n.tooltip
                                   : "<span>" + n.tooltip.left(5000).toHtmlEscaped() + "</span>");
            const QString name = target->accessibleName();
            // A name that equals the old or the new tooltip came from a tooltip and follows it:
            // when "Play" becomes "Pause", the name does as well. A control with a name of its own
            // keeps it and has the tooltip as its description, so "Save" with "Save the file" is
            // described by " the file".
            const bool isNamed = !name.isEmpty() && name != before && name != n.tooltip;
            if (!isNamed) callIt(target, n.tooltip);
            // Qt would read the markup, and nobody wants to hear the name twice.
            describeIt(target, !isNamed                     ? QString()
                               : n.tooltip.startsWith(name) ? n.tooltip.mid(name.size())
                                                            : n.tooltip);
        }
        // What the view states outright comes last and so replaces what the tooltip has given.
        if (!n.name.isNull()) callIt(target, MarkedText::read(n.name).text);
        if (!n.description.isNull()) describeIt(target, n.description);
    }
    QString m_tooltip;
};

// A text that a screen reader says when it appears, but not amid the events of a page that changes with it. A progress
// that only counts on is said at its beginning and its end.
struct AnnouncementNode : Wraps<class AnnouncementElement> {};
// New words remove the old message at once and start a pause of half a second. A further change
// within it starts the pause anew, so of several quick changes only the last is said.
class AnnouncementElement : public WrapperOf<AnnouncementNode> {
public:
    AnnouncementElement() {
        m_pause.setSingleShot(true);
        m_pause.callOnTimeout([this] { say(); });
    }

private:
    void update(const AnnouncementNode* before) override {
        WrapperOf::update(before);
        listen();
    }
    void contentChanged() override {
        if (!children().empty()) listen();
    }
    void left() override { m_pause.stop(); }
    void listen() {
        static const QRegularExpression share(QStringLiteral("\\s*(\\d+\\s?%|%\\s?\\d+)"));
        // "Copying 40 %" and "Copying 41 %" both leave "Copying", so counting on is no change. The
        // second form is for languages that put the sign in front.
        const QString words = textWithin(content()).remove(share);
        if (std::exchange(m_words, words) == words) return;
        if (widget()) environment().root->bury(widget());
        m_pause.start(500);
    }
    // By a new widget each time: readers remember what an old one was called.
    void say() {
        // The words may have become empty during the pause. The old message is gone by then and no
        // new one follows.
        if (m_words.isEmpty() || isReadInFront()) return;
        auto* message = new Described;
        message->role = QAccessible::Notification;
        // Here the share is left in: the message says how far things are at this moment.
        message->setAccessibleName(textWithin(content()));
        message->setAttribute(Qt::WA_TransparentForMouseEvents);
        message->setGeometry(frame().toAlignedRect());
        setWidget(message);
    }
    // A console tells what becomes of a file that is dropped on it, and so does the studio's window behind it.
    bool isReadInFront() {
        // Where no window is active, or ours is, the message is said here.
        const QWidget* front = QApplication::activeWindow();
        return front && front != environment().root->window() && std::ranges::any_of(Root::all(), [&](Root* root) {
                   return root->window() == front && textWithin(root->element()).contains(m_words);
               });
    }
    QString m_words;
    QTimer m_pause;
};
View View::tooltip(const QString& text) const {
    // Also around an empty one, so that the control stays in its place when the text comes and goes.
    return wrap<DescriptionNode>(*this, [&](DescriptionNode& n) { n.tooltip = text; });
}
View View::accessible(const QString& name, const QString& description, QAccessible::Role role) const {
    // The role alone chooses an announcement. Name and description are not used then, as the words
    // come from the content.
    if (role == QAccessible::Notification) return wrap<AnnouncementNode>(*this, [](auto&) {});
    return wrap<DescriptionNode>(*this, [&](DescriptionNode& n) {
        n.name = name;
        n.description = description;
        n.role = role;
    });
}

// ---------------------------------------------------------------------------------------------- mouse and drops
struct CatchNode : Wraps<class CatchElement> {
    // Without it any drag that holds a local file is welcome.
    std::function<bool(const QStringList&)> accepts;
    std::function<void(const QStringList&)> drop;
    std::function<void(bool)> dropHover;
    bool focusesField = false;
};
class CatchWidget : public QWidget {
public:
    CatchNode handlers;

protected:
    void mousePressEvent(QMouseEvent* event) override {
        // A press that is not accepted goes on to the widget behind.
        event->setAccepted(handlers.focusesField);
        if (!handlers.focusesField) return;
        for (auto* child : findChildren<QWidget*>())
            if ((child->focusPolicy() & Qt::ClickFocus) && child->isVisible())
                return child->setFocus(Qt::MouseFocusReason);
    }
    void dragEnterEvent(QDragEnterEvent* event) override {
        const QStringList files = filesOf(event);
        // Qt sends no drop after a drag that was not accepted on entering, so dropEvent() need not
        // ask again.
        if (files.isEmpty() || (handlers.accepts && !handlers.accepts(files))) return;
        event->acceptProposedAction();
        call(handlers.dropHover, true);
    }
    void dragLeaveEvent(QDragLeaveEvent*) override { call(handlers.dropHover, false); }
    void dropEvent(QDropEvent* event) override {
        event->acceptProposedAction();
        // Qt sends no leave event after a drop, so the hover has to end here.
        call(handlers.dropHover, false);
        call(handlers.drop, filesOf(event));
    }

private:
    static QStringList filesOf(const QDropEvent* event) {
        QStringList paths;
        for (const QUrl& url : event->mimeData()->urls())
            if (url.isLocalFile()) paths << url.toLocalFile();
        return paths;
    }
    // The handler may go while it runs.
    template<class F, class... A> static void call(F handler, A&&... arguments) {
        if (handler) handler(std::forward<A>(arguments)...);
    }
};
class CatchElement : public WrapperOf<CatchNode> {
    void update(const CatchNode* before) override {
        // The widget is there before the content is updated, because mousePressEvent() looks for
        // the field among its children.
        if (!before) setWidget(new CatchWidget, true);
        auto* catcher = static_cast<CatchWidget*>(widget());
        catcher->handlers = node();
        // The widget needs only the handlers. Its copy of the node should not keep the content's
        // nodes alive.
        catcher->handlers.child.reset();
        catcher->setAcceptDrops(bool(node().drop));
        if (node().focusesField) catcher->setCursor(Qt::IBeamCursor);
        WrapperOf::update(before);
    }
    // A drag may still be over the widget. What arrives from now on finds no handler to call.
    void left() override { static_cast<CatchWidget*>(widget())->handlers = {}; }
};
View FieldGround(const View& view) {
    return wrap<CatchNode>(view, [&](CatchNode& n) { n.focusesField = true; });
}
View View::onDrop(std::function<void(const QStringList&)> action, std::function<void(bool)> hover,
                  std::function<bool(const QStringList&)> accepts) const {
    return wrap<CatchNode>(*this, [&](CatchNode& n) {
        n.accepts = std::move(accepts);
        n.drop = std::move(action);
        n.dropHover = std::move(hover);
    });
}

struct HitShapeNode : Wraps<class HitShapeElement> {
    // Empty only until hitShape() has filled in the new node, so arrange() may read it unchecked.
    std::optional<Shape> shape;
};
class HitShapeElement : public WrapperOf<HitShapeNode> {
    void arrange() override {
        WrapperOf::arrange();
        auto* target = onlyWidget(content());
        // Without a single widget inside, the nearest one around takes the mask. It is set again
        // on each arrangement because the path depends on the size of that widget, and it limits
        // painting as well as clicks.
        for (auto* e = parent(); e && !target; e = e->parent()) target = e->widget();
        if (target) target->setMask(QRegion(node().shape->path(target->rect()).toFillPolygon().toPolygon()));
    }
};
View View::hitShape(const Shape& shape) const {
    return wrap<HitShapeNode>(*this, [&](HitShapeNode& n) { n.shape = shape; });
}

// ---------------------------------------------------------------------------------------------- keyboard
struct ShortcutNode : Wraps<class ShortcutElement> {
    QKeySequence keys;
    Action action;
};
class ShortcutElement : public WrapperOf<ShortcutNode> {
    void update(const ShortcutNode* before) override {
        WrapperOf::update(before);
        if (!m_shortcut) {
            m_shortcut = std::make_unique<QShortcut>(environment().root);
            const auto run = [this] {
                // A copy, since the action may update this very view and replace its node while it
                // runs. A view that is there but not shown, such as one FirstThatFits() passed
                // over, does not act.
                const auto action = node().action;
                if (isShown()) action();
            };
            QObject::connect(m_shortcut.get(), &QShortcut::activated, run);
            // Where several enabled shortcuts share the keys, Qt sends this signal instead of the
            // other, and without it the press would do nothing.
            QObject::connect(m_shortcut.get(), &QShortcut::activatedAmbiguously, run);
        }
        m_shortcut->setKey(node().keys);
        m_shortcut->setEnabled(environment().enabled);
    }
    void left() override {
        // Disabled at once, because the object lives on until the event loop deletes it.
        m_shortcut->setEnabled(false);
        m_shortcut.release()->deleteLater(); // it may be what led here
    }
    std::unique_ptr<QShortcut> m_shortcut;
};
View View::shortcut(const QKeySequence& keys, Action action) const {
    return wrap<ShortcutNode>(*this, [&](ShortcutNode& n) {
        n.keys = keys;
        n.action = std::move(action);
    });
}

struct FocusNode : Wraps<class FocusElement> {
    Binding<bool> focused{false, {}};
};
class FocusElement : public WrapperOf<FocusNode> {
    void update(const FocusNode* before) override {
        WrapperOf::update(before);
        if (!before)
            m_connection = QObject::connect(qApp, &QApplication::focusChanged, [this](QWidget* old, QWidget* now) {
                // Looked up at each change of focus, as the content may have another control by
                // now. Moves within the target are not reported, only those across its border.
                auto* target = this->target();
                const auto inside = [&](QWidget* w) { return target && w && (w == target || target->isAncestorOf(w)); };
                if (inside(old) != inside(now)) node().focused.set(inside(now));
            });
        // Only a change of the value moves the keyboard. An update with the same value must not
        // pull it back from where the person has gone, and a new view that does not want it must
        // not take it away.
        if (before && before->focused.value == node().focused.value) return;
        if (!before && !node().focused.value) return;
        // The widget may go before the layout is done, hence the guarded pointer.
        environment().root->afterLayout([wanted = node().focused.value, target = QPointer(target())] {
            if (!target) return;
            if (wanted)
                target->setFocus(Qt::OtherFocusReason);
            else
                target->clearFocus();
        });
    }
    void left() override { QObject::disconnect(m_connection); }
    QWidget* target() const { return firstFocusable(content()); }
    QMetaObject::Connection m_connection;
};
View View::focus(const Binding<bool>& focused) const {
    return wrap<FocusNode>(*this, [&](FocusNode& n) { n.focused = focused; });
}

} // namespace UI
