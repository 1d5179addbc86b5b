/*
 * Builds the row of buttons and menus of a console window and carries out what they ask for.
 * Requests to the machine go through the console's run() or runAndTell(), which report how they
 * ended; typing the clipboard and taking a screenshot are coroutines of their own and report by
 * themselves. The toggles for key capture, pinning, fitting and the serial drawer write to the
 * console's UI state, from which the row also takes its symbols and colors. Handlers keep a
 * reference to the console, so it must outlive the row and its menus.
 */
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/CompositorHints.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Console/VZDisplayRepresentable.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>
#include <QWindow>
#include <linux/input-event-codes.h>

using namespace UI;
using namespace Qt::StringLiterals;

namespace {

// `help` serves as the tooltip and is also handed to the menu button itself, while `more` is added
// to the tooltip alone.
View menu(const QString& symbol, const QColor& color, const QString& help, Menu items, const QString& more = {}) {
    return MenuButton(Symbol(symbol).font(14).foreground(color).size(24, 22), std::move(items), help)
        .with(borderlessButton())
        .fixedSize()
        .tooltip(help + more);
}

View button(const QString& symbol, const QColor& color, const QString& help, std::function<void()> action,
            Role role = Role::Normal) {
    // The color counts only for the normal role. With another one the symbol is left uncolored
    // here, and the role is passed on to the button.
    const View sign = Symbol(symbol).font(12).height(15);
    return Button(role == Role::Normal ? sign.foreground(color) : sign, std::move(action), {.role = role, .name = help})
        .with(ControlSize::Small)
        .tooltip(help);
}

// Without a display this is an empty size, which callers have to tell from a real one.
QSize displaySize(const VMConsole& console) {
    return console.bridge.display() ? console.bridge.display()->size() : QSize();
}

// A text console that should have grown, and didn't, shows only a part of itself: it goes back to the size before.
Operation resizeOrGoBack(VMConsole& console, QSize before, Operation resize, QString done) {
    try {
        const Outcome outcome = co_await resize;
        // Told here because the size is known only after the resize. console.run() was given no
        // text of its own, so it stays silent on success and doesn't replace this one.
        console.tell(done + console.session.status().liveDisplayResolution.value_or(QString()));
        co_return outcome;
    } catch (const std::exception&) {
        if (displaySize(console) != before && !before.isEmpty()) console.bridge.display()->requestSize(before);
        // Passed on so that the console's follow() tells the person what went wrong; here the
        // error only leads to the way back.
        throw;
    }
}

void fitToWindow(VMConsole& console) {
    const QWidget* view = console.bridge.view;
    // A view that is missing or under 100 pixels in either direction is left alone without a
    // message: 99 x 600 asks for nothing.
    if (!view || view->width() < 100 || view->height() < 100) return;
    // Measured before the request is made, since afterwards the display may already have another
    // size and the way back would be lost.
    const QSize before = displaySize(console);
    console.run(resizeOrGoBack(
        console, before, console.actions.fitLiveDisplayToWindow(console.session.vmID, view->size()), "Fitted → "));
}

// Takes the same way as fitToWindow(), but with a size from the list, so it needs neither a view
// nor a least size.
void applyPreset(VMConsole& console, const VMDisplayPreset& preset) {
    const QSize before = displaySize(console);
    console.run(resizeOrGoBack(console, before,
                               console.actions.applyLiveDisplayResolution(console.session.vmID, preset), "Resized → "));
}

void toggleFullScreen(VMConsole& console) {
    // Flips only the full screen bit and keeps the others: a maximized window becomes maximized
    // and full screen, and after the second call it is just maximized again.
    if (QWidget* view = console.bridge.view)
        view->window()->setWindowState(view->window()->windowState() ^ Qt::WindowFullScreen);
}

MenuItems displayMenu(VMConsole& console) {
    MenuItems items{{.title = vexoText("Fit Display to Current Window", "Ekranı Pencereye Sığdır"),
                     .action = [&console] { fitToWindow(console); },
                     .symbol = "viewfinder"},
                    {.title = vexoText("Toggle Fullscreen (F11)", "Tam Ekranı Aç/Kapat (F11)"),
                     .action = [&console] { toggleFullScreen(console); },
                     .symbol = "arrow.up.left.and.arrow.down.right"},
                    MenuDivider()};
    // Each handler takes its own copy of the preset, because the loop's variable is gone by the
    // time somebody clicks.
    for (const auto& preset : VMDisplayPreset::allPresets())
        items << MenuItem{.title = preset.label, .action = [&console, preset] { applyPreset(console, preset); }};
    return items;
}

MenuItems balloonMenu(VMConsole& console) {
    // Shifting by 20 bits turns bytes into the MB that the titles and the requests below use:
    // 8589934592 becomes 8192.
    const qint64 total = VMHostFit::memoryHere(*console.session.spec) >> 20;
    // With 8192 MB these are 6144 and 4096. Half never goes below 512: a machine with 900 MB gets
    // 512 and not 450, and its title says so too, as it is made from the same number.
    const qint64 most = total * 3 / 4, half = std::max<qint64>(total / 2, 512);
    // The target is copied into the handler, and the request is made only on the click. `done`
    // with the number appended is shown once the request has succeeded, in place of the outcome's
    // own text.
    const auto item = [&console](const QString& title, qint64 target, const QString& done) {
        return MenuItem{.title = title, .action = [&console, target, done] {
                            console.run(console.actions.applyLiveMemoryBalloon(console.session.vmID, target),
                                        done + QString::number(target) + " MB");
                        }};
    };
    const QString all = QString::number(total), three = QString::number(most), two = QString::number(half);
    return {
        item(vexoText("100% Full RAM ({0} MB)", "%100 Tam RAM ({0} MB)", {all}), total, "RAM → "),
        item(vexoText("75% RAM ({0} MB)", "%75 RAM ({0} MB)", {three}), std::max<qint64>(most, 512), "RAM Balloon → "),
        item(vexoText("50% Reclaim to Host ({0} MB)", "%50 Ana Makineye Geri Ver ({0} MB)", {two}), half,
             "RAM Balloon → ")};
}

QCoro::Task<> typeClipboard(VMConsole& console) {
    // Comes before the clipboard is typed: a guest that is paused or being saved takes no keys,
    // and refusesInput() has already told the person why.
    if (console.refusesInput()) co_return;
    const GuestTyping::Result result = co_await console.bridge.typeClipboardAsKeystrokes();
    // Typed and lost characters together are the whole text. With 509 typed, 3 untypable and 88
    // left over it is 600, and the message says 509 of 600. Zero can only mean that there was
    // nothing to type.
    const int given = result.typed + result.lost();
    if (!given)
        console.note("Clipboard empty");
    else if (result.typed == given)
        console.tell(u"Typed %1 clipboard chars"_s.arg(given));
    else
        console.tellError(u"Typed %1 of %2 clipboard chars"_s.arg(result.typed).arg(given));
}

MenuItems keyboardMenu(VMConsole& console) {
    // Keys are Linux input codes, listed in the order in which they go down, so the modifiers come
    // first. If input is refused, the chord isn't sent and the second message is left out, since
    // refusesInput() has shown its own. The error below is for a chord that the bridge couldn't
    // send.
    const auto chord = [&console](const QString& title, const QList<int>& keys) {
        return MenuItem{.title = title, .action = [&console, keys] {
                            if (!console.refusesInput() && !console.bridge.sendSpecialKeyChord(keys))
                                console.tellError(vexoText("The display has ended.", "Ekran kapandı."));
                        }};
    };
    // The check mark and the handler use this one value, so a click sets the opposite of what the
    // menu showed, even if the setting has changed while it was open.
    const bool captures = console.ui.captureKeys.get();
    return {{.title = vexoText("Capture System Keys (Alt+Tab / Super)", "Sistem Tuşlarını Yakala (Alt+Tab / Super)"),
             .action = [&console, captures] { console.ui.captureKeys = !captures; },
             .checked = captures,
             .enabled = UI::CompositorHints::lendsShortcuts()},
            {.title = vexoText("Release Keyboard", "Klavyeyi Bırak"),
             .action = [&console] { console.releaseKeyboard(); },
             .shortcut = releaseChordText()},
            MenuDivider(),
            {.title = vexoText("Type Clipboard Text (BIOS/TTY/OOBE)", "Pano Metnini Yaz (BIOS/TTY/OOBE)"),
             .action = [&console] { Platform::spawn(typeClipboard(console)); },
             .symbol = "doc.on.clipboard"},
            MenuDivider(),
            chord("Ctrl + Alt + Delete", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_DELETE}),
            chord("Alt + F4", {KEY_LEFTALT, KEY_F4}),
            chord("F11", {KEY_F11}), // pressed, it is the window's
            chord("Cmd + Opt + Esc", {KEY_LEFTMETA, KEY_LEFTALT, KEY_ESC}),
            MenuDivider(),
            chord("Ctrl + Alt + F1 (TTY1)", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F1}),
            chord("Ctrl + Alt + F2 (TTY2)", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F2}),
            chord("Ctrl + Alt + F3 (TTY3)", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_F3})};
}

