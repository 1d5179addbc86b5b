/*
 * Holds one drawing function per product of this group, with a switch in draw() as the only way
 * in. Nothing is kept between calls: the VexoFlatDraw lives for one emblem, and the tone supplies
 * the paints. Inside a function the order of calls is the stacking order, so connectors, back
 * cards and page bodies come before what covers them. Numbers often depend on each other, so
 * moving one shape usually means moving its gap and its neighbours too.
 */
#include "VexoKit/Emblems/VexoEmblemArtwork.h"
#include "VexoKit/Emblems/VexoFlatDraw.h"

namespace {

using Draw = VexoFlatDraw;
using Tone = const VexoEmblemTone;

void vexoNotes(Draw& d, Tone& t) {
    d.box({24, 22, 52, 56}, 11, t.primary());
    d.line({{35, 37}, {65, 37}}, 4.6, t.cutout(1));
    d.line({{35, 49}, {65, 49}}, 4.6, t.cutout(1));
    d.line({{35, 61}, {50, 61}}, 4.6, t.cutout(1));
    d.disc({64, 62}, 4.6, t.onPrimaryAccent());
}

void vexoPlanner(Draw& d, Tone& t) {
    d.box({21, 21, 58, 58}, 13, t.primary());
    for (const double y : {38.0, 60.0}) {
        // The tick is built around its row's y: for 38 it runs (31, 38), (35.5, 42.5), (43, 33).
        d.line({{31, y}, {35.5, y + 4.5}, {43, y - 5}}, 4.6, t.cutout(1));
        d.line({{52, y}, {68, y}}, 4.6, t.cutout(0.7));
    }
}

void vexoFocus(Draw& d, Tone& t) {
    d.box({43, 20, 14, 6.5}, 3, t.primary());
    d.ring({50, 54}, 22.5, 6.5, t.primary());
    d.line({{50, 54}, {59, 45}}, 6, t.accent());
}

void vexoCalendar(Draw& d, Tone& t) {
    d.box({22, 26, 56, 52}, 11, t.primary());
    for (const double x : {36.0, 64.0}) {
        d.gapAround(QRectF(x - 3, 20, 6, 13), 3);
        d.box({x - 3, 20, 6, 13}, 3, t.accent());
    }
    d.line({{30, 43}, {70, 43}}, 3.4, t.cutout(1));
    // Of the six dots only the one at (50, 54) gets 0.3. Comparing doubles with == works because
    // the loop values are the same exact literals.
    for (const double y : {54.0, 66.0})
        for (const double x : {36.0, 50.0, 64.0}) d.disc({x, y}, 3.6, t.cutout(x == 50 && y == 54 ? 0.3 : 1));
}

void vexoContacts(Draw& d, Tone& t) {
    d.box({21, 21, 51, 58}, 11, t.primary());
    d.disc({46.5, 42}, 8.6, t.cutout(1));
    QPainterPath shoulders({30.5, 66});
    // Both controls are at y 50, so the curve tops out at (66 + 150 + 150 + 66) / 8 = 54, clear of
    // the head, which ends at 50.6. Filling closes it along y 66.
    shoulders.cubicTo({30.5, 50}, {62.5, 50}, {62.5, 66});
    d.fill(shoulders, t.cutout(1));
    for (const double y : {27.0, 44.0, 61.0}) d.box({75, y, 5, 12}, 2.5, t.accent());
}

void vexoMail(Draw& d, Tone& t) {
    d.box({20, 27, 60, 46}, 10, t.primary());
    d.line({{27, 36}, {50, 54}, {73, 36}}, 5, t.cutout(1));
}

void vexoWriter(Draw& d, Tone& t) {
    d.foldedSheet();
    d.line({{36, 48}, {64, 48}}, 4, t.cutout(1));
    d.line({{36, 58}, {64, 58}}, 4, t.cutout(1));
    d.line({{36, 68}, {52, 68}}, 4, t.cutout(1));
}

void vexoTables(Draw& d, Tone& t) {
    // Cells of 18 by 16.5 step by 20.5 and 19, which leaves 2.5 between them both ways. The row is
    // tested first, so the corner cell is painted as part of the top row, not of the first column.
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            d.box({20.5 + column * 20.5, 22.5 + row * 19, 18, 16.5}, 4.5,
                  row == 0      ? t.primary()
                  : column == 0 ? t.accent()
                                : t.mid());
}

void vexoSlides(Draw& d, Tone& t) {
    d.displayFrame();
    d.shape({{44.5, 35}, {44.5, 54}, {60, 44.5}}, t.accent());
}

void vexoOutline(Draw& d, Tone& t) {
    d.disc({26, 28}, 5.5, t.primary());
    d.box({38, 24.5, 42, 7}, 3.5, t.primary());
    for (const double y : {50.0, 72.0}) {
        d.disc({40, y}, 5.5, t.accent());
        // The offset of 3.5 is half the bar's height and centres it on its disc. The bar at y 50
        // is 28 wide, the one at 72 is 20.
        d.box({52, y - 3.5, y > 60 ? 20.0 : 28.0, 7}, 3.5, t.accent());
    }
}

void vexoDiagrams(Draw& d, Tone& t) {
    // Connectors go first, since their ends lie inside the boxes: y 36 is within the top box (20
    // to 40) and y 64 within the lower ones (60 to 80), whose centres are at x 31 and 69.
    d.line({{50, 36}, {50, 51}}, 4.4, t.mid());
    d.line({{31, 64}, {31, 51}, {69, 51}, {69, 64}}, 4.4, t.mid());
    d.gapAround(QRectF(38, 20, 24, 20), 6);
    d.box({38, 20, 24, 20}, 6, t.primary());
    for (const double x : {20.0, 58.0}) {
        d.gapAround(QRectF(x, 60, 22, 20), 6);
        d.box({x, 60, 22, 20}, 6, t.accent());
    }
}

void vexoWhiteboard(Draw& d, Tone& t) {
    d.line({{37, 68}, {32, 78}}, 5, t.mid());
    d.line({{63, 68}, {68, 78}}, 5, t.mid());
    d.box({20, 22, 60, 46}, 9, t.primary());
    QPainterPath scribble({31, 52});
    scribble.cubicTo({36, 28}, {46, 34}, {46, 46});
    scribble.cubicTo({46, 60}, {60, 56}, {69, 37});
    d.stroke(scribble, 5, t.cutout(1));
}

void vexoReader(Draw& d, Tone& t) {
    // The pages mirror each other about x 50: every x on the right is 100 minus its partner on the
    // left. Starting at 48.4 and 51.6 keeps a spine of 3.2 open between them.
    QPainterPath left({48.4, 32}), right({51.6, 32});
    left.cubicTo({41, 25}, {29, 24}, {20, 26});
    left.lineTo(20, 69);
    left.cubicTo({30, 67}, {41, 69}, {48.4, 76});
    right.cubicTo({59, 25}, {71, 24}, {80, 26});
    right.lineTo(80, 69);
    right.cubicTo({70, 67}, {59, 69}, {51.6, 76});
    d.fill(left, t.primary());
    d.fill(right, t.mid());
}

void vexoScanner(Draw& d, Tone& t) {
    // The signs pick the corner. For (1, 1) the bracket runs (77, 64), (77, 77), (64, 77); the
    // other three are its reflections.
    for (const double x : {-1.0, 1.0})
        for (const double y : {-1.0, 1.0})
            d.line({{50 + x * 27, 50 + y * 14}, {50 + x * 27, 50 + y * 27}, {50 + x * 14, 50 + y * 27}}, 5.6,
                   t.primary());
    d.box({35, 33, 30, 34}, 5, t.mid());
    d.gapAround(QRectF(24, 47.5, 52, 5), 2.5);
    d.box({24, 47.5, 52, 5}, 2.5, t.accent());
}

void vexoForms(Draw& d, Tone& t) {
    d.box({24, 21, 52, 58}, 11, t.primary());
    d.box({33, 32, 34, 10}, 4, t.cutout(1));
    d.box({33, 47, 34, 10}, 4, t.cutout(1));
    d.box({33, 62, 16, 7}, 3.5, t.onPrimaryAccent());
}

void vexoInvoices(Draw& d, Tone& t) {
    QPainterPath slip({35, 21});
    slip.lineTo(65, 21);
    slip.cubicTo({70, 21}, {73, 24}, {73, 29});
    // The toothed edge runs from right to left, alternating between y 79 and 73. The first point
    // is spelled QPointF so that the list's element type can be deduced; bare braces alone could
    // not supply it.
    for (const auto& tooth : {QPointF(73, 79), {65.3, 73}, {57.7, 79}, {50, 73}, {42.3, 79}, {34.7, 73}, {27, 79}})
        slip.lineTo(tooth);
    slip.lineTo(27, 29);
    slip.cubicTo({27, 24}, {30, 21}, {35, 21});
    d.fill(slip, t.primary());
    d.line({{37, 35}, {63, 35}}, 4.2, t.cutout(1));
    d.line({{37, 46}, {63, 46}}, 4.2, t.cutout(1));
    d.line({{52, 58}, {63, 58}}, 5, t.onPrimaryAccent());
}

void vexoBudget(Draw& d, Tone& t) {
    QPainterPath most({47, 53}), rest({53, 47});
    // arcTo joins the current point to the arc with a line, so starting at the circle's centre
    // gives a pie slice. Qt counts angles counter-clockwise from three o'clock: 270 degrees from
    // the top leave out the upper right quarter, which rest supplies. The centres (47, 53) and
    // (53, 47) differ by 6 each way, and that parts the slices.
    most.arcTo(QRectF(20, 26, 54, 54), 90, 270);
    rest.arcTo(QRectF(28, 22, 50, 50), 0, 90);
    d.fill(most, t.primary());
    d.fill(rest, t.accent());
}

void vexoTimesheet(Draw& d, Tone& t) {
    // The radius 6.5 is half of the height 13, so the bars end in half circles. They step by 18.5
    // in y, leaving 5.5 between them.
    d.box({20, 25, 36, 13}, 6.5, t.primary());
    d.box({33, 43.5, 40, 13}, 6.5, t.accent());
    d.box({46, 62, 34, 13}, 6.5, t.primary());
}

void vexoHabits(Draw& d, Tone& t) {
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            d.disc({28.0 + column * 22, 28.0 + row * 22}, 8, column + row < 3 ? t.primary() : t.stroke());
}

void vexoDiary(Draw& d, Tone& t) {
    d.box({25, 20, 50, 60}, 9, t.primary());
    d.box({34, 20, 3.4, 60}, 0, t.cutout(1));
    d.shape({{52, 20}, {64, 20}, {64, 47}, {58, 41}, {52, 47}}, t.onPrimaryAccent());
}

void vexoDictionary(Draw& d, Tone& t) {
    d.box({24, 20, 52, 60}, 10, t.primary());
    d.line({{39, 58}, {50, 30}, {61, 58}}, 5, t.cutout(1));
    d.line({{43.5, 49}, {56.5, 49}}, 4.6, t.cutout(1));
    d.line({{34, 70}, {66, 70}}, 3.4, t.cutout(0.6));
}

void vexoTranslator(Draw& d, Tone& t) {
    // The tail reaches down to y 62 and the bubble drawn over it ends at 53, so only the lower 9
    // units stick out.
    d.shape({{28, 48}, {28, 62}, {41, 48}}, t.primary());
    d.box({20, 21, 42, 32}, 10, t.primary());
    d.line({{32, 33}, {50, 33}}, 4, t.cutout(1));
    d.line({{32, 42}, {44, 42}}, 4, t.cutout(1));
    d.gapAround(QRectF(44, 44, 36, 28), 9);
    QPainterPath tail;
    // addPolygon does not close the outline, so the first point is repeated. Tail and bubble
    // overlap from y 68 to 72; united turns them into one shape that is filled once, so a
    // translucent paint cannot show the overlap.
    tail.addPolygon(QPolygonF({{72, 68}, {72, 80}, {60, 68}, {72, 68}}));
    d.fill(Draw::rounded({44, 44, 36, 28}, 9).united(tail), t.accent());
}

void vexoCalculator(Draw& d, Tone& t) {
    d.box({25, 20, 50, 60}, 11, t.primary());
    d.box({33, 28, 34, 12}, 4, t.cutout(1));
    for (const double y : {50.0, 60.0, 70.0})
        for (const double x : {37.5, 50.0, 62.5}) d.disc({x, y}, 3.4, x > 60 ? t.onPrimaryAccent() : t.cutout(1));
}

void vexoClipboard(Draw& d, Tone& t) {
    d.box({24, 25, 52, 55}, 11, t.primary());
    // The clip, y 20 to 32, straddles the page's top edge at 25, so the page has to be drawn
    // before this gap.
    d.gapAround(QRectF(38, 20, 24, 12), 6);
    d.box({38, 20, 24, 12}, 6, t.accent());
    d.line({{36, 46}, {64, 46}}, 4.6, t.cutout(1));
    d.line({{36, 58}, {64, 58}}, 4.6, t.cutout(1));
    d.line({{36, 70}, {52, 70}}, 4.6, t.cutout(1));
}

void vexoSnippets(Draw& d, Tone& t) {
    for (const double side : {-1.0, 1.0}) {
        // side mirrors the brace about x 50. For 1 it starts at (64, 23), reaches its point at
        // (78, 50) and ends at (64, 77).
        QPainterPath brace({50 + side * 14, 23});
        brace.cubicTo({50 + side * 28, 23}, {50 + side * 14, 48}, {50 + side * 28, 50});
        brace.cubicTo({50 + side * 14, 52}, {50 + side * 28, 77}, {50 + side * 14, 77});
        d.stroke(brace, 6.4, t.primary());
    }
    for (const double y : {41.0, 59.0}) d.disc({50, y}, 4.6, t.accent());
}

void vexoLauncher(Draw& d, Tone& t) {
    d.box({20, 32, 60, 36}, 18, t.primary());
    d.line({{34, 42}, {42, 50}, {34, 58}}, 5.4, t.cutout(1));
    d.line({{51, 58}, {65, 58}}, 5.4, t.cutout(1));
}

void vexoBookmarks(Draw& d, Tone& t) {
    QPainterPath ribbon({37, 20});
    ribbon.lineTo(63, 20);
    ribbon.cubicTo({69, 20}, {72, 23}, {72, 29});
    ribbon.lineTo(72, 80);
    ribbon.lineTo(50, 65);
    ribbon.lineTo(28, 80);
    ribbon.lineTo(28, 29);
    ribbon.cubicTo({28, 23}, {31, 20}, {37, 20});
    d.fill(ribbon, t.primary());
    d.line({{50, 32}, {50, 50}}, 5, t.cutout(1));
    d.line({{41, 41}, {59, 41}}, 5, t.cutout(1));
}

void vexoSearch(Draw& d, Tone& t) {
    d.line({{62, 62}, {75, 75}}, 9, t.accent());
    // The radius 24 is the ring's 20.5 plus half of its width 7, so a change to the ring needs a
    // matching one here. The handle is already down, and the disc comes before the ring that runs
    // over its rim.
    d.gapAround({44, 44}, 24);
    d.disc({44, 44}, 20, t.soft());
    d.ring({44, 44}, 20.5, 7, t.primary());
}

void vexoRecipes(Draw& d, Tone& t) {
    d.box({43, 22, 14, 8}, 4, t.accent());
    d.box({20, 32, 60, 8}, 4, t.accent());
    QPainterPath pot({26, 43});
    pot.lineTo(74, 43);
    pot.lineTo(74, 62);
    pot.cubicTo({74, 72}, {68, 78}, {58, 78});
    pot.lineTo(42, 78);
    pot.cubicTo({32, 78}, {26, 72}, {26, 62});
    // Filling closes the pot along its top at y 43, 3 below the lid.
    d.fill(pot, t.primary());
}

void vexoFlashcards(Draw& d, Tone& t) {
    d.box({33, 21, 47, 38}, 9, t.mid());
    // The cards overlap from x 33 to 70 and y 36 to 59. Drawing the back card after this call
    // would cover the gap again.
    d.gapAround(QRectF(20, 36, 50, 43), 10);
    d.box({20, 36, 50, 43}, 10, t.primary());
    d.line({{34, 58}, {42, 66}, {56, 50}}, 5.4, t.cutout(1));
}

void vexoClock(Draw& d, Tone& t) {
    d.disc({50, 50}, 30, t.primary());
    d.line({{50, 33}, {50, 51}, {62, 58}}, 5.6, t.cutout(1));
}

} // namespace

