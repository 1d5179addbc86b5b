/*
 * Shows a tray icon with the count of running machines, opens a popover on a click and offers a
 * small context menu. Icon, tooltip and menu texts are all set in render(), which runs from
 * m_observation and again just before the menu opens. A second observation, m_visibility, follows
 * the setting that shows or hides the item. Menu and popover call back into this object, so the
 * destructor takes the popover down with it.
 */
#include "VexoVM/Shell/MenuBarVMController.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/Environment.h"
#include "Platform/UI/Font.h"
#include "Platform/UI/Popover.h"
#include "Platform/UI/Symbols/SymbolPicture.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Studio/MenuBarVMPopoverView.h"
#include <QMenu>
#include <QPainter>

// The symbol and the number of running machines, which trays show no text for, on a ground that any tray's colour
// suits.
static QIcon icon(int running) {
    constexpr int side = 64;
    QPixmap picture(side, side);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor("#0b1020"));
    painter.drawRoundedRect(picture.rect(), 14, 14);
    const QColor ink = running > 0 ? QColor::fromRgbF(0.36f, 0.77f, 1.0f) : QColor(Qt::white);
    // Alone, the symbol is centred: (64 - 46) / 2 = 9 on each side. With a count it shrinks to 34
    // and moves to the upper left, so that the number fits at the lower right.
    const QRect symbol = running > 0 ? QRect(4, 4, 34, 34) : QRect(9, 9, 46, 46);
    painter.drawPixmap(symbol, UI::symbolPixmap("desktopcomputer", symbol.width(), ink, 1));
    if (running > 0) {
        painter.setPen(ink);
        // Two digits need the smaller size: 9 is drawn at 42, 10 at 32.
        painter.setFont(UI::Font{running > 9 ? 32.0 : 42.0, QFont::Bold}.resolved());
        painter.drawText(picture.rect().adjusted(0, 0, -5, 2), Qt::AlignRight | Qt::AlignBottom,
                         QString::number(running));
    }
    return QIcon(picture);
}

MenuBarVMController::MenuBarVMController(VMStudioViewModel& viewModel, Actions actions)
    : m_viewModel(viewModel)
    , m_actions(std::move(actions))
    , m_menu(std::make_unique<QMenu>()) {
    m_menu->setStyle(UI::MenuStyle::shared());
    QObject::connect(m_menu.get(), &QMenu::aboutToShow, m_menu.get(), [this] { render(); });
    QObject::connect(&m_item, &QSystemTrayIcon::activated, &m_item, [this](QSystemTrayIcon::ActivationReason reason) {
        if (reason == QSystemTrayIcon::Trigger) togglePopover();
    });
    // The tray icon doesn't own this menu, so m_menu has to outlive m_item. Members go in reverse
    // order of declaration, which sees to that.
    m_item.setContextMenu(m_menu.get());
    m_observation = std::make_unique<Platform::Observation>([this] { render(); });
    m_visibility = std::make_unique<Platform::Observation>([this] {
        m_item.setVisible(m_viewModel.settings->showMenuBarItem);
        if (!m_item.isVisible() && m_popover) m_popover->close();
    });
}

MenuBarVMController::~MenuBarVMController() {
    m_item.hide();
    // A QPointer is null once its widget has gone, and deleting null does nothing.
    delete m_popover;
}

void MenuBarVMController::togglePopover() {
    if (m_popover) {
        m_popover->close();
        return;
    }
    // Some trays don't tell where the item stands.
    const QRect item = m_item.geometry().isEmpty() ? QRect(QCursor::pos(), QSize(1, 1)) : m_item.geometry();
    m_popover = UI::openPopover(item, [this] {
        return MenuBarVMPopoverView(m_viewModel, {.openStudio = [this] { openStudio(); }, .quit = m_actions.quit});
    });
}

void MenuBarVMController::openStudio() {
    if (m_popover) m_popover->close();
    m_actions.openStudio();
}

bool MenuBarVMController::isInSight() const {
    return m_viewModel.settings->showMenuBarItem && QSystemTrayIcon::isSystemTrayAvailable();
}

void MenuBarVMController::render() {
    // m_shownCount starts at -1, so the first run draws an icon even for 0 machines. After that it
    // is drawn only when the count changes.
    if (const int running = m_viewModel.runningCount(); running != m_shownCount) {
        m_shownCount = running;
        m_item.setIcon(icon(running));
        m_item.setToolTip(running > 0 ? QStringLiteral("VexoVM %1").arg(running) : "VexoVM");
    }
    if (m_menu->isEmpty()) { // and is never emptied: it may be open
        m_menu->addAction({}, m_actions.openStudio);
        m_menu->addAction({}, [this] {
            m_actions.openStudio();
            m_viewModel.presentCreationWizard();
        });
        m_menu->addSeparator();
        m_menu->addAction({}, m_actions.quit);
    }
    UI::language().get(); // its texts follow
    const auto actions = m_menu->actions();
    // The separator counts as an action too: 0 opens the studio, 1 the wizard, 2 is the separator
    // and 3 quits. An entry added above has to move these indexes.
    actions[0]->setText(vexoText("Open VexoVM Studio", "VexoVM Stüdyosunu Aç"));
    actions[1]->setText(vexoText("New Virtual Machine…", "Yeni Sanal Makine…"));
    actions[3]->setText(vexoText("Quit VexoVM", "VexoVM'den Çık"));
}
