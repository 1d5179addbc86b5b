/*
 * Opens sheets through Published values and checks what they show, what closes them, which window
 * they stand over and where they are made. The tests change a value, let the screen settle, and
 * then ask front(), which gives the sheet while one is open and the view itself otherwise.
 */
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/TextField.h"
#include "Tests/Platform/UI/Screen.h"
#include <QWindow>

using namespace UI;

namespace {

TEST(Sheet, FollowsItsValueBothWays) {
    Published<std::optional<QString>> machine;
    Published<int> size{100};
    Screen screen([&] {
        return Text("Studio").sheet(machine, [&](const QString& name) {
            // Reads size inside the sheet's content, so a change must rebuild and resize a sheet
            // that is already open.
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
    // The press removes the sheet's owner while the sheet is still handling the click.
    screen.click("Delete");
    EXPECT_EQ(ended, 1);
    EXPECT_EQ(screen.text(), "");
    // Going with its owner does not write to the value, unlike Escape in the test above.
    EXPECT_TRUE(shown.get());
}

// Beside it, both would block each other's keys.
TEST(Sheet, StandsOverTheOneThatIsOpen) {
    Published<bool> palette{true}, wizard;
    Screen screen([&] {
        return Text("Studio").sheet(palette, [] { return Text("Palette"); }).sheet(wizard, [] {
            return Text("Wizard");
        });
    });
    const QWidget* below = &screen.front();
    const auto before = Root::all();
    wizard = true;
    screen.settle();
    for (Root* root : Root::all())
        if (!before.contains(root)) EXPECT_EQ(root->windowHandle()->transientParent(), below->windowHandle());
    // Without a new root the loop would have checked nothing.
    EXPECT_GT(Root::all().size(), before.size());
}

TEST(Sheet, TakesWhatIsTypedAtOnce) {
    Published<bool> shown;
    Published<QString> typed;
    Screen screen([&] {
        return Text("Studio").sheet(shown, [&] {
            return Column(0, {Button(Text("Close"), [] {}), TextField("Find", typed)});
        });
    });
    shown = true;
    screen.settle();
    // Goes to the focus widget of the sheet, so the field must have the focus without a click,
    // though the button comes first.
    screen.key(Qt::Key_7, {}, "7");
    EXPECT_EQ(*typed, "7");
}

struct BirthPlaces : QObject {
    QHash<const QObject*, QPoint> of;
    bool eventFilter(QObject* object, QEvent* event) override {
        const auto* window = qobject_cast<QWindow*>(object);
        // Only a window's first surface event counts, as later ones may come after a move.
        if (window && event->type() == QEvent::PlatformSurface && !of.contains(window)) of[window] = window->position();
        return false;
    }
};

// One that moves between its making and its showing takes drops in the wrong place on X11.
TEST(Sheet, IsMadeWhereItStands) {
    BirthPlaces places;
    // Installed before the screen exists, to see the sheet's window being made.
    qApp->installEventFilter(&places);
    Published<bool> shown{true};
    Screen screen([&] { return Text("Studio").sheet(shown, [] { return Text("Wizard").size(100, 60); }); });
    const QWindow* sheet = screen.front().windowHandle();
    // A window that was never recorded yields QPoint() below, which a sheet at the origin would
    // match.
    EXPECT_NE(sheet->position(), QPoint());
    EXPECT_EQ(places.of.value(sheet), sheet->position());
}

} // namespace
