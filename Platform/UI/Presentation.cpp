#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/CompositorHints.h"
#include "Platform/UI/Popover.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/Shape.h"
#include "Platform/UI/SheetContent.h"
#include "Platform/UI/TranslucentWindow.h"
#include "Platform/UI/Wrap.h"
#include <QKeyEvent>
#include <QScreen>

namespace UI {

// A sheet's or popover's window. It has the size of its content and tells when a person closes it.
class PresentedWindow : public Root {
public:
    PresentedWindow(const View& content, QWidget* over, EnvironmentPtr inherited, bool popover,
                    std::function<void()> closed)
        : Root(framed(content, popover), over, std::move(inherited))
        , m_closed(std::move(closed))
        , m_popover(popover) {
        setWindowFlags(popover ? Qt::Popup | Qt::FramelessWindowHint : Qt::Dialog | Qt::FramelessWindowHint);
        makeTranslucent(*this);
        if (!popover) setWindowModality(Qt::WindowModal);
    }
    static View framed(const View& content, bool popover) {
        const double radius = roundness(popover);
        return Component([content] { return content.environment([](Environment& e) { e.axis = Qt::Vertical; }); })
            .background(Ground())
            .clip(Rounded(radius))
            .overlay(Rounded(radius).border(faded(Qt::white, 0.14)).fill(Qt::transparent));
    }
    static double roundness(bool popover) { return popover ? 10 : 14; }
    void openAt(const QRect& anchor) {
        m_anchor = anchor;
        followContent(room().size());
        settle();
        place(); // X11 never learns of a move between create() and show(), and drops would miss their targets
        create();
        // Of two sheets beside each other over one window, Qt would give the keyboard to neither.
        if (!m_popover) windowHandle()->setTransientParent(foremostOver(parentWidget()->windowHandle()));
        show();
        if (!m_popover) activateWindow(); // also above another sheet, which the desktop would leave the keyboard
        if (focusWidget() && focusWidget() != this) return; // the content has chosen
        // Typing starts in the first field, unless the content would have to scroll there.
        for (auto* widget : findChildren<QWidget*>())
            if ((widget->focusPolicy() & Qt::ClickFocus) && widget->isVisible() &&
                widget->visibleRegion().boundingRect() == widget->rect())
                return widget->setFocus();
    }
    // Hides it at once; what runs inside may still be on its way out.
    void end() {
        m_closed = {};
        dismantle();
        hide();
        deleteLater();
    }

    bool isPopover() const { return m_popover; }
    void setClosed(std::function<void()> closed) { m_closed = std::move(closed); }

protected:
    void resizeEvent(QResizeEvent* event) override {
        Root::resizeEvent(event);
        // Round corners also on an X11 desktop that can't show a window through another.
        const auto outline = Rounded(roundness(m_popover)).path(QRectF(rect()).adjusted(-0.5, -0.5, 0.5, 0.5));
        if (QGuiApplication::platformName() == QLatin1String("xcb"))
            setMask(QRegion(outline.toFillPolygon().toPolygon()));
        place();
    }
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Escape)
            close();
        else
            Root::keyPressEvent(event);
    }
    void hideEvent(QHideEvent* event) override {
        if (!event->spontaneous())
            if (const auto closed = m_closed) closed();
    }

private:
    void place() {
        const QRect room = this->room();
        QRect frame = rect();
        if (m_popover) {
            frame.moveTo(m_anchor.center().x() - width() / 2, m_anchor.bottom() + 6);
            if (frame.bottom() > room.bottom()) frame.moveBottom(m_anchor.top() - 6);
        } else {
            frame.moveCenter(m_anchor.center());
        }
        frame.moveLeft(std::clamp(frame.left(), room.left(), std::max(room.left(), room.right() - width())));
        frame.moveTop(std::clamp(frame.top(), room.top(), std::max(room.top(), room.bottom() - height())));
        move(frame.topLeft());
    }
    QRect room() const {
        const auto* screen = parentWidget() ? parentWidget()->screen() : QGuiApplication::screenAt(m_anchor.center());
        return (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
    }
    std::function<void()> m_closed;
    bool m_popover;
    QRect m_anchor;
};

struct PresentNode : Wraps<class PresentElement> {
    Binding<bool> shown{false, {}};
    bool popover = false;
    std::function<View()> content;
};
class PresentElement : public WrapperOf<PresentNode> {
    void update(const PresentNode* before) override {
        WrapperOf::update(before);
        if (!node().shown.value) return end();
        if (m_window) return m_window->setView(PresentedWindow::framed(content(), node().popover));
        // First everything here finds its place: a popover opens beside it.
        environment().root->afterLayout([this, alive = m_lifetime.token()] {
            if (alive && node().shown.value && !m_window) open();
        });
    }
    View content() const {
        return Component([build = node().content] { return build(); });
    }
    void open() {
        auto* root = environment().root;
        const QRect anchor = node().popover ? frameInWindow().toAlignedRect() : root->window()->rect();
        auto* origin = node().popover ? static_cast<QWidget*>(root) : root->window();
        // Styles and colours go along, what a text beside it looks like doesn't.
        auto inherited = std::make_shared<Environment>(Environment::base());
        inherited->tint = environment().tint;
        inherited->ground = environment().ground;
        inherited->more = environment().more;
        m_window = new PresentedWindow(content(), root->window(), inherited, node().popover, [this] {
            const auto set = node().shown.set;
            set(false);
        });
        if (!node().popover) root->shade(true);
        m_window->openAt({origin->mapToGlobal(anchor.topLeft()), anchor.size()});
    }
    void end() {
        if (!m_window) return;
        if (!m_window->isPopover()) environment().root->shade(false);
        std::exchange(m_window, nullptr)->end();
    }
    void left() override {
        m_lifetime = {};
        end();
    }
    QPointer<PresentedWindow> m_window;
    Platform::Lifetime m_lifetime;
};

static View presented(const View& view, const Binding<bool>& shown, bool popover, std::function<View()> content) {
    return wrap<PresentNode>(view, [&](PresentNode& n) {
        n.shown = shown;
        n.popover = popover;
        n.content = std::move(content);
    });
}
View View::sheet(const Binding<bool>& shown, std::function<View()> content) const {
    return presented(*this, shown, false, std::move(content));
}
View View::popover(const Binding<bool>& shown, std::function<View()> content) const {
    return presented(*this, shown, true, std::move(content));
}

struct TitleNode : Wraps<class TitleElement> {
    QString title;
};
class TitleElement : public WrapperOf<TitleNode> {
    void update(const TitleNode* before) override {
        WrapperOf::update(before);
        environment().root->setWindowTitle(node().title);
    }
};
View SheetContent(const QString& title, const View& content) {
    return wrap<TitleNode>(content, [&](TitleNode& n) { n.title = title; });
}

QWidget* openPopover(const QRect& anchor, std::function<View()> content) {
    // The click that closes it would open it again at once.
    auto* window = new PresentedWindow(Component(std::move(content)), nullptr, {}, true, {});
    window->setAttribute(Qt::WA_NoMouseReplay);
    window->setClosed([window] { window->end(); });
    window->openAt(anchor);
    CompositorHints::openAtPointer(window->windowHandle()); // Wayland knows nothing of the anchor
    return window;
}

} // namespace UI
