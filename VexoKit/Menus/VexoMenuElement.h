#pragma once
#include "VexoKit/Texts/VexoLanguage.h"
#include <QKeySequence>
#include <functional>
#include <variant>

// The menu bar as plain values. Titles, enabling and visibility are asked for each time they matter, so menus follow
// the language and the application's state by themselves.
struct VexoMenuElement {
    using Elements = QList<VexoMenuElement>;

    struct Item {
        std::function<QString()> title;
        std::function<void()> action;
        QKeySequence key = {};
        std::function<bool()> isEnabled = {}; // absent: always
        std::function<bool()> isHidden = {};  // absent: never; what is hidden is also disabled
        bool skipWhenEditingText = false;
    };
    struct Divider {
        std::function<bool()> isHidden = {};
    };
    struct Submenu {
        std::function<QString()> title;
        std::function<Elements()> items; // asked for each time it opens
    };

    VexoMenuElement(Item item) : value(std::move(item)) {}
    VexoMenuElement(Divider divider) : value(std::move(divider)) {}
    VexoMenuElement(Submenu submenu) : value(std::move(submenu)) {}
    std::variant<Item, Divider, Submenu> value;

    // All interface languages, with a mark at the chosen one.
    static VexoMenuElement languageSubmenu(std::function<VexoLanguage()> current,
                                           std::function<void(VexoLanguage)> onSelect);
};

// A menu of the application's own, between Edit and Window.
struct VexoCustomMenu {
    std::function<QString()> title;
    QList<VexoMenuElement> elements;
};

// Replaces what the Edit menu does while no text is being edited.
struct VexoEditMenuOverrides {
    std::function<void()> undo = {};
    std::function<bool()> canUndo = {};
    std::function<void()> redo = {};
    std::function<bool()> canRedo = {};
    std::function<void()> cut = {}, copy = {}, paste = {}, duplicate = {}, selectAll = {};
};
