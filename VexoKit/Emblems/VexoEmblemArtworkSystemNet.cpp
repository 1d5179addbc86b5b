/*
 * Paints the emblems of a third group of products, one function for each, chosen by the switch in
 * draw(). Most work only through the VexoFlatDraw made for that call; vexoFirewall also changes
 * the painter's own clip and so has to put it back. sparkle is a shared helper that takes its
 * centre, size and paint from the caller. Paired arrows and tiles are tied by symmetry or by equal
 * gaps, so their numbers should be edited as a set.
 */
#include "VexoKit/Emblems/VexoEmblemArtwork.h"
#include "VexoKit/Emblems/VexoFlatDraw.h"

namespace {

using Draw = VexoFlatDraw;
using Tone = const VexoEmblemTone;

void vexoTerminal(Draw& d, Tone& t) {
    d.box({20, 23, 60, 54}, 13, t.primary());
    d.line({{32, 39}, {43, 50}, {32, 61}}, 5.8, t.cutout(1));
    d.line({{51, 61}, {66, 61}}, 5.8, t.cutout(1));
}

void vexoContainers(Draw& d, Tone& t) {
    d.box({36, 21, 28, 27}, 7, t.accent());
    d.box({20, 51, 28.5, 27}, 7, t.primary());
    d.box({51.5, 51, 28.5, 27}, 7, t.primary());
}

void vexoDownloads(Draw& d, Tone& t) {
    d.line({{50, 24}, {50, 56}}, 8, t.primary());
    d.line({{36, 43}, {50, 57}, {64, 43}}, 8, t.primary());
    d.line({{24, 65}, {24, 76}, {76, 76}, {76, 65}}, 7, t.accent());
}

void vexoTransfer(Draw& d, Tone& t) {
    d.line({{35, 76}, {35, 27}}, 7.4, t.primary());
    d.line({{23.5, 38}, {35, 26}, {46.5, 38}}, 7.4, t.primary());
    // This arrow is the first one turned by 180 degrees about (50, 50): each point is 100 minus
    // its partner, as (35, 76) becomes (65, 24). Shaft and head go over in one call.
    d.lines({{{65, 24}, {65, 73}}, {{53.5, 62}, {65, 74}, {76.5, 62}}}, 7.4, t.accent());
}

void vexoFiles(Draw& d, Tone& t) {
    QPainterPath back({28, 25});
    back.lineTo(43, 25);
    back.lineTo(50, 32);
    back.lineTo(72, 32);
    back.cubicTo({77, 32}, {80, 35}, {80, 40});
    // The back stops at y 60, behind the front panel that spans 42 to 76, so its square lower
    // corners end up underneath.
    back.lineTo(80, 60);
    back.lineTo(20, 60);
    back.lineTo(20, 33);
    back.cubicTo({20, 28}, {23, 25}, {28, 25});
    d.fill(back, t.mid());
    d.gapAround(QRectF(20, 42, 60, 34), 9);
    d.box({20, 42, 60, 34}, 9, t.primary());
}

void vexoArchive(Draw& d, Tone& t) {
    d.box({20, 23, 60, 17}, 6, t.accent());
    d.box({24, 43, 52, 35}, 9, t.primary());
    d.line({{43, 54}, {57, 54}}, 5.6, t.cutout(1));
}

void vexoBackup(Draw& d, Tone& t) {
    // The arc runs clockwise for 300 degrees and leaves 60 open at the left. It starts at about
    // (33.3, 30.1), next to the corner of the arrowhead drawn below.
    d.arc({50, 50}, 26, -130, 170, 6, t.primary());
    d.line({{36, 32}, {32, 30}, {32, 19}}, 5.6, t.primary());
    d.line({{50, 36}, {50, 51}, {60, 57}}, 5.6, t.accent());
}

// Fills a four-pointed star whose tips lie reach away from centre. Each side is a quadratic curve
// with its control point only 0.16 of reach from the centre on both axes, which pulls the side
// inwards; a larger factor makes a fatter star. With centre (43, 55) and reach 25 the tips are
// (43, 30), (68, 55), (43, 80) and (18, 55), and the control points are 4 off the centre each way.
void sparkle(Draw& d, QPointF centre, double reach, const VexoFlatPaint& paint) {
    const double waist = reach * 0.16;
    const auto at = [&](double x, double y) { return centre + QPointF(x, y); };
    QPainterPath star(at(0, -reach));
    star.quadTo(at(waist, -waist), at(reach, 0));
    star.quadTo(at(waist, waist), at(0, reach));
    star.quadTo(at(-waist, waist), at(-reach, 0));
    star.quadTo(at(-waist, -waist), at(0, -reach));
    d.fill(star, paint);
}

void vexoCleaner(Draw& d, Tone& t) {
    sparkle(d, {43, 55}, 25, t.primary());
    sparkle(d, {69, 31}, 12, t.accent());
}

void vexoDisks(Draw& d, Tone& t) {
    d.shape({{30, 27}, {70, 27}, {79, 50}, {21, 50}}, t.mid());
    d.gapAround(QRectF(20, 48, 60, 27), 9);
    d.box({20, 48, 60, 27}, 9, t.primary());
    d.line({{31, 61.5}, {50, 61.5}}, 4.8, t.cutout(1));
    d.disc({68, 61.5}, 4, t.onPrimaryAccent());
}

void vexoDuplicates(Draw& d, Tone& t) {
    d.box({35, 20, 45, 45}, 11, t.mid());
    d.gapAround(QRectF(20, 35, 45, 45), 11);
    d.box({20, 35, 45, 45}, 11, t.primary());
    d.line({{33, 52}, {52, 52}}, 5, t.cutout(1));
    d.line({{33, 63}, {52, 63}}, 5, t.cutout(1));
}

void vexoRenamer(Draw& d, Tone& t) {
    d.line({{46, 77}, {77, 77}}, 5.6, t.accent());
    const QPointF corners[] = {{60, 23}, {74, 37}, {39, 72}, {22, 75}, {25, 58}};
    d.shape({std::begin(corners), std::end(corners)}, t.primary());
    // The cut crosses the pencil from one long edge to the other, parallel to its end and 8 units
    // down from it on both axes: (60, 23) gives (52, 31) and (74, 37) gives (66, 45).
    d.line({{52, 31}, {66, 45}}, 3.4, t.cutout(1));
}

void vexoSync(Draw& d, Tone& t) {
    // At 325 degrees the arc ends near (69.7, 36.2), beside the head's corner at (71, 37). The
    // second arrow is the same figure turned by half a circle, with both angles 180 lower.
    d.arrow({{72, 22}, {71, 37}, {56, 37}}, {50, 50}, 24, 190, 325, 6.4, t.primary());
    d.arrow({{28, 78}, {29, 63}, {44, 63}}, {50, 50}, 24, 10, 145, 6.4, t.accent());
}

void vexoEditor(Draw& d, Tone& t) {
    d.line({{37, 33}, {22, 50}, {37, 67}}, 7.4, t.primary());
    d.line({{63, 33}, {78, 50}, {63, 67}}, 7.4, t.primary());
    d.line({{55, 26}, {45, 74}}, 6, t.accent());
}

void vexoCompare(Draw& d, Tone& t) {
    d.box({20, 23, 28.5, 54}, 8, t.primary());
    d.box({51.5, 23, 28.5, 54}, 8, t.mid());
    for (const double y : {37.0, 50.0, 63.0}) {
        d.line({{28, y}, {40.5, y}}, 4.4, t.cutout(1));
        // The right pane leaves out the middle line, which is what makes the two sides differ.
        if (y != 50) d.line({{59.5, y}, {72, y}}, 4.4, t.cutout(1));
    }
}

void vexoRepository(Draw& d, Tone& t) {
    d.line({{33, 30}, {33, 70}}, 5.6, t.mid());
    // The branch starts at (33, 62) and ends at (68, 38), both just inside the discs drawn later,
    // so the lines have to come before the gaps and nodes.
    QPainterPath branch({33, 62});
    branch.cubicTo({33, 48}, {68, 56}, {68, 38});
    d.stroke(branch, 5.6, t.mid());
    for (const auto& node : {QPointF(33, 29), QPointF(33, 71)}) {
        d.gapAround(node, 9.5);
        d.disc(node, 9.5, t.primary());
    }
    d.gapAround({68, 33}, 9.5);
    d.disc({68, 33}, 9.5, t.accent());
}

void vexoDatabase(Draw& d, Tone& t) {
    QPainterPath body({24, 30});
    body.lineTo(24, 70);
    // With both controls at y 82 the curve reaches only (70 + 246 + 246 + 70) / 8 = 79. The top
    // curve likewise peaks at 21, not at 18.
    body.cubicTo({24, 82}, {76, 82}, {76, 70});
    body.lineTo(76, 30);
    body.cubicTo({76, 18}, {24, 18}, {24, 30});
    d.fill(body, t.primary());
    for (const double y : {31.0, 45.0, 59.0}) {
        QPainterPath rim({24, y});
        rim.cubicTo({24, y + 11}, {76, y + 11}, {76, y});
        d.stroke(rim, 3.4, t.cutout(1));
    }
}

void vexoRequests(Draw& d, Tone& t) {
    d.shape({{79, 21}, {20, 43}, {43, 55}}, t.primary());
    d.shape({{79, 21}, {45, 57}, {57, 80}}, t.accent());
}

void vexoLogs(Draw& d, Tone& t) {
    d.foldedSheet();
    for (const double y : {48.0, 58.0, 68.0}) {
        d.disc({37, y}, 2.4, t.onPrimaryAccent());
        d.line({{45, y}, {63, y}}, 4, t.cutout(1));
    }
}

void vexoPackages(Draw& d, Tone& t) {
    d.shape({{50, 20}, {77, 34}, {50, 48}, {23, 34}}, t.primary());
    d.shape({{22, 38}, {48.2, 51.6}, {48.2, 80}, {22, 66.5}}, t.accent());
    d.shape({{78, 38}, {51.8, 51.6}, {51.8, 80}, {78, 66.5}}, t.mid());
}

void vexoFirewall(Draw& d, Tone& t) {
    d.shield();
    // The joints run from x 24 to 76 without regard to the outline, and the clip trims them to the
    // shield. The clip stays on the painter until restore(), so without the save and restore pair
    // it would also cut whatever is painted next.
    d.painter.save();
    d.painter.setClipPath(Draw::shieldOutline());
    for (const double y : {38.0, 51.0, 64.0}) d.line({{24, y}, {76, y}}, 3.2, t.cutout(1));
    d.line({{50, 20}, {50, 38}}, 3.2, t.cutout(1));
    for (const double x : {40.0, 60.0}) d.line({{x, 38}, {x, 51}}, 3.2, t.cutout(1));
    d.line({{50, 51}, {50, 64}}, 3.2, t.cutout(1));
    d.painter.restore();
}

void vexoPasswords(Draw& d, Tone& t) {
    // The arc is the upper half circle from (36, 37) to (64, 37). Only its right end is carried
    // down, to y 48 and into the body that starts at 45; the left end stops above the body. The
    // points go down and back to finish at the arc's end.
    d.arrow({{64, 37}, {64, 48}, {64, 37}}, {50, 37}, 14, 180, 360, 6.6, t.accent());
    d.gapAround(QRectF(25, 45, 50, 34), 10, 1.6);
    d.box({25, 45, 50, 34}, 10, t.primary());
    d.disc({50, 59}, 4.6, t.cutout(1));
    d.line({{50, 60}, {50, 68}}, 4.4, t.cutout(1));
}

void vexoKeys(Draw& d, Tone& t) {
    d.lines({{{50, 50}, {76.7, 50}, {76.7, 60}}, {{65, 50}, {65, 62}}}, 6.6, t.accent());
    d.gapAround({36, 50}, 16, 1.4);
    d.ring({36, 50}, 12.5, 7.4, t.primary());
}

void vexoRemote(Draw& d, Tone& t) {
    d.displayFrame();
    d.shape({{43, 32}, {43, 56}, {49.5, 50.5}, {60, 49.5}}, t.accent());
}

void vexoSensors(Draw& d, Tone& t) {
    d.box({38.5, 20, 19, 46}, 9.5, t.primary());
    d.disc({48, 65}, 15, t.primary());
    d.line({{48, 37}, {48, 62}}, 5.4, t.cutout(1));
    d.disc({48, 65}, 7.4, t.cutout(1));
    for (const double y : {27.0, 38.0, 49.0}) d.line({{66, y}, {74, y}}, 4.4, t.accent());
}

void vexoScheduler(Draw& d, Tone& t) {
    d.box({20, 24, 50, 46}, 10, t.primary());
    d.line({{29, 38}, {61, 38}}, 4, t.cutout(1));
    for (const double x : {33.0, 45.0}) d.disc({x, 51}, 3.6, t.cutout(1));
    // The clock hangs over the page's lower right corner, so the page and its marks must all be
    // down before this gap.
    d.gapAround({64, 62}, 16);
    d.disc({64, 62}, 16, t.accent());
    d.line({{64, 53}, {64, 63}, {70, 66}}, 4, t.cutout(1));
}

void vexoArranger(Draw& d, Tone& t) {
    d.box({20, 22, 27, 56}, 8, t.primary());
    // Gaps are 3 throughout: 20 + 27 + 3 = 50 across, and 26.5 + 3 + 26.5 = 56 makes the right
    // column as tall as the left tile.
    d.box({50, 22, 30, 26.5}, 8, t.accent());
    d.box({50, 51.5, 30, 26.5}, 8, t.mid());
}

// A machine standing on its host: a core in a hole in a body, and the plate beneath.
void vexoVM(Draw& d, Tone& t) {
    d.box({27, 55, 46, 20}, 6.5, t.mid());
    // With white glass an extra box, 2 units larger than the body on every side, goes between the
    // plate and the body. It overlaps both, so its place in the order matters.
    if (t.isWhiteGlass) d.box({20, 23, 60, 40}, 9, {{}, 1.0});
    d.box({22, 25, 56, 36}, 8, t.primary());
    d.box({41, 34, 18, 18}, 4.5, t.cutout(1));
    d.box({45.5, 38.5, 9, 9}, 2.2, t.accent());
}

void vexoMemory(Draw& d, Tone& t) {
    // The pins are drawn as full lines across the emblem and cross in the middle. The chip from 30
    // to 70 then goes over them, leaving 7.5 units showing on each side.
    for (const double at : {39.0, 50.0, 61.0})
        d.lines({{{at, 22.5}, {at, 77.5}}, {{22.5, at}, {77.5, at}}}, 4.6, t.accent());
    d.gapAround(QRectF(30, 30, 40, 40), 9);
    d.box({30, 30, 40, 40}, 9, t.primary());
    d.box({42, 42, 16, 16}, 4, t.cutout(1));
}

void vexoMonitor(Draw& d, Tone& t) {
    d.box({20, 23, 60, 54}, 13, t.primary());
    d.line({{29, 52}, {38, 52}, {45, 37}, {54, 64}, {60, 52}, {71, 52}}, 5, t.cutout(1));
}

void vexoProcesses(Draw& d, Tone& t) {
    const VexoFlatPaint rows[] = {t.primary(), t.accent(), t.mid()};
    for (int row = 0; row < 3; ++row) {
        const double y = 22.0 + row * 20;
        d.box({20, y, 60, 16}, 6, rows[row]);
        // Each line ends 8 sooner than the one above, at x 54, 46 and 38, centred in its 16 tall
        // row.
        d.line({{30, y + 8}, {54.0 - row * 8, y + 8}}, 4.6, t.cutout(1));
    }
}

void vexoNetwork(Draw& d, Tone& t) {
    d.line({{50, 50}, {50, 28}}, 5, t.mid());
    d.line({{50, 50}, {29, 69}}, 5, t.mid());
    d.line({{50, 50}, {71, 69}}, 5, t.mid());
    for (const auto& node : {QPointF(50, 28), QPointF(29, 69), QPointF(71, 69)}) {
        d.gapAround(node, 8.5);
        d.disc(node, 8.5, t.accent());
    }
    // The hub comes last because all three spokes meet beneath it.
    d.gapAround({50, 51}, 11);
    d.disc({50, 51}, 11, t.primary());
}

void vexoDisplays(Draw& d, Tone& t) {
    d.line({{33, 69}, {45, 69}}, 5, t.primary());
    d.box({20, 25, 48, 36}, 9, t.primary());
    d.gapAround(QRectF(50, 44, 30, 26), 7);
    d.box({50, 44, 30, 26}, 7, t.accent());
    d.line({{60, 77}, {70, 77}}, 4.6, t.accent());
}

void vexoPower(Draw& d, Tone& t) {
    QPainterPath bolt({56, 23});
    for (const auto& corner : {QPointF(30, 54), QPointF(47, 54), QPointF(43, 77), QPointF(70, 45), QPointF(53, 45)})
        bolt.lineTo(corner);
    // Filling would close the bolt by itself, but the stroke would miss the edge from (53, 45)
    // back to (56, 23). The stroke of 5 adds 2.5 units around the filled shape, so the emblem is
    // larger than its corner points suggest.
    bolt.closeSubpath();
    d.stroke(bolt, 5, t.primary());
    d.fill(bolt, t.primary());
}

} // namespace

