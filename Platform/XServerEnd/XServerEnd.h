#pragma once
#include <functional>

namespace Platform {

// Qt and GTK end a program on the spot when its X server goes, as at the end of a session. After this they don't learn
// of it, and `gone` runs once on the main thread. It may take its time: the windows are still there, but nobody sees
// them. Nor does the session's manager end the program by hanging up, as Plasma's does when it has lost patience.
void outliveXServer(std::function<void()> gone);

} // namespace Platform
