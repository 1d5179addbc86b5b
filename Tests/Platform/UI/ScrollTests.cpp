/*
 * Drives scrolling views with clicks, the wheel, Tab and jumps through a Scroller, and checks
 * where their rows end up in the window. Each test opens a Screen on a view of its own, acts on it
 * and compares what is in sight, often by frames taken before and after. Long lists are also
 * checked for how few widgets they build. A Scroller or a Published value is declared ahead of the
 * Screen that uses it, so it outlives the view that refers to it.
 */
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Scroll.h"
#include "Tests/Platform/UI/Screen.h"
#include <QScrollBar>

using namespace UI;

namespace {

QList<int> numbers(int count) {
    QList<int> numbers;
    for (int i = 0; i < count; ++i) numbers << i;
    return numbers;
}
const auto itself = [](int number) { return number; };

TEST(Scroll, WhatIsClickedStaysUnderTheMouseUntilItLeaves) {
    Published<bool> isAdvised{true};
    int added = 0;
    const auto page = Component([&] {
        const View add = Text("Add").onPress([&] {
            ++added;
            isAdvised = false;
        });
        // A row that scrolls sideways leaves it to the page to follow.
        return Column(0, {when(isAdvised.get(), [] { return Text("Advice").height(30); }),
                          Scroll({.axes = Qt::Horizontal}, add).fixedSize(false, true), Text("More").height(900)});
    });
    Screen screen(Scroll(page), {300, 400});
    const auto place = [&] { return screen.find("Add")->frameInWindow(); };
    // Advice is 30 high, so without the hold Add would jump up by 30 once it goes. Both clicks use
    // this first place, and the second counts only if Add has stayed there.
    const QRectF before = place(), below = screen.find("More")->frameInWindow();
    screen.click(before.center());
    EXPECT_EQ(place(), before);
    EXPECT_EQ(screen.find("More")->frameInWindow(), below);
    screen.click(before.center());
    EXPECT_EQ(added, 2);
    QEvent leave(QEvent::Leave);
    QCoreApplication::sendEvent(screen.widget("Add"), &leave);
    EXPECT_TRUE(screen.waitFor([&] { return place().top() == 0; }));
}

TEST(Scroll, BuildsOnlyRowsInSightAndFindsTheOthers) {
    Scroller scroller;
    Published<QList<int>> items{numbers(5000)};
    const auto list = Component([&] {
        return LazyColumn(4, items.get(), itself, [](int i) {
            // Every third row is taller, so a row's place can't be had by multiplying one height.
            // Three rows take 35 + 20 + 20 = 75, and row 4000 begins at least 1333 * 75 + 35 =
            // 100010 down.
            return Text(QString("Row %1").arg(i)).frame({.height = i % 3 ? 20.0 : 35.0}).onPress([] {});
        });
    });
    Screen screen(Scroll({.scroller = &scroller}, list), {300, 400});
    EXPECT_TRUE(screen.shows("Row 0"));
    EXPECT_LT(screen.root.findChildren<QWidget*>().size(), 60);

    scroller.toRow("4000");
    screen.settle();
    ASSERT_TRUE(screen.shows("Row 4000"));
    EXPECT_NEAR(screen.find("Row 4000")->frameInWindow().center().y(), 200, 20);
    EXPECT_LT(screen.root.findChildren<QWidget*>().size(), 60);

    // Whatever is built anew, one goes on reading where one was.
    const auto place = screen.find("Row 4000")->frameInWindow();
    auto fewer = numbers(5000);
    fewer.removeLast();
    items = fewer;
    screen.settle();
    EXPECT_EQ(screen.find("Row 4000")->frameInWindow(), place);

    scroller.toRow("4998");
    screen.settle();
    ASSERT_TRUE(screen.shows("Row 4998"));
    // Ten rows take 4 * 35 + 6 * 20 = 260 and some gaps, less than the window, so the far offset
    // left from row 4998 has to fall back to 0.
    items = numbers(10);
    screen.settle();
    EXPECT_TRUE(screen.shows("Row 0"));
    EXPECT_GE(screen.find("Row 0")->frameInWindow().top(), 0);

    // A window that grows shows more.
    items = numbers(5000);
    screen.settle();
    EXPECT_FALSE(screen.shows("Row 60"));
    screen.root.resize(screen.root.width(), 2000);
    screen.settle();
    EXPECT_TRUE(screen.shows("Row 60"));
}

TEST(Scroll, TabLeavesOutNoRowOfALongList) {
    const auto row = [](int i) { return Button(QString("Row %1").arg(i), [] {}); };
    Screen screen(Column(0, {Button("Before", [] {}), Scroll(LazyColumn(4, numbers(500), itself, row))}), {300, 400});
    const auto isAt = [&](const char* name) { return screen.shows(name) && screen.widget(name)->hasFocus(); };
    screen.widget("Before")->setFocus();
    // Going backwards from the first control wraps round to the last row, which is far out of
    // sight and has to be built for it.
    screen.key(Qt::Key_Backtab);
    EXPECT_TRUE(isAt("Row 499"));
    screen.key(Qt::Key_Backtab);
    EXPECT_TRUE(isAt("Row 498"));
    screen.scroll({100, 300}, -9000); // to look at others
    // The focused row 498 is out of sight now, and still the next step starts from it.
    screen.key(Qt::Key_Backtab);
    EXPECT_TRUE(isAt("Row 497"));
}

TEST(Scroll, ShowsRowsWithEqualKeysToo) {
    const Rows rows{2, [](qsizetype) { return QString("same"); },
                    [](qsizetype i) { return Text(QString("Row %1").arg(i)).height(20); }};
    Screen screen(Scroll(LazyColumn(4, Leading, rows)), {300, 400});
    EXPECT_TRUE(screen.shows("Row 0"));
    EXPECT_TRUE(screen.shows("Row 1"));
}

TEST(Scroll, FollowsListsInTheRowsOfAnother) {
    Scroller scroller;
    const auto row = [](int i) {
        return LazyColumn(4, QList{1, 2}, itself,
                          [i](int part) { return Text(QString("%1.%2").arg(i).arg(part)).height(40); });
    };
    Screen screen(Scroll({.scroller = &scroller}, LazyColumn(4, numbers(100), itself, row)), {300, 400});
    // To the end, back to the start and into the middle, so jumps go both ways over rows whose
    // heights come from lists of their own.
    for (const char* there : {"99", "0", "50"}) {
        scroller.toRow(there);
        screen.settle();
        EXPECT_TRUE(screen.shows(QString("%1.1").arg(there)));
    }
}

TEST(Scroll, StaysWhereItIsWhenItsWindowComesBackToTheFront) {
    Published<QString> name, notes;
    Screen screen(Scroll(Column(0, {TextField("Name", name), Text("Below").height(900), TextField("Notes", notes)})),
                  {300, 200});
    screen.widget("Name")->setFocus();
    screen.settle();
    const double top = screen.find("Below")->frameInWindow().top();
    screen.scroll({100, 100}, 400);
    const QRectF place = screen.find("Below")->frameInWindow();
    ASSERT_EQ(place.top(), top - 400);
    {
        // It lives in this block alone, so it has gone before the first window is made active
        // again. Name then gets the focus back while it is scrolled out of sight, and that must
        // not move the page.
        QWidget question;
        question.show();
        question.activateWindow();
        screen.settle();
        ASSERT_FALSE(screen.root.isActiveWindow());
    }
    screen.root.activateWindow();
    screen.settle();
    EXPECT_TRUE(screen.widget("Name")->hasFocus());
    EXPECT_EQ(screen.find("Below")->frameInWindow(), place);
    screen.key(Qt::Key_Tab);
    EXPECT_LT(screen.find("Below")->frameInWindow().top(), place.top()) << "what the keyboard reaches is shown";
}

TEST(Scroll, GivesTheWheelToTheOneAroundItAtItsEnd) {
    const auto tall = [](const QString& name, double height) { return Text(name).size(100, height, Top); };
    // The inner part shows 200 of 300, so it can move by 100. Two turns of 60 use that up, the 20
    // left over are dropped, and inner stands at 50 - 100 = -50. The third turn goes to the outer
    // one.
    Screen screen(Scroll(Column(0, {tall("outer", 50), Scroll(tall("inner", 300)).height(200), tall("below", 400)})),
                  {200, 300});
    screen.scroll({100, 100}, 60);
    screen.scroll({100, 100}, 60);
    EXPECT_EQ(screen.find("outer")->frameInWindow().top(), 0);
    EXPECT_EQ(screen.find("inner")->frameInWindow().top(), -50);
    screen.scroll({100, 100}, 60);
    EXPECT_EQ(screen.find("outer")->frameInWindow().top(), -60);
}

TEST(Scroll, SidewaysTheBarStartsWhereTheContentDoesAndTheContentFollowsTheFingers) {
    for (const bool mirrored : {false, true}) {
        SCOPED_TRACE(mirrored ? "mirrored" : "plain");
        Screen screen(Scroll({.axes = Qt::Horizontal}, Text("wide").size(900, 60, Top)).mirrored(mirrored), {300, 60});
        const QImage picture = screen.picture();
        // 300 of 900 are in sight, so the handle takes about a third of the bar: 20 lies on it,
        // while 150 and 280 lie beside it. Mirrored, the ends change places.
        EXPECT_NE(picture.pixel(mirrored ? 280 : 20, 56), picture.pixel(150, 56));
        EXPECT_EQ(picture.pixel(mirrored ? 20 : 280, 56), picture.pixel(150, 56));

        const double before = screen.find("wide")->frameInWindow().left();
        const QPoint swipe(mirrored ? 40 : -40, 0);
        // The content has to follow the pixel delta; the angle delta is twice as large and would
        // lead to another place.
        QWheelEvent event({}, {}, swipe, swipe * 2, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
        QCoreApplication::sendEvent(screen.root.findChild<QScrollBar*>()->parentWidget(), &event);
        screen.settle();
        EXPECT_EQ(screen.find("wide")->frameInWindow().left(), before + swipe.x());
    }
}

} // namespace
