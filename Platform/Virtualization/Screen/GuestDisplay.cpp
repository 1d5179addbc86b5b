#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Platform/Virtualization/Screen/ScreenConnection.h"
#include <linux/input-event-codes.h>
#include <map>

namespace Platform {

GuestDisplay::GuestDisplay(std::shared_ptr<ScreenConnection> connection) : m_connection(std::move(connection)) {
    m_connection->add(*this);
}

GuestDisplay::~GuestDisplay() {
    for (const int code : std::set(m_heldKeys)) key(code, false); // else they would repeat for ever
    if (m_heldButtons) pointer(m_pointer, Qt::NoButton);
    m_connection->remove(*this);
}

QSize GuestDisplay::size() const {
    QSize size;
    draw([&size](const QImage& picture) { size = picture.size(); });
    return size;
}

void GuestDisplay::draw(const std::function<void(const QImage&)>& painter) const { m_connection->draw(painter); }

// The pixels are shared: the connection's thread copies them if it has to write while they are.
QImage GuestDisplay::copy() const {
    QImage copy;
    draw([&copy](const QImage& picture) { copy = picture; });
    return copy;
}

// Each rectangle is a request to the compositor, and too many at once end the program.
void GuestDisplay::gather(QRegion& damage, const QRegion& more) {
    damage += more;
    if (damage.rectCount() > 200) damage = damage.boundingRect();
}

// QEMU numbers keys as the first PC keyboards did, later keys with the highest bit set. It knows F13 to F24 from its
// version 8 on.
static int qemuKey(int code) {
    if (code <= KEY_KPDOT || (code >= KEY_102ND && code <= KEY_F12)) return code;
    static const std::map<int, int> later{{KEY_RO, 0x73},         {KEY_KATAKANAHIRAGANA, 0x70},
                                          {KEY_HENKAN, 0x79},     {KEY_MUHENKAN, 0x7b},
                                          {KEY_KPENTER, 0x9c},    {KEY_RIGHTCTRL, 0x9d},
                                          {KEY_KPSLASH, 0xb5},    {KEY_SYSRQ, 0x54},
                                          {KEY_RIGHTALT, 0xb8},   {KEY_HOME, 0xc7},
                                          {KEY_UP, 0xc8},         {KEY_PAGEUP, 0xc9},
                                          {KEY_LEFT, 0xcb},       {KEY_RIGHT, 0xcd},
                                          {KEY_END, 0xcf},        {KEY_DOWN, 0xd0},
                                          {KEY_PAGEDOWN, 0xd1},   {KEY_INSERT, 0xd2},
                                          {KEY_DELETE, 0xd3},     {KEY_MUTE, 0xa0},
                                          {KEY_VOLUMEDOWN, 0xae}, {KEY_VOLUMEUP, 0xb0},
                                          {KEY_KPEQUAL, 0x59},    {KEY_PAUSE, 0xc6},
                                          {KEY_KPCOMMA, 0x7e},    {KEY_HANGEUL, 0x72},
                                          {KEY_HANJA, 0x71},      {KEY_YEN, 0x7d},
                                          {KEY_LEFTMETA, 0xdb},   {KEY_RIGHTMETA, 0xdc},
                                          {KEY_COMPOSE, 0xdd},    {KEY_F13, 0x5d},
                                          {KEY_F14, 0x5e},        {KEY_F15, 0x5f},
                                          {KEY_F16, 0x55},        {KEY_F17, 0x83},
                                          {KEY_F18, 0xf7},        {KEY_F19, 0x84},
                                          {KEY_F20, 0x5a},        {KEY_F21, 0x74},
                                          {KEY_F22, 0xf9},        {KEY_F23, 0x6d},
                                          {KEY_F24, 0x6f},        {KEY_PLAYPAUSE, 0xa2},
                                          {KEY_NEXTSONG, 0x99},   {KEY_PREVIOUSSONG, 0x90},
                                          {KEY_STOPCD, 0xa4},     {KEY_CALC, 0xa1},
                                          {KEY_MAIL, 0xec},       {KEY_HOMEPAGE, 0xb2},
                                          {KEY_BACK, 0xea},       {KEY_FORWARD, 0xe9},
                                          {KEY_REFRESH, 0xe7}};
    const auto found = later.find(code);
    return found == later.end() ? 0 : found->second;
}

void GuestDisplay::key(int code, bool pressed) {
    if (pressed)
        m_heldKeys.insert(code);
    else
        m_heldKeys.erase(code);
    if (const int number = qemuKey(code)) m_connection->key(number, pressed);
}

// QEMU keeps no more than sixteen movements for a guest.
bool GuestDisplay::isBehindWithKeys() const { return m_connection->underway() >= 8; }

bool GuestDisplay::isLate() const { return m_connection->underway() > 0; }

QList<int> GuestDisplay::locksOtherThan(bool capsLock, bool numLock) const {
    const int locks = m_connection->locks();
    QList<int> keys;
    if (locks >= 0 && bool(locks & 4) != capsLock) keys << KEY_CAPSLOCK;
    if (locks >= 0 && bool(locks & 2) != numLock) keys << KEY_NUMLOCK;
    return keys;
}

void GuestDisplay::pointer(QPoint position, Qt::MouseButtons buttons) {
    const QSize size = this->size();
    position = {std::clamp(position.x(), 0, std::max(0, size.width() - 1)),
                std::clamp(position.y(), 0, std::max(0, size.height() - 1))};
    const QPoint way = position - std::exchange(m_pointer, position);
    // A guest that doesn't know absolute pointers (yet) has a mouse. QEMU refuses the one that it hasn't.
    m_connection->call("Mouse", "SetAbsPosition", "uu", {position.x(), position.y()});
    if (!way.isNull()) m_connection->call("Mouse", "RelMotion", "ii", {way.x(), way.y()});
    const Qt::MouseButtons changed = buttons ^ std::exchange(m_heldButtons, buttons);
    for (int number = 0; const Qt::MouseButton button : {Qt::LeftButton, Qt::MiddleButton, Qt::RightButton}) {
        if (changed & button) m_connection->button(number, bool(buttons & button));
        ++number;
    }
}

void GuestDisplay::scroll(QPoint position, Qt::MouseButtons buttons, int steps) {
    pointer(position, buttons);
    const int wheel = steps > 0 ? 3 : 4;
    for (int i = 0; i < std::min(std::abs(steps), 100); ++i)
        for (const bool pressed : {true, false}) m_connection->button(wheel, pressed);
}

void GuestDisplay::requestSize(QSize pixels) {
    m_connection->call("Console", "SetUIInfo", "qqiiuu", {0, 0, 0, 0, pixels.width(), pixels.height()});
}

} // namespace Platform
