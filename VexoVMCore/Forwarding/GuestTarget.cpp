/*
 * Resolves a guest's port through reach; the parameters are copies, so they last while it waits.
 */
#include "VexoVMCore/Forwarding/GuestTarget.h"

using namespace Platform;

QCoro::Task<TcpRelay::Target> findGuestTarget(GuestReach reach, QUuid vmID, QString guestIP, quint16 port) {
    const GuestNetwork::Endpoint endpoint = co_await reach(vmID, guestIP, port);
    co_return TcpRelay::Target{QHostAddress(endpoint.host), endpoint.port};
}
