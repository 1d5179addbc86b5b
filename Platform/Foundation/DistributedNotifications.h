#pragma once
#include "Platform/Foundation/Notifications.h"

// Short messages between the processes of one user: by sockets in a folder that is private to the user, so they need
// no desktop and no bus.
namespace Platform::DistributedNotifications {

// Reaches every process of this user that listens to the name, this one included, in the order of posting. It says
// that something happened; what happened is read from where it is kept. Nothing is stored for those who start later.
void post(const QString& name, const QString& object = {});

// The handler runs on the main thread.
Subscription subscribe(const QString& name, std::function<void(const QString& object)> handler);

} // namespace Platform::DistributedNotifications
