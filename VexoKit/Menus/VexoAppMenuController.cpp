/*
 * Builds each window's menu bar from functions that are asked again whenever a menu opens. The
 * lists of elements are turned into actions by fill() and add(), which call each other for
 * submenus. Whether an item may act is decided twice: when its menu is built, for its looks, and
 * when it is triggered, because a shortcut can arrive while the menu is closed. Edit commands go
 * to the focused text first and otherwise to the application's overrides. An event filter handles
 * the quit key in modal windows.
 */
#include "VexoKit/Menus/VexoAppMenuController.h"
#include "Platform/Foundation/Published.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Environment.h"
#include "Platform/UI/Font.h"
#include "VexoKit/Browser/OpenInBrowser.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "VexoKit/Menus/FocusedText.h"
#include "VexoKit/Texts/VexoText.h"
#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>
#include <QPointer>
#include <QWindow>

namespace {

using Item = VexoMenuElement::Item;
using Divider = VexoMenuElement::Divider;
using Submenu = VexoMenuElement::Submenu;
using Elements = std::function<QList<VexoMenuElement>()>;

// & is no mnemonic in our texts.
QString plain(QString title) { return title.replace(u'&', QStringLiteral("&&")); }

// A hidden item is never available, whatever isEnabled would say, and an absent isEnabled counts
// as yes.
bool isAvailable(const Item& item) {
    if (item.isHidden && item.isHidden()) return false;
    if (item.skipWhenEditingText && VexoAppMenuController::isTextInputFocused()) return false;
    return !item.isEnabled || item.isEnabled();
}

void fill(QMenu* menu, const Elements& elements);

void add(QMenu* menu, const VexoMenuElement& element) {
    if (const auto* item = std::get_if<Item>(&element.value)) {
        QAction* action = menu->addAction(plain(item->title()));
        action->setShortcut(item->key);
        action->setVisible(!item->isHidden || !item->isHidden());
        action->setEnabled(isAvailable(*item));
        // The item is copied into the connection, since the list it came from is gone once the
        // menu is built. Asking again here is what stops a shortcut for an item that is enabled
        // only because its menu is closed.
        QObject::connect(action, &QAction::triggered, action, [item = *item] {
            if (isAvailable(item)) item.action();
        });
    } else if (const auto* divider = std::get_if<Divider>(&element.value)) {
        menu->addSeparator()->setVisible(!divider->isHidden || !divider->isHidden());
    } else {
        const auto& submenu = std::get<Submenu>(element.value);
        QMenu* inner = menu->addMenu(plain(submenu.title()));
        // A style does not pass from a widget to its children, and a font stops at a window such
        // as a menu, so both are handed on.
        inner->setStyle(menu->style());
        inner->setFont(menu->font());
        fill(inner, submenu.items);
    }
}

// A menu is made anew each time it opens. While it is closed all of its items are enabled, so that a shortcut always
// arrives; whether it may act is asked then.
void fill(QMenu* menu, const Elements& elements) {
    const auto build = [menu, elements] {
        menu->clear(); // which leaves the menus inside
        // Only direct children: each takes the menus nested in it along, and listing those too
        // would delete them twice.
        qDeleteAll(menu->findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
        for (const auto& element : elements()) add(menu, element);
    };
    const auto release = [menu] {
        // The call is queued, so the menu may be open again by now. Its items must then keep the
        // state that build gave them.
        if (menu->isVisible()) return;
        for (QAction* action : menu->actions()) {
            // The shortcut of an invisible action does not work either, so hidden items are made
            // visible as well; isAvailable still refuses them.
            action->setVisible(true);
            action->setEnabled(true);
        }
    };
    // Filled right away and not only at the first opening, because shortcuts need their actions to
    // exist before that.
    build();
    release();
    QObject::connect(menu, &QMenu::aboutToShow, menu, build);
    QObject::connect(menu, &QMenu::aboutToHide, menu, release, Qt::QueuedConnection);
}

const QKeyCombination quitKey = Qt::CTRL | Qt::Key_Q;

// Sheets and questions have no menu bar and keep the keyboard from those behind them. Quitting works there too.
class QuitKeyOverSheets : public QObject {
public:
    explicit QuitKeyOverSheets(std::function<void()> quit) : m_quit(std::move(quit)) { qApp->installEventFilter(this); }

protected:
    bool eventFilter(QObject* target, QEvent* event) override {
        // Takes the key press at the window itself, before it is passed on to a widget, so that
        // one press counts once. Windows that aren't modal are left to the menu's own shortcut.
        // The check for a window has to come before the cast.
        if (event->type() != QEvent::KeyPress || !target->isWindowType() || !static_cast<QWindow*>(target)->isModal() ||
            static_cast<QKeyEvent*>(event)->keyCombination() != quitKey)
            return false;
        // While the key is held down, the repeats are swallowed too but don't ask to quit again.
        if (!static_cast<QKeyEvent*>(event)->isAutoRepeat()) m_quit();
        return true;
    }

private:
    const std::function<void()> m_quit;
};

} // namespace

// The filter takes onQuit from the member, as the parameter has been moved from by then; m_menus
// must therefore stay declared before m_quitKey. onQuit is called without a check, so it has to be
// given.
VexoAppMenuController::VexoAppMenuController(Menus menus, Platform::Desktop& desktop)
    : m_menus(std::move(menus))
    , m_desktop(desktop)
    , m_quitKey(std::make_unique<QuitKeyOverSheets>(m_menus.onQuit)) {}

bool VexoAppMenuController::isTextInputFocused() { return bool(FocusedText()); }

QList<VexoMenuElement> VexoAppMenuController::applicationMenu() const {
    const QString name = m_menus.appName;
    QList<VexoMenuElement> elements;
    if (m_menus.onOpenSettings) {
        const auto standard = [] { return vexoText("Settings…", "Ayarlar…"); };
        elements << Item{m_menus.settingsTitle ? m_menus.settingsTitle : standard, m_menus.onOpenSettings,
                         QKeySequence(Qt::CTRL | Qt::Key_Comma)}
                 << Divider{};
    }
    elements << Item{[] { return vexoText("Send Feedback & Ideas…", "Geri Bildirim & Fikir Gönder…"); },
                     [this, name] {
                         openInBrowser(m_desktop, VexoFeedbackService::webFeedbackURL(name, VexoAppVersion::current(),
                                                                                      VexoFeedbackKind::feature,
                                                                                      VexoLanguage::current()));
                     }}
             << Divider{};
    elements << Item{[name] { return vexoText("Hide {0}", "{0} Uygulamasını Gizle", {name}); },
                     [] {
                         for (QWidget* window : UI::openWindows()) window->showMinimized();
                     },
                     QKeySequence(Qt::CTRL | Qt::Key_H)};
    elements << Item{[] { return vexoText("Show All", "Tümünü Göster"); },
                     [] {
                         for (QWidget* window : UI::openWindows()) UI::bringToFront(window);
                     }}
             << Divider{};
    elements << Item{[name] { return vexoText("Quit {0}", "{0} Uygulamasından Çık", {name}); }, m_menus.onQuit,
                     QKeySequence(quitKey)};
    return elements;
}

QList<VexoMenuElement> VexoAppMenuController::editMenu() const {
    using Command = FocusedText::Command;
    const VexoEditMenuOverrides own = m_menus.editOverrides.value_or(VexoEditMenuOverrides());
    // Text that has the focus comes first, then what the application does instead.
    const auto item = [](std::function<QString()> title, QKeySequence key, Command command, std::function<void()> own,
                         std::function<bool()> canOwn = {}) {
        // The focus is looked up anew for each question and each action, as it may have moved
        // since the menu was built. Calling own() needs no check: without focused text an item
        // lacking an override is not available, and add() asks that just before it acts.
        return VexoMenuElement(Item{std::move(title),
                                    [command, own] {
                                        if (const FocusedText text; text)
                                            text.perform(command);
                                        else
                                            own();
                                    },
                                    key,
                                    [command, own, canOwn] {
                                        const FocusedText text;
                                        // Focused text decides alone, and the override is not
                                        // asked. With a selection in a read-only text field, Copy
                                        // is enabled and Cut is not, even if the application has a
                                        // cut of its own.
                                        return text ? text.can(command) : own && (!canOwn || canOwn());
                                    }});
    };
    QList<VexoMenuElement> elements{
        item([] { return vexoText("Undo", "Geri Al"); }, Qt::CTRL | Qt::Key_Z, Command::undo, own.undo, own.canUndo),
        item([] { return vexoText("Redo", "Yinele"); }, Qt::CTRL | Qt::SHIFT | Qt::Key_Z, Command::redo, own.redo,
             own.canRedo),
        Divider{},
        item([] { return vexoText("Cut", "Kes"); }, Qt::CTRL | Qt::Key_X, Command::cut, own.cut),
        item([] { return vexoText("Copy", "Kopyala"); }, Qt::CTRL | Qt::Key_C, Command::copy, own.copy),
        item([] { return vexoText("Paste", "Yapıştır"); }, Qt::CTRL | Qt::Key_V, Command::paste, own.paste),
    };
    // FocusedText has no such command, so this appears only with an override and stays enabled
    // while text has the focus.
    if (own.duplicate)
        elements << Item{[] { return vexoText("Duplicate", "Çoğalt"); }, own.duplicate, Qt::CTRL | Qt::Key_D};
    elements << item([] { return vexoText("Select All", "Tümünü Seç"); }, Qt::CTRL | Qt::Key_A, Command::selectAll,
                     own.selectAll);
    return elements;
}

QList<VexoMenuElement> VexoAppMenuController::windowMenu(QWidget* window) const {
    QList<VexoMenuElement> elements{
        Item{[] { return vexoText("Minimize", "Küçült"); }, [window] { window->showMinimized(); },
             Qt::CTRL | Qt::Key_M},
        Item{[] { return vexoText("Close Window", "Pencereyi Kapat"); }, [window] { window->close(); },
             m_menus.closeWindowKey},
        Divider{},
        Item{[] { return vexoText("Bring All to Front", "Tümünü Öne Getir"); },
             [window] {
                 for (QWidget* other : UI::openWindows()) // Wayland can't merely raise
                     UI::isUnderWayland() ? UI::bringToFront(other) : other->raise();
                 // Comes after the others, so that the window whose menu was used is the last one
                 // brought to the front.
                 UI::bringToFront(window);
             }},
        Divider{},
    };
    for (QWidget* other : UI::openWindows()) {
        const QString title = (other == window ? QStringLiteral("✓ ") : QString()) + other->windowTitle();
        elements << Item{[title] { return title; },
                         [other = QPointer(other)] {
                             // The window may have been closed between the building of the menu
                             // and the choice; the pointer is then null and nothing happens.
                             if (other) UI::bringToFront(other);
                         }};
    }
    return elements;
}

// The menus keep functions that use this controller and the window, so the controller must outlive
// every bar it makes.
QMenuBar* VexoAppMenuController::makeMenuBar(QWidget* window) const {
    auto* bar = new QMenuBar(window);
    bar->setNativeMenuBar(false);
    bar->setStyle(UI::MenuStyle::shared());
    QList<std::pair<QMenu*, std::function<QString()>>> menus;
    const auto add = [&](std::function<QString()> title, const Elements& elements) {
        // Adding a menu to a bar does not hand over ownership, so the bar is made its parent here.
        // The style is set before fill(), which passes it to submenus at once; the font is set
        // further down and reaches them when the menu is next built.
        auto* menu = new QMenu(bar);
        menu->setStyle(bar->style());
        fill(menu, elements);
        bar->addMenu(menu);
        menus.append({menu, std::move(title)});
    };
    add([this] { return m_menus.appName; }, [this] { return applicationMenu(); });
    if (!m_menus.fileMenuItems.isEmpty())
        add([] { return vexoText("File", "Dosya"); }, [this] { return m_menus.fileMenuItems; });
    add([] { return vexoText("Edit", "Düzen"); }, [this] { return editMenu(); });
    for (const auto& custom : m_menus.customMenus) add(custom.title, [elements = custom.elements] { return elements; });
    add([] { return vexoText("Window", "Pencere"); }, [this, window] { return windowMenu(window); });
    if (!m_menus.helpMenuItems.isEmpty())
        add([] { return vexoText("Help", "Yardım"); }, [this] { return m_menus.helpMenuItems; });

    // The bar's own titles are always in sight.
    auto* titles = new Platform::Observation([bar, menus] {
        UI::language().get();
        bar->setFont(UI::Font{13}.resolved());
        for (const auto& [menu, title] : menus) {
            menu->setFont(bar->font());
            menu->setTitle(plain(title()));
        }
    });
    // The observation is no child of the bar, yet its function holds plain pointers to the bar and
    // its menus. It has to go when the bar does.
    QObject::connect(bar, &QObject::destroyed, [titles] { delete titles; });
    return bar;
}
