#pragma once

namespace Platform {

// Under GNOME, Qt draws the title bars of windows, white in the desktop's light style. From now on they are dark, like
// the windows below them.
void keepTitleBarsDark();

} // namespace Platform
