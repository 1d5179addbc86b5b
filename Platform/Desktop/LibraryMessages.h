#pragma once

namespace Platform {

// People read what the studio says on a terminal or in a log, and not which fonts lack a script or which of the user's
// locales isn't installed. What keeps it from starting is still said. Call it once the log is guarded.
void keepLibrariesFromTheTerminal();

} // namespace Platform
