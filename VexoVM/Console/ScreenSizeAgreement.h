#pragma once
#include <QList>
#include <QSize>
#include <QTimer>
#include <functional>

// Agrees with a guest on the size of its screen: it is told what the window has room for and what the guest shows.
//
// A Linux text console never gets larger than it started, and loses its last lines, where one types, when the screen
// gets smaller. So a guest first has to show that it can grow, and until then its picture is scaled.
class ScreenSizeAgreement {
public:
    explicit ScreenSizeAgreement(std::function<void(QSize)> ask);

    void setWanted(bool wanted); // the person's choice
    void setRoom(QSize room);
    void setShown(QSize shown); // the guest's answer, or its own idea
    void begin(bool guestBoots);

    // Time passes: its own timers call these.
    void roomHasSettled();
    void guestKeptSilent();

private:
    void askSoon();

    const std::function<void(QSize)> m_ask;
    QTimer m_settling, m_patience;
    QSize m_room, m_shown, m_before;
    QList<QSize> m_asked; // what the guest hasn't answered yet
    bool m_isWanted = false, m_hasBegun = false, m_guestFollows = false, m_mayBeRestored = false, m_isBooting = false;
};
