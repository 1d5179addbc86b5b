#pragma once
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Menus/VexoMenuElement.h"

class QMenu;
class QMenuBar;
class QWidget;

// Gives every window of the application the same menu bar: the application's menu, File, Edit, its own menus, Window,
// Help. A shortcut works without opening a menu, and acts only if its item could be chosen at that moment.
class VexoAppMenuController {
public:
    struct Menus {
        QString appName;
        std::function<QString()> settingsTitle = {};
        std::function<void()> onOpenSettings = {}; // absent: no such item
        QList<VexoMenuElement> fileMenuItems = {}; // none: no File menu
        std::optional<VexoEditMenuOverrides> editOverrides = {};
        QList<VexoCustomMenu> customMenus = {};
        QKeySequence closeWindowKey = {};
        QList<VexoMenuElement> helpMenuItems = {}; // none: no Help menu
        std::function<void()> onQuit;
    };
    VexoAppMenuController(Menus menus, Platform::Desktop& desktop);

    // A new bar for this window. It belongs to the window.
    QMenuBar* makeMenuBar(QWidget* window) const;

    static bool isTextInputFocused(); // or text that can be selected

private:
    QList<VexoMenuElement> applicationMenu() const;
    QList<VexoMenuElement> editMenu() const;
    QList<VexoMenuElement> windowMenu(QWidget* window) const;

    const Menus m_menus;
    Platform::Desktop& m_desktop;
    const std::unique_ptr<QObject> m_quitKey;
};