void installTools(VMConsole& console) {
    // Only Linux guests get this note. It comes before the request, so that the outcome can
    // replace it, and otherwise goes by its timer like other notes.
    if (console.session.spec->guestOS == VMGuestOS::linux)
        console.note(vexoText("Installing VexoTools in Linux…", "VexoTools Linux'a kuruluyor…"));
    console.runAndTell(console.action(VMMachineAction::installGuestTools).run());
}

MenuItems transferMenu(VMConsole& console) {
    // Sending reports in the words of its outcome. Opening the folder is run without a text: it
    // says nothing when it succeeds, and an error is still told.
    return {{.title = vexoText("Send Files or Folders to VM…", "VM'e Dosya veya Klasör Gönder…"),
             .action = [&console] { console.runAndTell(console.action(VMMachineAction::sendFiles).run()); },
             .symbol = console.action(VMMachineAction::sendFiles).symbol()},
            {.title = vexoText("Copy Browser Drop Portal URL (Zero Install)",
                               "Tarayıcı Bırakma Portalı URL'sini Kopyala (Kurulumsuz)"),
             .action =
                 [&console] {
                     // This text takes the place of the outcome's own and names the entry of the
                     // keyboard menu that brings the address into a guest whose clipboard isn't
                     // shared.
                     console.run(VMMachineAction::copyDropPortal,
                                 vexoText("Copied: enter it in the guest's browser with 'Type Clipboard Text'",
                                          "Kopyalandı: misafirin tarayıcısına 'Pano Metnini Yaz' ile girin"));
                 },
             .symbol = console.action(VMMachineAction::copyDropPortal).symbol()},
            MenuDivider(),
            {.title = vexoText("Open Received Files Folder in File Manager",
                               "Alınan Dosyalar Klasörünü Dosya Yöneticisinde Aç"),
             .action = [&console] { console.run(VMMachineAction::openReceivedFiles); },
             .symbol = console.action(VMMachineAction::openReceivedFiles).symbol()}};
}

