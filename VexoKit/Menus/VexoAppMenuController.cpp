#include "VexoKit/Menus/VexoAppMenuController.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/Font.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include "VexoKit/Texts/VexoText.h"
#include <QApplication>
#include <QLineEdit>
#include <QMenuBar>
#include <QPlainTextEdit>
#include <QPointer>
#include <QTextEdit>

namespace {

using Item = VexoMenuElement::Item;
using Divider = VexoMenuElement::Divider;
using Submenu = VexoMenuElement::Submenu;

// & is no mnemonic in our texts.
QString plain(QString title) { return title.replace(u'&', QStringLiteral("&&")); }

bool isAvailable(const Item& item) {
    if (item.isHidden && item.isHidden()) return false;
    if (item.skipWhenEditingText && VexoAppMenuController::isTextInputFocused()) return false;
    return !item.isEnabled || item.isEnabled();
}

// What an action looks like is worked out when its menu opens. Outside that moment it stays enabled, so that its
// shortcut always arrives; whether it may act is asked then.
void refresh(QAction* action, const VexoMenuElement& element) {
    if (const auto* item = std::get_if<Item>(&element.value)) {
        action->setText(plain(item->title()));
        action->setVisible(!item->isHidden || !item->isHidden());
        action->setEnabled(isAvailable(*item));
    } else if (const auto* divider = std::get_if<Divider>(&element.value)) {
        action->setVisible(!divider->isHidden || !divider->isHidden());
    } else {
        action->setText(plain(std::get<Submenu>(element.value).title()));
    }
}

void fill(QMenu* menu, const QList<VexoMenuElement>& elements);

QAction* addElement(QMenu* menu, const VexoMenuElement& element) {
    if (const auto* item = std::get_if<Item>(&element.value)) {
        QAction* action = menu->addAction(plain(item->title()));
        action->setShortcut(item->key);
        QObject::connect(action, &QAction::triggered, action, [item = *item] {
            if (isAvailable(item)) item.action();
        });
        return action;
    }
    if (std::holds_alternative<Divider>(element.value)) return menu->addSeparator();
    const auto& submenu = std::get<Submenu>(element.value);
    QMenu* inner = menu->addMenu(plain(submenu.title()));
    inner->setStyle(menu->style());
    QObject::connect(inner, &QMenu::aboutToShow, inner, [inner, items = submenu.items] {
        inner->clear();
        const QList<VexoMenuElement> elements = items();
        for (const auto& element : elements) refresh(addElement(inner, element), element);
    });
    return inner->menuAction();
}

void fill(QMenu* menu, const QList<VexoMenuElement>& elements) {
    QList<std::pair<QAction*, VexoMenuElement>> actions;
    for (const auto& element : elements) actions.append({addElement(menu, element), element});
    QObject::connect(menu, &QMenu::aboutToShow, menu, [actions] {
        for (const auto& [action, element] : actions) refresh(action, element);
    });
    // Queued: the chosen action is triggered after its menu has closed.
    QObject::connect(
        menu, &QMenu::aboutToHide, menu,
        [actions] {
            for (const auto& [action, element] : actions) action->setEnabled(true);
        },
        Qt::QueuedConnection);
}

// Sends a standard command to the text that is being edited.
void tellFocus(const char* command) {
    if (QWidget* focus = QApplication::focusWidget()) QMetaObject::invokeMethod(focus, command);
}

template<class F> void forEachWindow(F&& act) {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->isVisible() && window->windowType() == Qt::Window) act(window);
}

void front(QWidget* window) {
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->show();
    window->raise();
    window->activateWindow();
}

} // namespace

VexoAppMenuController::VexoAppMenuController(Menus menus, Platform::Desktop& desktop)
    : m_menus(std::move(menus))
    , m_desktop(desktop) {}

bool VexoAppMenuController::isTextInputFocused() {
    const QWidget* focus = QApplication::focusWidget();
    return qobject_cast<const QLineEdit*>(focus) || qobject_cast<const QTextEdit*>(focus) ||
           qobject_cast<const QPlainTextEdit*>(focus);
}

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
                         m_desktop.open(VexoFeedbackService::webFeedbackURL(
                             name, VexoAppVersion::current(), VexoFeedbackKind::feature, VexoLanguage::current()));
                     }}
             << Divider{};
    elements << Item{[name] { return vexoText("Hide " + name, name + " Uygulamasını Gizle"); },
                     [] { forEachWindow([](QWidget* window) { window->showMinimized(); }); },
                     QKeySequence(Qt::CTRL | Qt::Key_H)};
    elements << Item{[] { return vexoText("Show All", "Tümünü Göster"); }, [] { forEachWindow(front); }} << Divider{};
    elements << Item{[name] { return vexoText("Quit " + name, name + " Uygulamasından Çık"); }, m_menus.onQuit,
                     QKeySequence(Qt::CTRL | Qt::Key_Q)};
    return elements;
}

