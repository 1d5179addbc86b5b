#pragma once
#include <QHostAddress>
#include <QMap>
#include <QString>

// What QEMU loads so that its guest can't pass for a person at this computer (see GuestOrigin), and outlives the X
// server that shows its window.
namespace Platform::GuestWall {

int library(); // a descriptor for QEMU to inherit; throws Error

// `inherited` is its number in that process. Without an origin, the guest's connections pass as they are.
QMap<QString, QString> environment(int inherited, const QString& origin);

bool standsIn(qint64 pid);
QHostAddress originOf(qint64 pid); // null for a program that is no such QEMU

} // namespace Platform::GuestWall
