#pragma once
#include <QString>

// The units in which the user's systemd holds programs. When the kernel ends a process for want of memory, systemd may
// end all that is in the same unit. All of these wait for it.
namespace Platform::UserUnits {

void reload();                                  // after a change of their files
QString ofThisProgram();                        // nothing without such a systemd, or outside of its units, as over SSH
void make(const QString& name, qint64 process); // which moves there

} // namespace Platform::UserUnits
