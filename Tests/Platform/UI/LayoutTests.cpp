/*
 * Shows small view trees in windows of known size and compares where the keyed views end up with
 * numbers worked out beforehand. A Screen shows and settles the view, then withKey finds an
 * element again so that its frame in the window can be read. Where frames say too little, the
 * tests look at drawn pixels, measure text with the font's own metrics or count how often a leaf
 * is measured. language() outlives a Screen, so the tests that change it set it to English at
 * their end.
 */
#include "Platform/UI/Layout.h"
#include "Tests/Platform/UI/Screen.h"

using namespace UI;

namespace {

// A box that may shrink and grow between two widths.
View box(const QString& key, double least, double most, double height = 10) {
    return Rectangle().frame({.height = height, .minWidth = least, .maxWidth = most}).key(key);
}
View fixed(const QString& key, double width, double height = 10) { return Rectangle().size(width, height).key(key); }

// Searches depth first, a parent before its children, so of several elements with one key the
// first in tree order wins. The tree keeps ownership of the result, which is null when no element
// has the key.
Element* withKey(Element& element, const QString& key) {
    if (element.node().key == key) return &element;
    for (auto& child : element.children())
        if (auto* found = withKey(*child, key)) return found;
    return nullptr;
}

struct Case {
    const char* name;
    QSize window;
    View view;
    // Key and expected frame, as x, y, width and height in the window. Views whose keys are left
    // out go unchecked.
    std::vector<std::pair<const char*, QRectF>> frames;
};

TEST(Layout, StandsWhereTheNumbersSay) {
    const std::vector<Case> cases{
        {"a column stands in the middle and aligns its items",
         {100, 100},
         Column(10, Leading, {fixed("a", 40), fixed("b", 60.5, 20)}),
         {{"a", {19.75, 30, 40, 10}}, {"b", {19.75, 50, 60.5, 20}}}},
        {"a spacer takes what is left, an absent view neither room nor spacing",
         {200, 20},
         Row(10, {fixed("a", 30), View(), Spacer(), fixed("b", 20)}),
         {{"a", {0, 5, 30, 10}}, {"b", {180, 5, 20, 10}}}},
        {"a group's items stand in the column, whatever is handed down to them and however deep they lie",
         {10, 55},
         Column(5, {Group({fixed("a", 10), fixed("b", 10)}).disabled().font(11).onAppear([] {}),
                    each(QList{1}, std::identity(),
                         [](int) {
                             // This group lies inside what each() returns, yet its items get the
                             // column's own spacing: 4 * 10 + 3 * 5 = 55, the window's height.
                             return Group({fixed("c", 10), fixed("d", 10)});
                         })}),
         {{"a", {0, 0, 10, 10}}, {"b", {0, 15, 10, 10}}, {"c", {0, 30, 10, 10}}, {"d", {0, 45, 10, 10}}}},
        {"few items of a grid that spreads share its width",
         {310, 10},
         Grid({.minimum = 50, .spacing = 10, .spreads = true}, {box("a", 0, Infinity), box("b", 0, Infinity)}),
         {{"a", {0, 0, 150, 10}}, {"b", {160, 0, 150, 10}}}},
        {"flexible items share what the fixed one leaves",
         {200, 10},
         Row(10, {box("a", 0, Infinity), fixed("b", 40), box("c", 0, Infinity)}),
         {{"a", {0, 0, 70, 10}}, {"b", {80, 0, 40, 10}}, {"c", {130, 0, 70, 10}}}},
        {"the least flexible takes its room first",
         {200, 10},
         Row(0, {box("a", 0, Infinity), box("b", 0, 30)}),
         {{"a", {0, 0, 170, 10}}, {"b", {170, 0, 30, 10}}}},
        {"priority goes before flexibility, and leaves the others their least",
         {200, 10},
         Row(0, {box("a", 50, Infinity), box("b", 0, Infinity).priority(1)}),
         {{"a", {0, 0, 50, 10}}, {"b", {50, 0, 150, 10}}}},
        {"three that fill share a width in equal parts",
         {320, 10},
         Row(10, {fixed("a", 10).fillWidth().key("x"), fixed("b", 10).fillWidth(), fixed("c", 10).fillWidth(Trailing)}),
         {{"x", {0, 0, 100, 10}}, {"b", {155, 0, 10, 10}}, {"c", {310, 0, 10, 10}}}},
        {"a group's views stand in the row around it",
         {100, 10},
         Row(5, {fixed("a", 10), Group({fixed("b", 10), fixed("c", 10)}), Spacer()}),
         {{"b", {15, 0, 10, 10}}, {"c", {30, 0, 10, 10}}}},
        {"layers align, and a background has the size of what is in front",
         {100, 50},
         Layers(Bottom | Trailing,
                {Rectangle().key("back"), fixed("a", 10).padding(5, 2).background(Rectangle().key("b"))}),
         {{"back", {0, 0, 100, 50}}, {"a", {85, 38, 10, 10}}, {"b", {80, 36, 20, 14}}}},
        {"a grid of equal columns",
         {230, 100},
         Grid({.count = 3, .spacing = 10, .lineSpacing = 5},
              {fixed("a", 10), fixed("b", 10, 20), fixed("c", 10), fixed("d", 70)}),
         {{"a", {30, 37.5, 10, 10}}, {"d", {0, 57.5, 70, 10}}}},
        {"a grid takes as many columns as fit",
         {230, 10},
         Grid({.minimum = 100, .spacing = 10}, {box("a", 0, Infinity), box("b", 0, Infinity)}),
         {{"a", {0, 0, 110, 10}}, {"b", {120, 0, 110, 10}}}},
        {"a flow breaks lines",
         {100, 30},
         Flow(10, 10, {fixed("a", 50), fixed("b", 40), fixed("c", 30)}),
         {{"b", {60, 0, 40, 10}}, {"c", {0, 20, 30, 10}}}},
        {"the first that fits",
         {100, 10},
         FirstThatFits({fixed("a", 120), fixed("b", 90), fixed("c", 10)}),
         {{"b", {5, 0, 90, 10}}}},
        {"bars in proportion",
         {200, 10},
         Column(0, Leading, {Rectangle().height(4).widthShare(0.25).key("a"), Rectangle().height(4).key("b")}),
         {{"a", {0, 1, 50, 4}}, {"b", {0, 5, 200, 4}}}},
        {"limits of a frame",
         {300, 10},
         Row(0, {Rectangle().frame({.height = 10, .maxWidth = 80}).key("a"),
                 fixed("b", 10).frame({.minWidth = 50, .align = Leading}).key("c")}),
         {{"a", {85, 0, 80, 10}}, {"c", {165, 0, 50, 10}}}},
    };
    for (const auto& c : cases) {
        Screen screen(c.view, c.window);
        for (const auto& [key, expected] : c.frames) {
            auto* element = withKey(screen.root.element(), key);
            // Ends the whole test, because the next line follows the pointer; later cases then do
            // not run.
            ASSERT_NE(element, nullptr) << c.name << ": " << key;
            const QRectF f = element->frameInWindow();
            EXPECT_EQ(f, expected) << c.name << ": " << key << " stands at " << f.x() << " " << f.y() << " "
                                   << f.width() << " " << f.height();
        }
    }
}

TEST(Layout, MirrorsWherePeopleReadFromTheRight) {
    Screen screen(Row(10, {fixed("a", 30).padding({.leading = 5}), Spacer(),
                           Column(0, Leading, {fixed("b", 20), fixed("c", 10)})}),
                  {200, 20});
    // Changed while the view is already on show, so the standing layout has to turn round, not
    // just a new one.
    language() = QLocale(QLocale::Arabic);
    screen.settle();
    const auto left = [&](const char* key) { return withKey(screen.root.element(), key)->frameInWindow().left(); };
    // The leading padding is now on the right: 200 - 5 - 30 = 165.
    EXPECT_EQ(left("a"), 165);
    EXPECT_EQ(left("b"), 0);
    // The column is 20 wide at the left edge and its leading side is the right one, so "c" begins
    // at 20 - 10.
    EXPECT_EQ(left("c"), 10);
    language() = QLocale(QLocale::English);
}

// The right edge of what is drawn in these rows.
int rightEdge(const QImage& picture, int top, int bottom) {
    // The corner pixel serves as the background, so nothing may be drawn there. Column 0 is not
    // searched, which leaves 0 to mean empty rows.
    for (int x = picture.width() - 1; x > 0; --x)
        for (int y = top; y < bottom; ++y)
            if (picture.pixel(x, y) != picture.pixel(0, 0)) return x;
    return 0;
}

TEST(Layout, LinesReadFromTheRightBeginAtOneEdge) {
    const QString word(4, QChar(0x05dd)); // a square letter: its side is straight
    language() = QLocale(QLocale::Hebrew);
    // The second word has to wrap at 90, or the second band of rows would be empty. Trailing is
    // the left side in Hebrew.
    Screen screen(Text(word + ' ' + word).font(20).width(90).fillBoth(Top | Trailing), {200, 80});
    const QImage picture = screen.picture();
    const int line = int(std::ceil(QFontMetricsF(Font{.size = 20}.resolved()).height()));
    const int first = rightEdge(picture, 0, line);
    // Also rules out two empty bands, which would agree at 0.
    EXPECT_GT(first, 60);
    EXPECT_NEAR(first, rightEdge(picture, line, 2 * line), 1);
    language() = QLocale(QLocale::English);
}

TEST(Layout, NoLineEndsWithTheSlashThatBeginsAPath) {
    const double path = QFontMetricsF(Font{}.resolved()).horizontalAdvance("(/developers");
    // Room for the path with two to three pixels to spare, but not for the word before it as well.
    Screen screen(Text("allow (/developers").key("text").fillBoth(), {int(path) + 3, 100});
    // A break after the slash would part "(/" from "developers" and make the text narrower than
    // the path.
    EXPECT_NEAR(withKey(screen.root.element(), "text")->frameInWindow().width(), path, 1);
}

// Naming the element's class here also declares it, so node and element can refer to each other.
struct CountedNode : NodeOf<class CountedElement> {
    int* fits = nullptr;
};
class CountedElement : public ElementOf<CountedNode> {
    void update(const CountedNode*) override {}
    Size fit(Proposal offer) override {
        ++*node().fits;
        // The answer follows the offer: 2000 by 2000 gives 400 by 300, and no offer gives 50 by
        // 50.
        return {std::clamp(offer.width.value_or(50), 10.0, 400.0), std::clamp(offer.height.value_or(50), 10.0, 300.0)};
    }
};

TEST(Layout, DeepNestingStaysCheap) {
    // Stands before the screen so that it outlives the elements that count into it.
    int fits = 0;
    View view = make<CountedNode>([&](CountedNode& n) { n.fits = &fits; });
    for (int depth = 0; depth < 100; ++depth) {
        view = depth % 2 ? Row(1, {Text("a"), view.padding(1), Spacer()}) : Column(1, {Text("b"), view, Text("c")});
    }
    Screen screen(view, {2000, 2000});
    // If each of the 100 levels measured its child just twice and remembered nothing, the leaf
    // would be asked 2^100 times.
    EXPECT_LT(fits, 100);
}

} // namespace
