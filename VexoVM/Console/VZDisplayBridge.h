#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include "VexoVM/Console/GuestTyping.h"
#include "VexoVM/Controller/Guests/GuestClipboard.h"
#include "VexoVMCore/Mobile/MobileDisplay.h"
#include <QPointer>
#include <QWidget>

// A console's hold on its guest's screen: pictures come out of it, keys and clicks go in, with the window in sight or
// not. Places are fractions of the guest's picture, from its top left corner.
class VZDisplayBridge : public Platform::TaskOwner {
public:
    explicit VZDisplayBridge(Platform::Desktop& desktop);
    ~VZDisplayBridge();

    QCoro::Task<> open(std::shared_ptr<Platform::VirtualMachine> machine); // throws when it shows no screen
    void show(std::unique_ptr<Platform::GuestDisplay> display);
    Platform::GuestDisplay* display() const { return m_display.get(); } // null until then; the last picture stays
    bool wasOpenedAtBoot() const { return m_wasOpenedAtBoot; }

    // For the widget that shows the screen.
    QPointer<QWidget> view;
    std::function<void(const QRegion& damage)> onDamage;
    std::function<void()> onOpen, onResize;
    std::function<void(const QImage& shape, QPoint hotSpot)> onCursor;

    std::function<bool()> sharesClipboard = [] { return false; }; // asked each time
    void offerClipboard();                                        // the guest may paste what the user has copied
    void readClipboard();                                         // while its source is still there to be asked
    std::function<void(const QString& text, GuestClipboard& clipboard)> onCopy; // in the guest

    // Whoever sends keys or clicks goes on by typing: these give the guest the window's keyboard.
    QFuture<GuestTyping::Result> typeTextAsKeystrokes(const QString& text);
    QFuture<GuestTyping::Result> typeClipboardAsKeystrokes() { return typeTextAsKeystrokes(m_desktop.clipboardText()); }
    GuestTyping& hand() { return m_typing; }          // for what a person types and clicks
    bool sendSpecialKeyChord(const QList<int>& keys); // false without a display
    bool sendNamedShortcut(const QString& name);      // as the phone names them; false for any other name too
    enum class Click { left, leftTwice, right };
    bool injectNormalizedClick(double x, double y, Click click);

    // Puts a picture on the clipboard and into a new file, and returns the file's path. Throws when that fails.
    QCoro::Task<QString> captureScreenshotToDesktopAndClipboard(QString vmName);
    QCoro::Task<std::optional<MobileScreenFrame>> captureJPEGFrame(int maxWidth, double quality) const;

private:
    void focusView();
    Platform::Desktop& m_desktop;
    std::weak_ptr<Platform::VirtualMachine> m_machine;
    std::unique_ptr<Platform::GuestDisplay> m_display;
    bool m_wasOpenedAtBoot = true;
    GuestTyping m_typing;
    GuestClipboard m_clipboard;
    std::optional<QString> m_copied; // and not yet offered
};
