#include "VexoVM/Console/ScreenSizeAgreement.h"
#include <cmath>

using namespace std::chrono_literals;

ScreenSizeAgreement::ScreenSizeAgreement(std::function<void(QSize)> ask) : m_ask(std::move(ask)) {
    m_settling.setSingleShot(true);
    m_settling.setInterval(250ms); // a window on its way passes through many sizes
    m_settling.callOnTimeout([this] { roomHasSettled(); });
    m_patience.setSingleShot(true);
    m_patience.setInterval(2s);
    m_patience.callOnTimeout([this] { guestKeptSilent(); });
}

void ScreenSizeAgreement::setWanted(bool wanted) {
    if (std::exchange(m_isWanted, wanted) != wanted) askSoon();
}

void ScreenSizeAgreement::setRoom(QSize room) {
    // Debian 12's QEMU can't send a picture of more than 64 MB: the guest's last one would stand there for ever.
    constexpr double mostPixels = 16e6;
    m_room = room / std::sqrt(std::max(1.0, double(room.width()) * room.height() / mostPixels));
    askSoon();
}

void ScreenSizeAgreement::begin(bool guestBoots) {
    m_hasBegun = true;
    m_mayBeRestored = !guestBoots;
    m_isBooting = guestBoots && m_isWanted;
    if (m_isBooting)
        roomHasSettled();
    else if (!guestBoots)
        askSoon();
}

void ScreenSizeAgreement::askSoon() {
    if (m_isWanted && m_hasBegun && m_shown != m_room) m_settling.start();
}

void ScreenSizeAgreement::roomHasSettled() {
    if (!m_isWanted) return; // any more
    if (m_isBooting) {
        m_asked.append(m_room);
        return m_ask(m_room);
    }
    if (m_shown.isEmpty()) return m_settling.start(); // its first picture is still to come
    const bool grows = m_room.width() > m_shown.width() || m_room.height() > m_shown.height();
    // A text console that was made smaller comes back from saved memory in its first size, but draws only the part that
    // it showed, until it hears of that size.
    if (std::exchange(m_mayBeRestored, false) && !grows) m_ask(m_shown);
    if (m_shown == m_room || (!grows && !m_guestFollows)) return;
    // What follows a PC's text is graphics, which would begin in its size.
    if (m_asked.isEmpty()) m_before = m_shown == QSize(720, 400) ? m_room : m_shown;
    m_asked.append(m_room);
    m_patience.start();
    m_ask(m_room);
}

void ScreenSizeAgreement::setShown(QSize shown) {
    m_shown = shown;
    if (m_isBooting) {
        if (!m_asked.contains(shown)) return;
        m_isBooting = false;
        m_asked.clear();
        return askSoon(); // it may have begun with what was asked first
    }
    if (m_asked.isEmpty() || shown == m_before) return;
    const bool answers = m_asked.contains(shown);
    if (answers && shown != m_asked.last()) return; // the rest follows
    m_asked.clear();
    m_guestFollows = answers && m_patience.isActive(); // a guest that boots meanwhile has shown nothing
    if (!answers) m_ask(m_before);
}

// A text console that can't grow falls back on a standard size within its own. Below the smallest it goes dark.
void ScreenSizeAgreement::guestKeptSilent() {
    m_patience.stop();
    if (m_asked.isEmpty() || (m_before.width() >= 640 && m_before.height() >= 480)) return;
    m_asked.clear();
    m_ask(m_before);
}
