#pragma once
#include <functional>
#include <memory>

namespace Platform {

// Qt ends a program on the spot when its Wayland compositor goes, as at the end of a session. So does GTK, which Qt
// asks for the look of many desktops. Both are given a compositor of ours, which passes everything on and outlives the
// real one. Make this right before the QApplication.
class CompositorConnection {
public:
    static bool isPossible();
    CompositorConnection();
    ~CompositorConnection();

    // Call it once there is the QApplication, which has connected to it by then. `gone` runs on the main thread, and
    // may take its time: the windows are still there, but nobody sees them or answers for them.
    void watch(std::function<void()> gone);

private:
    struct Link;
    std::shared_ptr<Link> m_link; // none without Wayland
};

} // namespace Platform
