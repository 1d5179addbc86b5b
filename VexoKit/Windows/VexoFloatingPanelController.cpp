/*
 * Keeps one frameless panel, built at the first show and reused after that with new content.
 * Escape, a lost focus if the options say so, and the owner's own call close it through the same
 * hide(), which then tells onDismiss. A left press that no control takes hands the move to the
 * window system.
 */
#include "VexoKit/Windows/VexoFloatingPanelController.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/TranslucentWindow.h"
#include <QCursor>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QScreen>
#include <QWindow>

class VexoFloatingPanelController::Panel : public UI::Root {
public:
    explicit Panel(VexoFloatingPanelController& owner) : Root(UI::View()), m_owner(owner) {
        setWindowFlags(Qt::Tool | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint);
        UI::makeTranslucent(*this);
    }
    ~Panel() override { dismantle(); }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() == Qt::Key_Escape)
            m_owner.hide();
        else
            Root::keyPressEvent(event);
    }
    void mousePressEvent(QMouseEvent* event) override { // no control has taken it
        if (event->button() == Qt::LeftButton) windowHandle()->startSystemMove();
    }
    bool event(QEvent* event) override {
        // onDismiss runs inside this call, so it must not destroy the controller: the panel is
        // still used in the next line.
        if (event->type() == QEvent::WindowDeactivate && m_owner.m_options.dismissOnResignKey) m_owner.hide();
        return Root::event(event);
    }

private:
    VexoFloatingPanelController& m_owner;
};

VexoFloatingPanelController::VexoFloatingPanelController(Options options) : m_options(std::move(options)) {}
// Stands here because Panel is complete only in this file, and unique_ptr needs that to delete it.
VexoFloatingPanelController::~VexoFloatingPanelController() = default;

bool VexoFloatingPanelController::isVisible() const { return m_panel && m_panel->isVisible(); }

void VexoFloatingPanelController::show(const Placement& placement, std::function<UI::View()> content) {
    if (!m_panel) m_panel = std::make_unique<Panel>(*this);
    m_panel->setView(UI::Component([content = std::move(content)] { return content(); }));
    m_panel->setFixedSize(m_options.size);
    // With neither an anchor nor centring, the panel stays where it was.
    QRect frame(m_panel->pos(), m_options.size);
    if (placement.anchorFrame) {
        frame.moveBottomLeft(placement.anchorFrame->bottomLeft());
    } else if (placement.centeredOnActiveScreen) {
        const auto* screen = QGuiApplication::screenAt(QCursor::pos());
        const QRect room = (screen ? screen : QGuiApplication::primaryScreen())->availableGeometry();
        // A panel 400 high in a room from 0 to 999 has its centre at 499 - 40 = 459 and covers 260
        // to 659.
        frame.moveCenter(room.center() - QPoint(0, 40));
        frame.moveBottom(std::min(frame.bottom(), room.bottom() - 24));
    }
    m_panel->move(frame.topLeft());
    UI::bringToFront(m_panel.get());
}

void VexoFloatingPanelController::toggle(const Placement& placement, std::function<UI::View()> content) {
    if (isVisible())
        hide();
    else
        show(placement, std::move(content));
}

void VexoFloatingPanelController::hide() {
    if (!isVisible()) return; // hiding takes the focus away, which hides
    m_panel->hide();
    if (m_options.onDismiss) m_options.onDismiss();
}
