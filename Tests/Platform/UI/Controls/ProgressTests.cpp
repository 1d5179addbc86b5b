#include "Platform/UI/Controls/Progress.h"
#include "Tests/Platform/UI/Screen.h"

using namespace UI;

TEST(ProgressBar, NeverHasTheWindowPaintAHalfBuiltTree) {
    Platform::Published<double> fraction(0.1);
    bool isBuilding = false;
    int paintings = 0;
    // Its body runs right after the bar has got its value.
    const auto last = [&] { return Component([&] { return isBuilding = false, View(); }); };
    const View ground = Canvas([&](QPainter&, QSizeF) {
        ++paintings;
        EXPECT_FALSE(isBuilding);
    });
    Screen screen(Component([&] {
                      isBuilding = true;
                      return Column(0, {ProgressBar(*fraction), last()});
                  }).background(ground));
    ASSERT_TRUE(screen.waitFor([&] { return paintings > 0; }));
    paintings = 0;
    QThread::msleep(50); // Qt puts off a painting that follows another too closely
    fraction = 0.9;
    EXPECT_TRUE(screen.waitFor([&] { return paintings > 0; }));
}
