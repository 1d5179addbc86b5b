#pragma once
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Command.h"

// The folder that holds the files of a Debian package which isn't installed, because it would start a service.
inline CommandResult unpacked(const QString& package) {
    return runCommand(inCheckout(QStringLiteral("Tests/Support/unpack")), {package});
}
