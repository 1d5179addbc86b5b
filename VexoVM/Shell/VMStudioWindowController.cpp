#include "VexoVM/Shell/VMStudioWindowController.h"
#include "Platform/Foundation/Preferences.h"
#include "Platform/UI/Root.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoVM/Studio/MainVMStudioView.h"
#include <QCloseEvent>
#include <QGuiApplication>
#include <QMenuBar>
#include <QScreen>
#include <QVBoxLayout>

class VMStudioWindowController::Window : public QWidget {
public:
    explicit Window(VMStudioWindowController& owner) : m_owner(owner) {
        setWindowTitle(QStringLiteral("VexoVM — by PellandOn"));
        setMinimumSize(1060, 680);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins({});
        layout->setSpacing(0);
        layout->setMenuBar(owner.m_menus.makeMenuBar(this));
        layout->addWidget(new UI::Root(UI::Component([&owner] { return MainVMStudioView(owner.m_viewModel); }), this));
        const auto saved = Platform::Preferences::get<QByteArray>(frameKey());
        if (!saved || !restoreGeometry(*saved)) {
            resize(1320, 820);
            if (const auto* screen = QGuiApplication::primaryScreen())
                move(screen->availableGeometry().center() - rect().center());
        }
    }

protected:
    void closeEvent(QCloseEvent* event) override {
        Platform::Preferences::set(frameKey(), saveGeometry());
        if (m_owner.hasOtherWayIn && m_owner.hasOtherWayIn()) return QWidget::closeEvent(event);
        event->ignore();
        showMinimized();
    }

private:
    static QString frameKey() { return vexoIdentifier(QStringLiteral("vexovm.studioWindow")); }
    VMStudioWindowController& m_owner;
};

VMStudioWindowController::VMStudioWindowController(VMStudioViewModel& viewModel, const VexoAppMenuController& menus)
    : m_viewModel(viewModel)
    , m_menus(menus) {}
VMStudioWindowController::~VMStudioWindowController() = default;

void VMStudioWindowController::show() {
    if (!m_window) m_window = std::make_unique<Window>(*this);
    m_window->setWindowState(m_window->windowState() & ~Qt::WindowMinimized);
    m_window->show();
    m_window->raise();
    m_window->activateWindow();
}

void VMStudioWindowController::toggle() {
    if (m_window && m_window->isVisible() && !m_window->isMinimized() && m_viewModel.desktop.isActive())
        m_window->close();
    else
        show();
}
