/*
 * Turns names of Debian packages into text for a person, worded by whether apt is found in the
 * search path.
 */
#include "Platform/Foundation/DebianPackages.h"
#include <QStandardPaths>

namespace Platform::DebianPackages {

bool canBeInstalled() { return !QStandardPaths::findExecutable(QStringLiteral("apt")).isEmpty(); }

QString install(const QString& packages) {
    return canBeInstalled() ? QStringLiteral("sudo apt install ") + packages : packages + QStringLiteral(" (Debian)");
}

} // namespace Platform::DebianPackages
