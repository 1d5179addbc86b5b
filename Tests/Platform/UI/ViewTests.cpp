#include "Platform/UI/Layout.h"
#include "Tests/Platform/UI/Screen.h"

using namespace UI;

namespace {

struct Machine {
    int id;
    QString name;
};

TEST(View, ComponentRebuildsAloneAndKeepsItsState) {
    Published<int> count{0}, unread{0};
    const auto view = Column(6, {
                                    Component([&] { return Text(QString("%1 ON").arg(count.get())); }),
                                    Component([](Published<bool>& open) {
                                        return Column(2, {Text("Details").onPress([&open] { open = !open.get(); }),
                                                          when(open.get(), [] { return Text("More"); })});
                                    }),
                                });
    Screen screen(view);
    EXPECT_FALSE(screen.shows("More"));
    screen.click("Details");
    EXPECT_TRUE(screen.shows("More"));
    const auto builds = ComponentElement::builds;
    for (int i = 1; i <= 1000; ++i) unread = i;
    screen.settle();
    EXPECT_EQ(ComponentElement::builds, builds);
    count = 3;
    screen.settle();
    EXPECT_EQ(ComponentElement::builds, builds + 1);
    EXPECT_TRUE(screen.shows("3 ON"));
    EXPECT_TRUE(screen.shows("More"));
}

} // namespace