// Runs outside the console's run(), so neither its success nor its failure would be told if this
// coroutine didn't do it.
QCoro::Task<> takeScreenshot(VMConsole& console) {
    try {
        const QString path = co_await console.bridge.captureScreenshotToDesktopAndClipboard(console.session.spec->name);
        // Names the file without its folder, which the full path from the bridge would include.
        console.tell("Saved " + QFileInfo(path).fileName());
    } catch (const std::exception& error) {
        console.tellError(Platform::errorText(error));
    }
}

// Under Wayland no program may stay in front, and the button isn't shown.
void togglePin(VMConsole& console) {
    const bool pinned = !*console.ui.isPinnedFloating;
    console.ui.isPinnedFloating = pinned;
    // Sets the flag on the native window. Changing it on the widget would hide the window until it
    // is shown again.
    if (QWidget* view = console.bridge.view) view->window()->windowHandle()->setFlag(Qt::WindowStaysOnTopHint, pinned);
    console.tell(pinned ? "Pinned Always-on-Top" : "Unpinned");
}

// Changes the setting and says so, but asks the guest for no size itself.
void toggleAutoResize(VMConsole& console) {
    const bool on = !*console.ui.autoResizeDisplay;
    console.ui.autoResizeDisplay = on;
    console.tell(on ? "Auto-Fit Display ON" : "Fixed Resolution");
}

} // namespace

