#pragma once
#include <QString>
#include <chrono>

namespace Platform {

// Whoever reads a drive in the network may wait for minutes, or for ever, where the other side has gone. False when the
// path's drive says nothing for so long, which this blocks for. One that isn't there answers: that it isn't.
bool driveAnswers(const QString& path, std::chrono::seconds patience = std::chrono::seconds(3));
inline constexpr std::chrono::seconds untilDisksSpin{15}; // for what can't be done without it
void mustAnswer(const QString& path);                     // throws Files::Error once disks would have begun to spin

// Whether something that a person chose is there. What a silent drive holds isn't, once disks would spin.
bool isThere(const QString& path, std::chrono::seconds patience = untilDisksSpin);

// Whether a file is there that would be made anew, left out or given up otherwise. Throws Files::Error when its drive
// can't tell, as one in the network that is just coming back: taken for "no", that would cost what the file holds.
bool hasFile(const QString& path);

// Whether the path is the empty place of a drive that was there before, or that the system's table mounts there: what
// is written now would be hidden once the drive comes.
bool awaitsDrive(const QString& path, const QString& table = QStringLiteral("/etc/fstab"));

} // namespace Platform
