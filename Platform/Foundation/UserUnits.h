#pragma once
#include <QString>

// The units in which the user's systemd holds programs. When the kernel ends a process for want of memory, systemd may
// end all that is in the same unit. Each function here waits for systemd.
namespace Platform::UserUnits {

void reload();           // after a change of their files
QString ofThisProgram(); // nothing without such a systemd, or outside of its units, as over SSH
// Whether somebody has limited what all programs in this one's unit may take together.
bool isLimited(const QString& root = {});
void make(const QString& name, qint64 process); // which moves there, unless it would escape such limits

} // namespace Platform::UserUnits
