#pragma once
#include <QImage>
#include <QPoint>
#include <QRegion>
#include <QString>
#include <functional>
#include <memory>
#include <set>

namespace Platform {

class ScreenConnection;

// A guest's screen, keyboard and pointer, without a window: a widget draws it, a test looks at it. Used on the main
// thread; get one from VirtualMachine::openDisplay().
class GuestDisplay {
public:
    explicit GuestDisplay(std::shared_ptr<ScreenConnection> connection);
    ~GuestDisplay();
    GuestDisplay(const GuestDisplay&) = delete;
    GuestDisplay& operator=(const GuestDisplay&) = delete;

    QSize size() const; // empty until the first picture
    // Lends the current picture; keep nothing of it. `copy()` makes a picture to keep.
    void draw(const std::function<void(const QImage&)>& painter) const;
    QImage copy() const;

    std::function<void(const QRegion& damage)> onDamage;
    static void gather(QRegion& damage, const QRegion& more); // until it is painted
    std::function<void(QSize)> onResize;
    std::function<void(const QImage& shape, QPoint hotSpot)> onCursor; // the guest's pointer
    std::function<void()> onClose;                                     // the machine ended

    // Keys by their place on the keyboard, as <linux/input-event-codes.h> numbers them: KEY_A is the key right of
    // Caps Lock whatever is printed on it. (A Qt key event's nativeScanCode() is 8 higher.)
    void key(int code, bool pressed);
    bool isBehindWithKeys() const; // further ones might be lost
    bool isLate() const;           // a key or button is still on its way
    // Those of Caps Lock and Num Lock that the guest has otherwise, as far as it tells.
    QList<int> locksOtherThan(bool capsLock, bool numLock) const;
    void pointer(QPoint position, Qt::MouseButtons buttons);
    void scroll(QPoint position, Qt::MouseButtons buttons, int steps); // up is positive
    void requestSize(QSize pixels);

private:
    const std::shared_ptr<ScreenConnection> m_connection;
    std::set<int> m_heldKeys;
    Qt::MouseButtons m_heldButtons;
    QPoint m_pointer;
};

} // namespace Platform
