#include "VexoVM/Console/VMConsoleActionCluster.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/VMConsoleTor.h"
#include "VexoVM/Console/VZDisplayRepresentable.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include <QFileInfo>
#include <QWindow>
#include <linux/input-event-codes.h>

using namespace UI;
using namespace Qt::StringLiterals;

namespace {

View menu(const QString& symbol, const QColor& color, const QString& help, Menu items) {
    return MenuButton(Symbol(symbol).font(14).foreground(color).size(24, 22), std::move(items), help)
        .with(borderlessButton())
        .fixedSize()
        .tooltip(help);
}

View button(const QString& symbol, const QColor& color, const QString& help, std::function<void()> action,
            Role role = Role::Normal) {
    const View sign = Symbol(symbol).font(12).height(15);
    return Button(role == Role::Normal ? sign.foreground(color) : sign, std::move(action), {.role = role, .name = help})
        .with(ControlSize::Small)
        .tooltip(help);
}

QSize displaySize(const VMConsole& console) {
    return console.bridge.display() ? console.bridge.display()->size() : QSize();
}

// A text console that should have grown, and didn't, shows only a part of itself: it goes back to the size before.
Operation resizeOrGoBack(VMConsole& console, QSize before, Operation resize, QString done) {
    try {
        const Outcome outcome = co_await resize;
        console.tell(done + console.session.status().liveDisplayResolution.value_or(QString()));
        co_return outcome;
    } catch (const std::exception&) {
        if (displaySize(console) != before && !before.isEmpty()) console.bridge.display()->requestSize(before);
        throw;
    }
}

void fitToWindow(VMConsole& console) {
    const QWidget* view = console.bridge.view;
    if (!view || view->width() < 100 || view->height() < 100) return;
    const QSize before = displaySize(console);
    console.run(resizeOrGoBack(
        console, before, console.actions.fitLiveDisplayToWindow(console.session.vmID, view->size()), u"Fitted → "_s));
}

void applyPreset(VMConsole& console, const VMDisplayPreset& preset) {
    const QSize before = displaySize(console);
    console.run(resizeOrGoBack(
        console, before, console.actions.applyLiveDisplayResolution(console.session.vmID, preset), u"Resized → "_s));
}

void toggleFullScreen(VMConsole& console) {
    if (QWidget* view = console.bridge.view)
        view->window()->setWindowState(view->window()->windowState() ^ Qt::WindowFullScreen);
}

MenuItems displayMenu(VMConsole& console) {
    MenuItems items{{.title = vexoText("Fit Display to Current Window", "Ekranı Pencereye Sığdır"),
                     .action = [&console] { fitToWindow(console); },
                     .symbol = u"viewfinder"_s},
                    {.title = vexoText("Toggle Fullscreen (F11)", "Tam Ekranı Aç/Kapat (F11)"),
                     .action = [&console] { toggleFullScreen(console); },
                     .symbol = u"arrow.up.left.and.arrow.down.right"_s},
                    MenuDivider()};
    for (const auto& preset : VMDisplayPreset::allPresets())
        items << MenuItem{.title = preset.label, .action = [&console, preset] { applyPreset(console, preset); }};
    return items;
}

MenuItems balloonMenu(VMConsole& console) {
    const qint64 total = console.session.spec->memoryGB * 1024;
    const qint64 most = total * 3 / 4, half = std::max<qint64>(total / 2, 512);
    const auto item = [&console](const QString& title, qint64 target, const QString& done) {
        return MenuItem{.title = title, .action = [&console, target, done] {
                            console.run(console.actions.applyLiveMemoryBalloon(console.session.vmID, target),
                                        done + QString::number(target) + u" MB"_s);
                        }};
    };
    const QString all = QString::number(total), three = QString::number(most), two = QString::number(half);
    return {item(vexoText("100% Full RAM (" + all + " MB)", "%100 Tam RAM (" + all + " MB)"), total, u"RAM → "_s),
            item(vexoText("75% RAM (" + three + " MB)", "%75 RAM (" + three + " MB)"), std::max<qint64>(most, 512),
                 u"RAM Balloon → "_s),
            item(vexoText("50% Reclaim to Mac (" + two + " MB)", "%50 Mac'e Geri Ver (" + two + " MB)"), half,
                 u"RAM Balloon → "_s)};
}

QCoro::Task<> typeClipboard(VMConsole& console) {
    if (const auto refusal = console.session.inputRefusal()) co_return console.tellError(*refusal);
    const GuestTyping::Result result = co_await console.bridge.typeClipboardAsKeystrokes();
    const int given = result.typed + result.lost();
    if (!given)
        console.tell(u"Clipboard empty"_s);
    else if (result.typed == given)
        console.tell(u"Typed %1 clipboard chars"_s.arg(given));
    else
        console.tellError(u"Typed %1 of %2 clipboard chars"_s.arg(result.typed).arg(given));
}

MenuItems keyboardMenu(VMConsole& console) {
    const auto chord = [&console](const QString& title, const QList<int>& keys) {
        return MenuItem{.title = title, .action = [&console, keys] {
                            if (const auto refusal = console.session.inputRefusal())
                                console.tellError(*refusal);
                            else if (!console.bridge.sendSpecialKeyChord(keys))
                                console.tellError(vexoText("The display has ended.", "Ekran kapandı."));
                        }};
    };
    const bool captures = console.ui.captureKeys.get();
    return {{.title = vexoText("Capture macOS System Keys (Alt+Tab / Super)",
                               "macOS Sistem Tuşlarını Yakala (Alt+Tab / Super)"),
             .action = [&console, captures] { console.ui.captureKeys = !captures; },
             .checked = captures,
             .enabled = !UI::isUnderWayland()},
            {.title = vexoText("Release Keyboard", "Klavyeyi Bırak"),
             .action =
                 [&console] {
                     if (console.bridge.view) console.bridge.view->clearFocus();
                 },
             .shortcut = releaseChordText()},
            MenuDivider(),
            {.title = vexoText("Type Clipboard Text (BIOS/TTY/OOBE)", "Pano Metnini Yaz (BIOS/TTY/OOBE)"),
             .action = [&console] { Platform::spawn(typeClipboard(console)); },
             .symbol = u"doc.on.clipboard"_s},
            MenuDivider(),
            chord(u"Ctrl + Alt + Delete"_s, {KEY_LEFTCTRL, KEY_LEFTALT, KEY_DELETE}),
            chord(u"Alt + F4"_s, {KEY_LEFTALT, KEY_F4}),
            chord(u"F11"_s, {KEY_F11}), // pressed, it is the window's
            chord(u"Cmd + Opt + Esc"_s, {KEY_LEFTMETA, KEY_LEFTALT, KEY_ESC}),
            MenuDivider(),
            chord(u"Ctrl + Alt + F1 (TTY1)"_s, {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F1}),
            chord(u"Ctrl + Alt + F2 (TTY2)"_s, {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F2}),
            chord(u"Ctrl + Alt + F3 (TTY3)"_s, {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F3})};
}

void installTools(VMConsole& console) {
    if (console.session.spec->guestOS == VMGuestOS::linux)
        console.tell(vexoText("Installing VexoTools in Linux…", "VexoTools Linux'a kuruluyor…"));
    console.runAndTell(console.action(VMMachineAction::installGuestTools).run());
}

MenuItems transferMenu(VMConsole& console) {
    VMStudioGuests& guests = console.actions.guests();
    const QUuid id = console.session.vmID;
    return {{.title = vexoText("Send Files or Folders to VM…", "VM'e Dosya veya Klasör Gönder…"),
             .action = [&console] { console.runAndTell(console.action(VMMachineAction::sendFiles).run()); },
             .symbol = u"tray.and.arrow.down.fill"_s},
            {.title = vexoText("Copy Browser Drop Portal URL (Zero Install)",
                               "Tarayıcı Bırakma Portalı URL'sini Kopyala (Kurulumsuz)"),
             .action =
                 [&console, &guests, id] {
                     console.run(
                         guests.copyGuestDropPortalURL(id),
                         vexoText("Copied Browser Drop Portal URL", "Tarayıcı Bırakma Portalı URL'si kopyalandı"));
                 },
             .symbol = u"globe"_s},
            MenuDivider(),
            {.title = vexoText("Open Received Files Folder in Finder", "Alınan Dosyalar Klasörünü Finder'da Aç"),
             .action = [&console, &guests, id] { console.run(guests.revealGuestDownloadsFolder(id)); },
             .symbol = u"folder"_s}};
}

QCoro::Task<> takeScreenshot(VMConsole& console) {
    try {
        const QString path = co_await console.bridge.captureScreenshotToDesktopAndClipboard(console.session.spec->name);
        console.tell(u"Saved "_s + QFileInfo(path).fileName());
    } catch (const std::exception& error) {
        console.tellError(Platform::errorText(error));
    }
}

// The desktop decides: where it doesn't let programs stand in front, the button isn't shown.
bool canPin() { return QGuiApplication::platformName() != u"wayland"; }

void togglePin(VMConsole& console) {
    const bool pinned = !*console.ui.isPinnedFloating;
    console.ui.isPinnedFloating = pinned;
    if (QWidget* view = console.bridge.view) view->window()->windowHandle()->setFlag(Qt::WindowStaysOnTopHint, pinned);
    console.tell(pinned ? u"Pinned Always-on-Top"_s : u"Unpinned"_s);
}

void toggleAutoResize(VMConsole& console) {
    const bool on = !*console.ui.autoResizeDisplay;
    console.ui.autoResizeDisplay = on;
    console.tell(on ? u"Auto-Fit Display ON"_s : u"Fixed Resolution"_s);
}

} // namespace