bool VexoEmblemArtworkSystemNet::draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone) {
    VexoFlatDraw draw(painter, tone);
    // Every case returns at once, so exactly one emblem is painted, and false tells the caller
    // that the product belongs to another group.
    switch (app) {
    case VexoAppIdentity::vexoTerminal: vexoTerminal(draw, tone); return true;
    case VexoAppIdentity::vexoContainers: vexoContainers(draw, tone); return true;
    case VexoAppIdentity::vexoDownloads: vexoDownloads(draw, tone); return true;
    case VexoAppIdentity::vexoTransfer: vexoTransfer(draw, tone); return true;
    case VexoAppIdentity::vexoFiles: vexoFiles(draw, tone); return true;
    case VexoAppIdentity::vexoArchive: vexoArchive(draw, tone); return true;
    case VexoAppIdentity::vexoBackup: vexoBackup(draw, tone); return true;
    case VexoAppIdentity::vexoCleaner: vexoCleaner(draw, tone); return true;
    case VexoAppIdentity::vexoDisks: vexoDisks(draw, tone); return true;
    case VexoAppIdentity::vexoDuplicates: vexoDuplicates(draw, tone); return true;
    case VexoAppIdentity::vexoRenamer: vexoRenamer(draw, tone); return true;
    case VexoAppIdentity::vexoSync: vexoSync(draw, tone); return true;
    case VexoAppIdentity::vexoEditor: vexoEditor(draw, tone); return true;
    case VexoAppIdentity::vexoCompare: vexoCompare(draw, tone); return true;
    case VexoAppIdentity::vexoRepository: vexoRepository(draw, tone); return true;
    case VexoAppIdentity::vexoDatabase: vexoDatabase(draw, tone); return true;
    case VexoAppIdentity::vexoRequests: vexoRequests(draw, tone); return true;
    case VexoAppIdentity::vexoLogs: vexoLogs(draw, tone); return true;
    case VexoAppIdentity::vexoPackages: vexoPackages(draw, tone); return true;
    case VexoAppIdentity::vexoFirewall: vexoFirewall(draw, tone); return true;
    case VexoAppIdentity::vexoPasswords: vexoPasswords(draw, tone); return true;
    case VexoAppIdentity::vexoKeys: vexoKeys(draw, tone); return true;
    case VexoAppIdentity::vexoRemote: vexoRemote(draw, tone); return true;
    case VexoAppIdentity::vexoSensors: vexoSensors(draw, tone); return true;
    case VexoAppIdentity::vexoScheduler: vexoScheduler(draw, tone); return true;
    case VexoAppIdentity::vexoArranger: vexoArranger(draw, tone); return true;
    case VexoAppIdentity::vexoVM: vexoVM(draw, tone); return true;
    case VexoAppIdentity::vexoMemory: vexoMemory(draw, tone); return true;
    case VexoAppIdentity::vexoMonitor: vexoMonitor(draw, tone); return true;
    case VexoAppIdentity::vexoProcesses: vexoProcesses(draw, tone); return true;
    case VexoAppIdentity::vexoNetwork: vexoNetwork(draw, tone); return true;
    case VexoAppIdentity::vexoDisplays: vexoDisplays(draw, tone); return true;
    case VexoAppIdentity::vexoPower: vexoPower(draw, tone); return true;
    default: return false;
    }
}
