/*
 * Keeps the one studio window and tells whether it is shown or in front. The window is made on the
 * first show() and lives until the controller goes; closing it merely hides or minimises it, so
 * its contents survive. Its place and size are read when it is made and saved when it is
 * destroyed. hasOtherWayIn is asked at each close, since the tray item can come and go while the
 * program runs.
 */
#include "VexoVM/Shell/VMStudioWindowController.h"
#include "Platform/Foundation/Preferences.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Root.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Studio/MainVMStudioView.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QCloseEvent>
#include <QMenuBar>
#include <QVBoxLayout>
#include <QWindow>

class VMStudioWindowController::Window : public QWidget {
public:
    explicit Window(VMStudioWindowController& owner) : m_owner(owner) {
        setWindowTitle("VexoVM — by PellandOn");
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins({});
        layout->setSpacing(0);
        QMenuBar* menuBar = owner.m_menus.makeMenuBar(this);
        layout->setMenuBar(menuBar);
        layout->addWidget(new UI::Root(UI::Component([&owner] { return MainVMStudioView(owner.m_viewModel); }), this));
        UI::keepWithinScreen(this, {1060, 680 + menuBar->sizeHint().height()});
        const auto saved = Platform::Preferences::get<QByteArray>(frameKey());
        // Without a saved frame, or with one that Qt can't restore, the window gets its default
        // size.
        if (!saved || !restoreGeometry(*saved)) UI::placeOnScreen(this, {1320, 820});
        // On Wayland, a restored maximised state is taken back here and applied again from the
        // first paintEvent().
        m_isToBeMaximized = UI::isUnderWayland() && isMaximized();
        if (m_isToBeMaximized) setWindowState(Qt::WindowNoState);
    }
    ~Window() override { Platform::Preferences::set(frameKey(), saveGeometry()); }

protected:
    void closeEvent(QCloseEvent* event) override {
        // Accepting the event only hides the widget, as it isn't set to be deleted on close.
        if (m_owner.hasOtherWayIn && m_owner.hasOtherWayIn()) return QWidget::closeEvent(event);
        event->ignore();
        showMinimized();
        // GNOME's "Quit" does no more than this, and would seem to have ended the machines.
        if (!std::exchange(m_hasToldHowToQuit, true))
            m_owner.m_viewModel.desktop.notify("VexoVM", vexoText("VexoVM keeps running. Ctrl+Q quits.",
                                                                  "VexoVM çalışmaya devam ediyor. Ctrl+Q kapatır."));
    }

private:
    // GNOME has no place for a window that begins maximised, and puts it out of sight once it is restored.
    void paintEvent(QPaintEvent*) override {
        if (std::exchange(m_isToBeMaximized, false))
            QMetaObject::invokeMethod(this, &QWidget::showMaximized, Qt::QueuedConnection);
    }
    static QString frameKey() { return vexoIdentifier("vexovm.studioWindow"); }
    VMStudioWindowController& m_owner;
    bool m_hasToldHowToQuit = false, m_isToBeMaximized = false;
};

VMStudioWindowController::VMStudioWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus)
    : m_viewModel(viewModel)
    , m_menus(menus) {}
// Defined here, where Window is complete: unique_ptr needs that to delete it.
VMStudioWindowController::~VMStudioWindowController() = default;

void VMStudioWindowController::show() {
    if (!m_window) m_window = std::make_unique<Window>(*this);
    UI::bringToFront(m_window.get());
}

bool VMStudioWindowController::isShown() const { return m_window && m_window->isVisible() && !m_window->isMinimized(); }

bool VMStudioWindowController::isInFront() const { return isShown() && m_window->isActiveWindow(); }

void VMStudioWindowController::toggle() {
    // A window that is visible while another program is active is brought to the front, not
    // hidden.
    if (!isShown() || !m_viewModel.desktop.isActive()) return show();
    // A sheet over it would stay behind alone; a minimised window takes it along.
    const bool hasSheet = UI::foremostOver(m_window->windowHandle()) != m_window->windowHandle();
    hasSheet ? m_window->showMinimized() : void(m_window->close());
}
