/*
 * Plays short histories of a window and its guest against ScreenSizeAgreement and compares the
 * sizes it asks the guest for. A history is a list of steps: new room in the window, a size the
 * guest shows, or its silence. askedFor() feeds them to a fresh agreement and collects what comes
 * through the callback. Whole lists are compared, so one request too many fails just as a missing
 * one does.
 */
#include "VexoVM/Console/ScreenSizeAgreement.h"
#include <gtest/gtest.h>

namespace {

struct Step {
    enum Kind { room, shown, silence } kind;
    QSize size;
};
Step room(int width, int height) { return {Step::room, {width, height}}; }
Step shown(int width, int height) { return {Step::shown, {width, height}}; }
const Step silence{Step::silence, {}};

// Wish and room are set before begin(), so that the first request can already be for the window's
// 1280 × 740.
QList<QSize> askedFor(bool guestBoots, bool isWanted, const QList<Step>& steps) {
    QList<QSize> asked;
    ScreenSizeAgreement agreement([&](QSize size) { asked << size; });
    agreement.setWanted(isWanted);
    agreement.setRoom({1280, 740});
    agreement.begin(guestBoots);
    for (const Step& step : steps) {
        if (step.kind == Step::shown) agreement.setShown(step.size);
        if (step.kind == Step::silence) agreement.guestKeptSilent();
        // New room counts as settled at once here, so each such step stands for a resize that has
        // come to its end.
        if (step.kind != Step::room) continue;
        agreement.setRoom(step.size);
        agreement.roomHasSettled();
    }
    return asked;
}

} // namespace

TEST(ScreenSizeAgreement, asksEachGuestForWhatItCanShow) {
    const QSize start(1280, 740), large(1600, 900), small(900, 500);
    const Step grow = room(1600, 900), shrink = room(900, 500);
    const struct {
        const char* guest;
        QList<Step> steps;
        // In order, with the first request included. Room for 7680 × 4320 becomes 5333 × 3000: the
        // height is cut to 3000 and the width follows in proportion, 7680 * 3000 / 4320.
        QList<QSize> asked;
    } cases[] = {
        {"starts with the window's size", {}, {start}},
        {"may be a text console, which would lose its last lines", {shown(1280, 740), shrink}, {start}},
        {"has grown, and so follows", {shown(1280, 740), grow, shown(1600, 900), shrink}, {start, large, small}},
        {"answers a size on the way first",
         {shown(1280, 740), room(1400, 800), grow, shown(1400, 800), shown(1600, 900), shrink},
         {start, {1400, 800}, large, small}},
        {"falls back on a standard size", {shown(1280, 740), grow, shown(1024, 768), shrink}, {start, large, start}},
        {"boots meanwhile", {shown(1280, 740), grow, silence, shown(1600, 900), shrink}, {start, large}},
        {"goes dark", {shown(1280, 740), shown(400, 300), grow, silence}, {start, large, {400, 300}}},
        {"writes text as it boots again", {shown(1280, 740), shown(720, 400), grow, silence}, {start, large}},
        {"has shown nothing yet", {grow}, {start, large}},
        {"fills a screen larger than QEMU can show", {room(7680, 4320)}, {start, {5333, 3000}}},
        {"is still in its firmware when the desktop maximises the window",
         {shown(640, 480), grow, shown(800, 600), shown(1600, 900), shrink},
         {start, large}},
        {"boots as its window moves to a smaller screen", {shown(640, 480), shrink, shown(800, 600)}, {start, small}},
    };
    for (const auto& [guest, steps, asked] : cases) EXPECT_EQ(askedFor(true, true, steps), asked) << guest;

    // One from saved memory draws only a part of its screen until it hears of its size.
    EXPECT_EQ(askedFor(false, true, {shown(1280, 740), shrink, room(800, 500)}), QList{start});
    // Where it isn't wanted, not even the first size is asked for.
    EXPECT_EQ(askedFor(true, false, {shown(1280, 740), grow}), QList<QSize>());
}
