#pragma once
#include <QString>

namespace Platform {

// The file of the program that waits for connections at this port of this computer. Empty where there is none, and
// where it is another user's. It reads /proc: not for the main thread.
QString programListeningOn(quint16 port);

} // namespace Platform
