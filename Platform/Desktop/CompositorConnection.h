#pragma once
#include <functional>
#include <memory>

namespace Platform {

// Qt ends a program on the spot when its Wayland compositor goes, as at the end of a session. So Qt is given a
// connection that passes everything on, and outlives the compositor's. Make this right before the QApplication.
class CompositorConnection {
public:
    CompositorConnection();

    // Call it once there is the QApplication. `gone` runs on the main thread, and may take its time: the windows are
    // still there, but nobody sees them or answers for them.
    void watch(std::function<void()> gone);

private:
    struct Link;
    std::shared_ptr<Link> m_link; // none without Wayland
};

} // namespace Platform
