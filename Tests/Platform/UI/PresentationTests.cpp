#include "Tests/Platform/UI/Screen.h"

using namespace UI;

namespace {

Root* presented(const Screen& screen) {
    for (auto* root : Root::all())
        if (root != &screen.root && root->isVisible()) return root;
    return nullptr;
}

TEST(Sheet, FollowsItsValueBothWays) {
    Published<std::optional<QString>> machine;
    Published<int> size{100};
    Screen screen(Component([&] {
        return Text("Studio").sheet(machine, [&](const QString& name) {
            return Text("Delete " + name).frame({.width = double(size.get()), .height = 60});
        });
    }));
    EXPECT_EQ(presented(screen), nullptr);
    machine = "Debian";
    screen.settle();
    auto* sheet = presented(screen);
    ASSERT_NE(sheet, nullptr);
    EXPECT_EQ(textWithin(sheet->element()), "Delete Debian");
    EXPECT_EQ(sheet->size(), QSize(100, 60));
    size = 180;
    screen.settle();
    EXPECT_EQ(sheet->size(), QSize(180, 60));
    sheet->close();
    screen.settle();
    EXPECT_FALSE(machine.get());
    EXPECT_EQ(presented(screen), nullptr);
}

} // namespace
