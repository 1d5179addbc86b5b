#pragma once
#include <QHostAddress>

namespace Platform {

// Where a connected socket's peer is; null for a program of this computer that another user runs.
QHostAddress trustedPeer(int socket);

} // namespace Platform