bool VexoEmblemArtworkProductivity::draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone) {
    VexoFlatDraw draw(painter, tone);
    // A new product needs both a function above and a case here; without the case it falls to
    // default and the answer is false.
    switch (app) {
    case VexoAppIdentity::vexoNotes: vexoNotes(draw, tone); return true;
    case VexoAppIdentity::vexoPlanner: vexoPlanner(draw, tone); return true;
    case VexoAppIdentity::vexoFocus: vexoFocus(draw, tone); return true;
    case VexoAppIdentity::vexoCalendar: vexoCalendar(draw, tone); return true;
    case VexoAppIdentity::vexoContacts: vexoContacts(draw, tone); return true;
    case VexoAppIdentity::vexoMail: vexoMail(draw, tone); return true;
    case VexoAppIdentity::vexoWriter: vexoWriter(draw, tone); return true;
    case VexoAppIdentity::vexoTables: vexoTables(draw, tone); return true;
    case VexoAppIdentity::vexoSlides: vexoSlides(draw, tone); return true;
    case VexoAppIdentity::vexoOutline: vexoOutline(draw, tone); return true;
    case VexoAppIdentity::vexoDiagrams: vexoDiagrams(draw, tone); return true;
    case VexoAppIdentity::vexoWhiteboard: vexoWhiteboard(draw, tone); return true;
    case VexoAppIdentity::vexoReader: vexoReader(draw, tone); return true;
    case VexoAppIdentity::vexoScanner: vexoScanner(draw, tone); return true;
    case VexoAppIdentity::vexoForms: vexoForms(draw, tone); return true;
    case VexoAppIdentity::vexoInvoices: vexoInvoices(draw, tone); return true;
    case VexoAppIdentity::vexoBudget: vexoBudget(draw, tone); return true;
    case VexoAppIdentity::vexoTimesheet: vexoTimesheet(draw, tone); return true;
    case VexoAppIdentity::vexoHabits: vexoHabits(draw, tone); return true;
    case VexoAppIdentity::vexoDiary: vexoDiary(draw, tone); return true;
    case VexoAppIdentity::vexoDictionary: vexoDictionary(draw, tone); return true;
    case VexoAppIdentity::vexoTranslator: vexoTranslator(draw, tone); return true;
    case VexoAppIdentity::vexoCalculator: vexoCalculator(draw, tone); return true;
    case VexoAppIdentity::vexoClipboard: vexoClipboard(draw, tone); return true;
    case VexoAppIdentity::vexoSnippets: vexoSnippets(draw, tone); return true;
    case VexoAppIdentity::vexoLauncher: vexoLauncher(draw, tone); return true;
    case VexoAppIdentity::vexoBookmarks: vexoBookmarks(draw, tone); return true;
    case VexoAppIdentity::vexoSearch: vexoSearch(draw, tone); return true;
    case VexoAppIdentity::vexoRecipes: vexoRecipes(draw, tone); return true;
    case VexoAppIdentity::vexoFlashcards: vexoFlashcards(draw, tone); return true;
    case VexoAppIdentity::vexoClock: vexoClock(draw, tone); return true;
    default: return false;
    }
}