View VMConsoleActionCluster(VMConsole& console) {
    return Component([&console] {
        const QColor accent = VMVisualStyle::accent(), plain = Qt::white;
        const VMMachineSpec& spec = console.session.spec.get();
        const VMRuntimeStatus status = console.session.status();
        const bool captures = console.ui.captureKeys.get(), isPinned = console.ui.isPinnedFloating.get();
        const bool fits = console.ui.autoResizeDisplay.get(), hasDrawer = console.ui.isSerialDrawerOpen.get();
        const bool hasTools = console.session.isGuestToolsConnected();
        const bool isPaused = status.state == VMRunState::paused;
        const VMGuestOS guestOS = spec.guestOS;
        return Row(
            5, {
                   menu(u"display"_s, plain,
                        vexoText("Live Display Resolution, Fit-to-Window & Fullscreen",
                                 "Canlı Ekran Çözünürlüğü, Pencereye Sığdır ve Tam Ekran"),
                        [&console] { return displayMenu(console); }),
                   menu(u"memorychip"_s, plain,
                        vexoText("Live Memory Ballooning (Reclaim RAM to Mac)",
                                 "Canlı Bellek Balonu (RAM'i Mac'e Geri Ver)"),
                        [&console] { return balloonMenu(console); }),
                   menu(captures ? u"keyboard.fill"_s : u"keyboard"_s, captures ? accent : plain,
                        captures ? vexoText("Keyboard Chords, Type Clipboard & System Keys (Captured)",
                                            "Klavye Kısayolları, Pano Yazma ve Sistem Tuşları (Yakalanıyor)")
                                 : vexoText("Keyboard Chords, Type Clipboard & System Keys (Host)",
                                            "Klavye Kısayolları, Pano Yazma ve Sistem Tuşları (Ana Sistem)"),
                        [&console] { return keyboardMenu(console); }),
                   when((guestOS == VMGuestOS::linux || guestOS == VMGuestOS::bsd) && spec.enableSerialConsole,
                        [&] {
                            return button(hasDrawer ? u"terminal.fill"_s : u"terminal"_s, hasDrawer ? accent : plain,
                                          vexoText("Toggle Live Serial Console Drawer (hvc0)",
                                                   "Canlı Seri Konsol Çekmecesini Aç/Kapat (hvc0)"),
                                          [&console, hasDrawer] { console.ui.isSerialDrawerOpen = !hasDrawer; });
                        }),
                   when(canPin(),
                        [&] {
                            return button(isPinned ? u"pin.fill"_s : u"pin"_s, isPinned ? accent : plain,
                                          vexoText("Pin Console Always-on-Top", "Konsolu Her Zaman Üstte Tut"),
                                          [&console] { togglePin(console); });
                        }),
                   button(fits ? u"arrow.up.left.and.arrow.down.right"_s : u"lock.display"_s, plain,
                          vexoText("Toggle Auto-Resize Display with Window",
                                   "Ekranı Pencereyle Otomatik Boyutlandırmayı Aç/Kapat"),
                          [&console] { toggleAutoResize(console); }),
                   when(guestOS == VMGuestOS::macOS || guestOS == VMGuestOS::linux || guestOS == VMGuestOS::windows,
                        [&] {
                            return button(
                                hasTools ? u"checkmark.seal.fill"_s : u"wrench.and.screwdriver.fill"_s,
                                hasTools ? VexoGlassTokens::success : plain,
                                vexoText("Install Universal VexoTools (Desktop Drag & Drop + To Mac Sync + Clipboard)",
                                         "Evrensel VexoTools'u Kur (Masaüstüne Sürükle-Bırak + Mac'e Eşitleme + Pano)"),
                                [&console] { installTools(console); });
                        }),
                   menu(u"network.badge.shield.half.filled"_s,
                        console.session.torStatus().isRunning ? VMVisualStyle::torPurple() : QColor(Qt::white),
                        vexoText("Tor Privacy Gateway — Route VM OS Through Tor IP",
                                 "Tor Gizlilik Ağ Geçidi — VM İşletim Sistemini Tor IP'si Üzerinden Yönlendir"),
                        [&console] { return VMConsoleTorMenu(console); }),
                   menu(u"tray.and.arrow.down.fill"_s, plain,
                        vexoText("Mac ↔ VM File Transfer", "Mac ↔ VM Dosya Aktarımı"),
                        [&console] { return transferMenu(console); }),
                   button(u"opticaldisc.fill"_s, plain,
                          vexoText("Hot-Plug USB ISO Image…", "Çalışırken USB ISO İmajı Tak…"),
                          [&console] { console.run(VMMachineAction::hotPlugISO); }),
                   button(u"camera.fill"_s, plain,
                          vexoText("Screenshot VM Display (Desktop + Clipboard)",
                                   "VM Ekran Görüntüsü Al (Masaüstü + Pano)"),
                          [&console] { Platform::spawn(takeScreenshot(console)); }),
                   Divider().height(16).padding(2, 0),
                   when(console.action(VMMachineAction::hibernate).isAvailable(),
                        [&] {
                            return button(u"moon.zzz.fill"_s, plain,
                                          vexoText("Hibernate (Save RAM state to disk for <2s resume)",
                                                   "Hazırda Beklet (RAM durumunu diske kaydet, <2 sn devam)"),
                                          [&console] { console.run(VMMachineAction::hibernate); });
                        }),
                   button(isPaused ? u"play.fill"_s : u"pause.fill"_s, plain,
                          isPaused ? vexoText("Resume VM", "VM'i Sürdür") : vexoText("Pause VM", "VM'i Duraklat"),
                          [&console] { console.run(VMMachineAction::togglePause); }),
                   button(u"power"_s, plain, vexoText("Close / Hibernate VM", "VM'i Kapat / Hazırda Beklet"),
                          [&console] { console.run(VMMachineAction::close); }),
                   button(
                       u"stop.fill"_s, plain, vexoText("Force Power Off", "Zorla Kapat"),
                       [&console] { console.run(VMMachineAction::forceStop); }, Role::Destructive),
               });
    });
}
