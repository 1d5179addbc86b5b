/*
 * Draws the emblems of one group of products from shapes at fixed coordinates. draw() wraps the
 * painter and the tone in one VexoFlatDraw and lets the identity choose a single function, which
 * paints in order, so later shapes land on top of earlier ones. Where gapAround is used, it comes
 * after what lies beneath and just before the shape whose outline it is given. An identity outside
 * the group gets false and no emblem.
 */
#include "VexoKit/Emblems/VexoEmblemArtwork.h"
#include "VexoKit/Emblems/VexoFlatDraw.h"

namespace {

using Draw = VexoFlatDraw;
using Tone = const VexoEmblemTone;

void vexoMixer(Draw& d, Tone& t) {
    // Each pair is the centre of a knob, and its x also places the track. The 16 by 12 box is
    // shifted by half its size, so {29, 58} gives a box from (21, 52) to (37, 64).
    const double knobs[][2] = {{29, 58}, {50, 36}, {71, 50}};
    for (const auto& [x, y] : knobs) {
        d.line({{x, 23}, {x, 77}}, 5, t.mid());
        d.gapAround(QRectF(x - 8, y - 6, 16, 12), 6);
        d.box({x - 8, y - 6, 16, 12}, 6, t.primary());
    }
}

void vexoMusic(Draw& d, Tone& t) {
    d.disc({33, 68}, 10, t.primary());
    d.disc({66, 62}, 10, t.primary());
    d.line({{40, 68}, {40, 32}}, 6, t.primary());
    d.line({{73, 62}, {73, 26}}, 6, t.primary());
    // The stems are 6 wide at x 40 and 73, so the beam runs from 37 to 76 to meet their outer
    // edges.
    d.shape({{37, 29}, {76, 21}, {76, 34}, {37, 42}}, t.primary());
}

void vexoVideo(Draw& d, Tone& t) {
    d.box({20, 29, 41, 42}, 11, t.primary());
    QPainterPath lens({65, 46});
    lens.lineTo(77, 36);
    lens.cubicTo({79, 34.5}, {80, 35}, {80, 38});
    lens.lineTo(80, 62);
    lens.cubicTo({80, 65}, {79, 65.5}, {77, 64});
    lens.lineTo(65, 54);
    d.fill(lens, t.accent());
}

void vexoPhotos(Draw& d, Tone& t) {
    d.box({20, 23, 60, 54}, 12, t.primary());
    d.disc({36, 39}, 6, t.onPrimaryAccent());
    d.shape({{28, 68}, {43, 50}, {51, 58}, {61, 44}, {73, 60}, {73, 68}}, t.cutout(1));
}

void vexoPaint(Draw& d, Tone& t) {
    d.disc({50, 50}, 30, t.primary());
    const double wells[][2] = {{36, 37}, {54, 32}, {69, 44}, {33, 55}};
    for (const auto& [x, y] : wells) d.disc({x, y}, 5.4, t.cutout(1));
    d.disc({60, 67}, 9, t.cutout(1));
}

void vexoVector(Draw& d, Tone& t) {
    d.line({{30, 26}, {70, 26}}, 3.6, t.mid());
    QPainterPath curve({27, 72});
    // Two mirrored halves meet at (50, 27), the centre of the box drawn last.
    curve.cubicTo({27, 44}, {34, 27}, {50, 27});
    curve.cubicTo({66, 27}, {73, 44}, {73, 72});
    d.stroke(curve, 6, t.primary());
    for (const double x : {27.0, 73.0}) {
        d.disc({x, 26}, 5, t.accent());
        d.gapAround(QRectF(x - 7, 64, 14, 14), 4);
        d.box({x - 7, 64, 14, 14}, 4, t.primary());
    }
    d.gapAround(QRectF(43, 20, 14, 14), 4);
    d.box({43, 20, 14, 14}, 4, t.primary());
}

void vexoRecorder(Draw& d, Tone& t) {
    d.box({38, 20, 24, 37}, 12, t.primary());
    // Angles grow clockwise from the right, so 0 to 180 is the lower half circle. Its lowest point
    // is 46 + 20 = 66, where the stem starts before it runs down to the foot at 77.2.
    d.arrow({{50, 66}, {50, 77.2}, {40, 77.2}, {60, 77.2}}, {50, 46}, 20, 0, 180, 5.4, t.accent());
}

void vexoScreencast(Draw& d, Tone& t) {
    d.displayFrame();
    d.disc({50, 44.5}, 9, t.accent());
}

void vexoCamera(Draw& d, Tone& t) {
    d.box({37, 23, 26, 18}, 7, t.primary());
    d.box({20, 31, 60, 45}, 12, t.primary());
    d.disc({50, 53}, 14.5, t.cutout(1));
    d.disc({50, 53}, 8, t.accent());
}

void vexoConverter(Draw& d, Tone& t) {
    d.box({20, 20, 27, 27}, 8, t.primary());
    d.disc({66.5, 66.5}, 13.5, t.accent());
    // The head's middle point sits at the arc's end: -18 degrees at radius 24 is about (72.8,
    // 42.6). The second arrow is this one turned by 180 degrees, so change both together.
    d.arrow({{65, 41}, {73, 43}, {77, 35}}, {50, 50}, 24, -78, -18, 5, t.mid());
    d.arrow({{35, 59}, {27, 57}, {23, 65}}, {50, 50}, 24, 102, 162, 5, t.mid());
}

void vexoSubtitles(Draw& d, Tone& t) {
    d.box({20, 24, 60, 52}, 12, t.primary());
    d.line({{31, 54}, {44, 54}}, 5, t.cutout(1));
    d.line({{54, 54}, {69, 54}}, 5, t.onPrimaryAccent());
    d.line({{31, 65}, {57, 65}}, 5, t.cutout(1));
}

void vexoPodcasts(Draw& d, Tone& t) {
    // Both arcs sweep 280 degrees and leave 80 open around straight down, where the stem stands.
    d.arc({50, 47}, 26.5, 130, 410, 5.4, t.mid());
    d.arc({50, 47}, 16, 130, 410, 5.4, t.accent());
    d.disc({50, 47}, 6.6, t.primary());
    d.box({44, 58, 12, 22}, 6, t.primary());
}

void vexoRadio(Draw& d, Tone& t) {
    // The aerial goes first because its lower end at y 40 lies inside the body, which starts at
    // 38.
    d.line({{32, 40}, {68, 23}}, 5, t.accent());
    d.box({20, 38, 60, 40}, 11, t.primary());
    d.disc({39, 58}, 10, t.cutout(1));
    d.line({{58, 51}, {69, 51}}, 4.6, t.cutout(1));
    d.disc({63.5, 65}, 4, t.cutout(1));
}

void vexoSynth(Draw& d, Tone& t) {
    d.box({20, 25, 60, 50}, 9, t.primary());
    for (const double x : {40.0, 60.0}) {
        // Slits at 40 and 60 split the 60 wide body into three keys of 20; the wider box over each
        // slit covers only the top 29 of 50 units.
        d.box({x - 1.3, 25, 2.6, 50}, 0, t.cutout(1));
        d.box({x - 5.5, 25, 11, 29}, 2.5, t.cutout(1));
    }
}

void vexoAnimation(Draw& d, Tone& t) {
    d.disc({29, 69}, 9, t.stroke());
    // Neighbouring discs overlap (the first two centres are about 19.8 apart, while the radii add
    // up to 21), so each gap has to be made after the smaller disc and before the larger one.
    d.gapAround({42, 54}, 12);
    d.disc({42, 54}, 12, t.accent());
    d.gapAround({62, 39}, 17.5);
    d.disc({62, 39}, 17.5, t.primary());
}

void vexoColors(Draw& d, Tone& t) {
    d.disc({50, 37}, 17, t.primary());
    d.gapAround({36.5, 61}, 17);
    d.disc({36.5, 61}, 17, t.accent());
    d.gapAround({63.5, 61}, 17);
    d.disc({63.5, 61}, 17, t.mid());
}

void vexoFonts(Draw& d, Tone& t) {
    d.line({{23, 75}, {40, 26}, {57, 75}}, 7, t.primary());
    d.line({{30, 59}, {50, 59}}, 6, t.primary());
    // The full turn makes a ring whose right edge, 67.5 + 8.3 = 75.8, is the x of the stem.
    d.arrow({{75.8, 57.5}, {75.8, 75.5}}, {67.5, 66.5}, 8.3, 0, 360, 5.2, t.accent());
}

void vexoPanorama(Draw& d, Tone& t) {
    QPainterPath wide({20, 28});
    wide.cubicTo({38, 35}, {62, 35}, {80, 28});
    wide.lineTo(80, 72);
    wide.cubicTo({62, 65}, {38, 65}, {20, 72});
    d.fill(wide, t.primary());
    d.stroke(wide, 2, t.primary());
    d.shape({{29, 62}, {42, 47}, {50, 54}, {59, 43}, {71, 62}, {60, 60}, {40, 60}}, t.cutout(1));
}

} // namespace

