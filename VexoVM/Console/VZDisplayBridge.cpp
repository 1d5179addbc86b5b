#include "VexoVM/Console/VZDisplayBridge.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include <QBuffer>
#include <QClipboard>
#include <QDir>
#include <QGuiApplication>
#include <QStandardPaths>
#include <linux/input-event-codes.h>

using namespace Platform;

VZDisplayBridge::VZDisplayBridge(Desktop& desktop) : m_desktop(desktop), m_clipboard(desktop) {}
VZDisplayBridge::~VZDisplayBridge() {
    m_typing.stop();
    if (const auto machine = m_machine.lock()) machine->onClipboard = {};
}

QCoro::Task<> VZDisplayBridge::open(std::shared_ptr<VirtualMachine> machine) {
    m_wasOpenedAtBoot = machine->hasJustBooted();
    std::unique_ptr<GuestDisplay> display = co_await machine->openDisplay();
    m_machine = machine;
    machine->onClipboard = [this](const QString& text) {
        if (onCopy) onCopy(text, m_clipboard);
        if (m_copied == text) m_copied.reset(); // it is the guest's own
    };
    show(std::move(display));
}

void VZDisplayBridge::show(std::unique_ptr<GuestDisplay> display) {
    m_display = std::move(display);
    m_typing.display = m_display.get();
    m_display->onDamage = [this](const QRegion& damage) {
        if (onDamage) onDamage(damage);
    };
    m_display->onResize = [this](QSize) {
        if (onResize) onResize();
    };
    m_display->onCursor = [this](const QImage& shape, QPoint hotSpot) {
        if (onCursor) onCursor(shape, hotSpot);
    };
    // The last picture stays in sight.
    m_display->onClose = [this] { m_typing.stop(); };
    if (onOpen) onOpen();
}

void VZDisplayBridge::offerClipboard() {
    const auto machine = m_machine.lock();
    if (!machine || !sharesClipboard()) return;
    readClipboard();
    if (const auto text = std::exchange(m_copied, std::nullopt)) machine->setClipboard(*text);
}

void VZDisplayBridge::readClipboard() {
    if (const auto text = m_clipboard.takeNewText()) m_copied = text;
}

void VZDisplayBridge::focusView() {
    if (view) view->setFocus();
}

QFuture<GuestTyping::Result> VZDisplayBridge::typeTextAsKeystrokes(const QString& text) {
    if (!text.isEmpty()) focusView();
    return m_typing.type(text);
}

bool VZDisplayBridge::sendSpecialKeyChord(const QList<int>& keys) {
    if (!m_typing.display) return false;
    focusView();
    m_typing.press(keys);
    return true;
}

bool VZDisplayBridge::sendNamedShortcut(const QString& name) {
    static const QHash<QString, QList<int>> shortcuts{
        {"esc", {KEY_ESC}},
        {"escape", {KEY_ESC}},
        {"tab", {KEY_TAB}},
        {"enter", {KEY_ENTER}},
        {"return", {KEY_ENTER}},
        {"backspace", {KEY_BACKSPACE}},
        {"delete", {KEY_BACKSPACE}},
        {"ctrl_alt_del", {KEY_LEFTCTRL, KEY_LEFTALT, KEY_DELETE}},
        {"cmd_space", {KEY_LEFTMETA, KEY_SPACE}},
        {"spotlight", {KEY_LEFTMETA, KEY_SPACE}},
        {"alt_f4", {KEY_LEFTALT, KEY_F4}},
        {"up", {KEY_UP}},
        {"down", {KEY_DOWN}},
        {"left", {KEY_LEFT}},
        {"right", {KEY_RIGHT}},
    };
    const auto found = shortcuts.constFind(name.toLower());
    return found != shortcuts.cend() && sendSpecialKeyChord(*found);
}

bool VZDisplayBridge::injectNormalizedClick(double x, double y, Click click) {
    if (!m_typing.display || m_display->size().isEmpty()) return false;
    focusView();
    const QSize size = m_display->size();
    const QPoint place(qRound(std::clamp(x, 0.0, 1.0) * (size.width() - 1)),
                       qRound(std::clamp(y, 0.0, 1.0) * (size.height() - 1)));
    const Qt::MouseButton button = click == Click::right ? Qt::RightButton : Qt::LeftButton;
    m_typing.point(place, Qt::NoButton);
    for (int i = 0; i < (click == Click::leftTwice ? 2 : 1); ++i) {
        m_typing.point(place, button);
        m_typing.point(place, Qt::NoButton);
    }
    return true;
}

// Into a file of its own: of two pictures taken at the same moment neither replaces the other.
static QString saveScreenshot(QImage picture, QString vmName) {
    QString folder = QStandardPaths::writableLocation(QStandardPaths::DesktopLocation);
    if (!QFileInfo(folder).isDir()) folder = Files::home();
    const QString stem = QStringLiteral("%1/VexoVM-%2-%3")
                             .arg(folder, VMManagerService::sanitizeBundleSlug(vmName),
                                  QDateTime::currentDateTimeUtc().toString("yyyy-MM-ddTHH-mm-ss"));
    QByteArray png;
    QBuffer buffer(&png);
    if (!picture.save(&buffer, "PNG")) throw Files::Error(stem, "no PNG");
    for (int number = 1;; ++number) {
        OwnFiles::File file(stem + (number > 1 ? QStringLiteral("-%1").arg(number) : QString()) + ".png");
        if (!file.open(QIODevice::NewOnly | QIODevice::WriteOnly)) {
            if (file.exists()) continue;
            throw Files::Error(file.fileName(), Platform::systemError(file.errorString()));
        }
        file.close();
        try {
            GuestGround::newFile(file.fileName()).becomes(png, Files::sharedFile); // guests may share this folder
        } catch (...) {
            file.remove();
            throw;
        }
        return file.fileName();
    }
}

QCoro::Task<QString> VZDisplayBridge::captureScreenshotToDesktopAndClipboard(QString vmName) {
    const QImage picture = m_display ? m_display->copy() : QImage();
    if (picture.isNull()) throw Error(vexoText("The display has no picture yet.", "Ekranda henüz görüntü yok."));
    QGuiApplication::clipboard()->setImage(picture);
    co_return co_await inBackground(saveScreenshot, picture, vmName);
}

static std::optional<MobileScreenFrame> jpegFrame(QImage picture, int maxWidth, double quality) {
    if (picture.width() < 32 || picture.height() < 32) return {};
    if (maxWidth < picture.width()) picture = picture.scaledToWidth(std::max(maxWidth, 1), Qt::SmoothTransformation);
    MobileScreenFrame frame{.width = picture.width(), .height = picture.height()};
    QBuffer buffer(&frame.jpegData);
    if (!picture.save(&buffer, "JPEG", qRound(std::clamp(quality, 0.25, 0.92) * 100))) return {};
    return frame;
}

// It owns nothing of the bridge's, so the frame still comes when the console closes meanwhile.
static QCoro::Task<std::optional<MobileScreenFrame>> encodedElsewhere(QImage picture, int maxWidth, double quality) {
    co_return co_await inBackground(jpegFrame, picture, maxWidth, quality);
}

QCoro::Task<std::optional<MobileScreenFrame>> VZDisplayBridge::captureJPEGFrame(int maxWidth, double quality) const {
    return encodedElsewhere(m_display ? m_display->copy() : QImage(), maxWidth, quality);
}
