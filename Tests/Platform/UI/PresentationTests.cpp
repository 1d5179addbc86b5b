#include "Tests/Platform/UI/Screen.h"

using namespace UI;

namespace {

TEST(Sheet, FollowsItsValueBothWays) {
    Published<std::optional<QString>> machine;
    Published<int> size{100};
    Screen screen([&] {
        return Text("Studio").sheet(machine, [&](const QString& name) {
            return Text("Delete " + name).frame({.width = double(size.get()), .height = 60});
        });
    });
    EXPECT_EQ(screen.text(), "Studio");
    machine = "Debian";
    screen.settle();
    EXPECT_EQ(screen.text(), "Delete Debian");
    EXPECT_EQ(screen.front().size(), QSize(100, 60));
    size = 180;
    screen.settle();
    EXPECT_EQ(screen.front().size(), QSize(180, 60));
    screen.key(Qt::Key_Escape);
    EXPECT_FALSE(machine.get());
    EXPECT_EQ(screen.text(), "Studio");
}

TEST(Sheet, EndsWithTheViewItBelongsTo) {
    Published<bool> there{true}, shown{true};
    int ended = 0;
    Screen screen([&] {
        return when(there.get(), [&] {
            return Text("Machine").sheet(
                shown, [&] { return Text("Delete").onPress([&] { there = false; }).onDisappear([&] { ++ended; }); });
        });
    });
    screen.click("Delete");
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(screen.text(), "");
    EXPECT_TRUE(shown.get());
}

} // namespace
