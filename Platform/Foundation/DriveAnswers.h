#pragma once
#include <QString>

namespace Platform {

// Whoever reads a drive in the network may wait for minutes, or for ever, where the other side has gone. False when the
// folder's drive says nothing for some seconds, which this blocks for. One that isn't there answers: that it isn't.
bool driveAnswers(const QString& folder);

} // namespace Platform