QList<VexoMenuElement> VexoAppMenuController::editMenu() const {
    const VexoEditMenuOverrides overrides = m_menus.editOverrides.value_or(VexoEditMenuOverrides());
    const auto command = [](std::function<QString()> title, QKeySequence key, const char* standard,
                            std::function<void()> own, std::function<bool()> canOwn = {}) {
        const auto enabled = [own, canOwn] { return isTextInputFocused() || (own && (!canOwn || canOwn())); };
        return VexoMenuElement(Item{std::move(title),
                                    [standard, own] {
                                        if (isTextInputFocused())
                                            tellFocus(standard);
                                        else
                                            own();
                                    },
                                    key, enabled});
    };
    QList<VexoMenuElement> elements{
        command([] { return vexoText("Undo", "Geri Al"); }, Qt::CTRL | Qt::Key_Z, "undo", overrides.undo,
                overrides.canUndo),
        command([] { return vexoText("Redo", "Yinele"); }, Qt::CTRL | Qt::SHIFT | Qt::Key_Z, "redo", overrides.redo,
                overrides.canRedo),
        Divider{},
        command([] { return vexoText("Cut", "Kes"); }, Qt::CTRL | Qt::Key_X, "cut", overrides.cut),
        command([] { return vexoText("Copy", "Kopyala"); }, Qt::CTRL | Qt::Key_C, "copy", overrides.copy),
        command([] { return vexoText("Paste", "Yapıştır"); }, Qt::CTRL | Qt::Key_V, "paste", overrides.paste),
    };
    if (overrides.duplicate)
        elements << Item{[] { return vexoText("Duplicate", "Çoğalt"); }, overrides.duplicate, Qt::CTRL | Qt::Key_D};
    elements << command([] { return vexoText("Select All", "Tümünü Seç"); }, Qt::CTRL | Qt::Key_A, "selectAll",
                        overrides.selectAll);
    return elements;
}

QList<VexoMenuElement> VexoAppMenuController::windowMenu(QWidget* window) const {
    return {
        Item{[] { return vexoText("Minimize", "Küçült"); }, [window] { window->showMinimized(); },
             Qt::CTRL | Qt::Key_M},
        Item{[] { return vexoText("Close Window", "Pencereyi Kapat"); }, [window] { window->close(); },
             m_menus.closeWindowKey},
        Divider{},
        Item{[] { return vexoText("Bring All to Front", "Tümünü Öne Getir"); },
             [window] {
                 forEachWindow([](QWidget* other) { other->raise(); });
                 front(window);
             }},
    };
}

QMenuBar* VexoAppMenuController::makeMenuBar(QWidget* window) const {
    auto* bar = new QMenuBar(window);
    bar->setNativeMenuBar(false);
    bar->setStyle(UI::MenuStyle::shared());
    bar->setFont(UI::Font{13}.resolved());
    const auto add = [bar](std::function<QString()> title, const QList<VexoMenuElement>& elements) {
        auto* menu = new QMenu(plain(title()), bar);
        menu->setStyle(UI::MenuStyle::shared());
        menu->setFont(bar->font());
        fill(menu, elements);
        bar->addMenu(menu);
        return std::pair(menu, std::move(title));
    };
    QList<std::pair<QMenu*, std::function<QString()>>> menus;
    menus << add([name = m_menus.appName] { return name; }, applicationMenu());
    if (!m_menus.fileMenuItems.isEmpty()) menus << add([] { return vexoText("File", "Dosya"); }, m_menus.fileMenuItems);
    menus << add([] { return vexoText("Edit", "Düzen"); }, editMenu());
    for (const auto& custom : m_menus.customMenus) menus << add(custom.title, custom.elements);
    menus << add([] { return vexoText("Window", "Pencere"); }, windowMenu(window));

    // The application's windows stand below the Window menu's own items, the front one marked.
    QMenu* windows = menus.last().first;
    QObject::connect(windows, &QMenu::aboutToShow, windows, [windows, window, listed = QList<QAction*>()]() mutable {
        qDeleteAll(std::exchange(listed, {}));
        listed << windows->addSeparator();
        forEachWindow([&](QWidget* other) {
            QAction* action = windows->addAction(plain(other->windowTitle()));
            action->setCheckable(true);
            action->setChecked(other == window);
            QObject::connect(action, &QAction::triggered, other, [other] { front(other); });
            listed << action;
        });
    });
    // The bar's own titles are always in sight.
    auto* subscription = new Platform::Subscription(vexoLanguageDidChange.subscribeOnMainThread([menus](VexoLanguage) {
        for (const auto& [menu, title] : menus) menu->setTitle(plain(title()));
    }));
    QObject::connect(bar, &QObject::destroyed, [subscription] { delete subscription; });
    return bar;
}