View VMConsoleActionCluster(VMConsole& console) {
    return Component([&console] {
        const QColor accent = VMVisualStyle::accent(), plain = Qt::white;
        // A reference that is good only while the row is being built, like the other locals here.
        // Lambdas that capture everything by reference must therefore run during the build; click
        // handlers take the console by reference and copy whatever else they need.
        const VMMachineSpec& spec = console.session.spec.get();
        const VMRuntimeStatus status = console.session.status();
        const bool captures = console.ui.captureKeys.get(), isPinned = console.ui.isPinnedFloating.get();
        const bool fits = console.ui.autoResizeDisplay.get(), hasDrawer = console.ui.isSerialDrawerOpen.get();
        const bool hasTools = console.session.isGuestToolsConnected();
        // For buttons that just start one of the machine's actions. The symbol comes from the
        // action, and the click takes a copy of `kind`. As run() gets no text, a success isn't
        // announced, while an error or a refusal with a text is.
        const auto action = [&](VMMachineAction::Kind kind, const QString& help, Role role = Role::Normal) {
            return button(
                console.action(kind).symbol(), plain, help, [&console, kind] { console.run(kind); }, role);
        };
        const VMGuestOS guestOS = spec.guestOS;
        // Appears in the drawer's tooltip: ttyS0 for an x86_64 machine under QEMU, hvc0 for the
        // others.
        const QString device = console.session.serialDevice();
        return Row(
            5,
            {
                menu("display", plain,
                     vexoText("Live Display Resolution, Fit-to-Window & Fullscreen",
                              "Canlı Ekran Çözünürlüğü, Pencereye Sığdır ve Tam Ekran"),
                     [&console] { return displayMenu(console); }),
                menu("memorychip", plain,
                     vexoText("Live Memory Ballooning (Reclaim RAM to Host)",
                              "Canlı Bellek Balonu (RAM'i Ana Makineye Geri Ver)"),
                     [&console] { return balloonMenu(console); }),
                menu(
                    captures ? "keyboard.fill" : "keyboard", captures ? accent : plain,
                    captures ? vexoText("Keyboard Chords, Type Clipboard & System Keys (Captured)",
                                        "Klavye Kısayolları, Pano Yazma ve Sistem Tuşları (Yakalanıyor)")
                             : vexoText("Keyboard Chords, Type Clipboard & System Keys (Host)",
                                        "Klavye Kısayolları, Pano Yazma ve Sistem Tuşları (Ana Sistem)"),
                    [&console] { return keyboardMenu(console); }, " · " + releaseHint()),
                when((guestOS == VMGuestOS::linux || guestOS == VMGuestOS::bsd) && spec.enableSerialConsole,
                     [&] {
                         // The handler holds the state that the button shows and sets its
                         // opposite, so two clicks on the same picture don't open the drawer and
                         // close it again.
                         const View toggle =
                             button(hasDrawer ? "terminal.fill" : "terminal", hasDrawer ? accent : plain,
                                    vexoText("Toggle Live Serial Console Drawer ({0})",
                                             "Canlı Seri Konsol Çekmecesini Aç/Kapat ({0})", {device}),
                                    [&console, hasDrawer] { console.ui.isSerialDrawerOpen = !hasDrawer; });
                         // Symbol and color give the state only to the eye, so it is passed along
                         // here as well.
                         return heardAsOpen(toggle, hasDrawer);
                     }),
                when(!UI::isUnderWayland(),
                     [&] {
                         // togglePin() reads the setting at the click, unlike the drawer's button,
                         // which keeps the value it was built with.
                         const View toggle =
                             button(isPinned ? "pin.fill" : "pin", isPinned ? accent : plain,
                                    vexoText("Pin Console Always-on-Top", "Konsolu Her Zaman Üstte Tut"),
                                    [&console] { togglePin(console); });
                         return heardAsOn(toggle, isPinned);
                     }),
                heardAsOn(button(fits ? "arrow.up.left.and.arrow.down.right" : "lock.display", plain,
                                 vexoText("Toggle Auto-Resize Display with Window",
                                          "Ekranı Pencereyle Otomatik Boyutlandırmayı Aç/Kapat"),
                                 [&console] { toggleAutoResize(console); }),
                          fits),
                when(guestOS == VMGuestOS::macOS || guestOS == VMGuestOS::linux || guestOS == VMGuestOS::windows,
                     [&] {
                         // Tools that are connected change only the symbol and its color. The
                         // button stays usable, and a click starts the installation again.
                         return button(
                             hasTools ? "checkmark.seal.fill"
                                      : console.action(VMMachineAction::installGuestTools).symbol(),
                             hasTools ? VexoGlassTokens::success : plain,
                             vexoText(
                                 "Install Universal VexoTools (Desktop Drag & Drop + To Host Sync + Clipboard)",
                                 "Evrensel VexoTools'u Kur (Masaüstüne Sürükle-Bırak + Ana Makineye Eşitleme + Pano)"),
                             [&console] { installTools(console); });
                     }),
                menu("network.badge.shield.half.filled",
                     console.session.torStatus().isRunning ? VMVisualStyle::torPurple() : QColor(Qt::white),
                     vexoText("Tor Privacy Gateway — Route VM OS Through Tor IP",
                              "Tor Gizlilik Ağ Geçidi — VM İşletim Sistemini Tor IP'si Üzerinden Yönlendir"),
                     [&console] { return VMConsoleTorMenu(console); }),
                menu("tray.and.arrow.down.fill", plain,
                     vexoText("Host ↔ VM File Transfer", "Ana Makine ↔ VM Dosya Aktarımı"),
                     [&console] { return transferMenu(console); }),
                action(VMMachineAction::hotPlugISO,
                       vexoText("Hot-Plug USB ISO Image…", "Çalışırken USB ISO İmajı Tak…")),
                button(
                    "camera.fill", plain,
                    vexoText("Screenshot VM Display (Desktop + Clipboard)", "VM Ekran Görüntüsü Al (Masaüstü + Pano)"),
                    [&console] { Platform::spawn(takeScreenshot(console)); }),
                Divider().height(16).padding(2, 0),
                // It stays while the memory is saved: a second click would meet the button that moved into its place.
                when(!status.isBurnerSession && console.actions.abilities(spec).hibernate,
                     [&] {
                         // What the session or the kind of machine rules out removes the button
                         // altogether; what just isn't possible at the moment only disables it,
                         // and the row keeps its layout.
                         return action(VMMachineAction::hibernate,
                                       vexoText("Hibernate (Save RAM state to disk)",
                                                "Hazırda Beklet (RAM durumunu diske kaydet)"))
                             .disabled(!console.action(VMMachineAction::hibernate).isAvailable());
                     }),
                action(VMMachineAction::togglePause, status.state == VMRunState::paused
                                                         ? vexoText("Resume VM", "VM'i Sürdür")
                                                         : vexoText("Pause VM", "VM'i Duraklat")),
                action(VMMachineAction::close, vexoText("Close / Hibernate VM", "VM'i Kapat / Hazırda Beklet")),
                action(VMMachineAction::forceStop, console.action(VMMachineAction::forceStop).title(),
                       Role::Destructive),
            });
    });
}