bool VexoEmblemArtworkMedia::draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone) {
    VexoFlatDraw draw(painter, tone);
    switch (app) {
    case VexoAppIdentity::vexoMixer: vexoMixer(draw, tone); return true;
    case VexoAppIdentity::vexoMusic: vexoMusic(draw, tone); return true;
    case VexoAppIdentity::vexoVideo: vexoVideo(draw, tone); return true;
    case VexoAppIdentity::vexoPhotos: vexoPhotos(draw, tone); return true;
    case VexoAppIdentity::vexoPaint: vexoPaint(draw, tone); return true;
    case VexoAppIdentity::vexoVector: vexoVector(draw, tone); return true;
    case VexoAppIdentity::vexoRecorder: vexoRecorder(draw, tone); return true;
    case VexoAppIdentity::vexoScreencast: vexoScreencast(draw, tone); return true;
    case VexoAppIdentity::vexoCamera: vexoCamera(draw, tone); return true;
    case VexoAppIdentity::vexoConverter: vexoConverter(draw, tone); return true;
    case VexoAppIdentity::vexoSubtitles: vexoSubtitles(draw, tone); return true;
    case VexoAppIdentity::vexoPodcasts: vexoPodcasts(draw, tone); return true;
    case VexoAppIdentity::vexoRadio: vexoRadio(draw, tone); return true;
    case VexoAppIdentity::vexoSynth: vexoSynth(draw, tone); return true;
    case VexoAppIdentity::vexoAnimation: vexoAnimation(draw, tone); return true;
    case VexoAppIdentity::vexoColors: vexoColors(draw, tone); return true;
    case VexoAppIdentity::vexoFonts: vexoFonts(draw, tone); return true;
    case VexoAppIdentity::vexoPanorama: vexoPanorama(draw, tone); return true;
    default: return false;
    }
}
