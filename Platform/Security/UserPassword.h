#pragma once
#include <QFuture>
#include <QString>

// The login password of the user who runs this program.
namespace Platform::Security {

// False for accounts that have no password to ask for.
QFuture<bool> userHasPassword();

// A wrong answer takes the system a few seconds.
QFuture<bool> checkUserPassword(const QString& password);

} // namespace Platform::Security
