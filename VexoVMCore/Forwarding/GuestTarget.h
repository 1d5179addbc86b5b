#pragma once
#include "Platform/Network/TcpRelay.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"

// How to reach a guest's port, as GuestNetwork::reach answers.
using GuestReach =
    std::function<QCoro::Task<Platform::GuestNetwork::Endpoint>(QUuid machine, QString address, quint16 port)>;

// That answer as a relay needs it.
QCoro::Task<Platform::TcpRelay::Target> findGuestTarget(GuestReach reach, QUuid vmID, QString guestIP, quint16 port);
