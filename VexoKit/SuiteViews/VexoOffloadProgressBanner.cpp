/*
 * Draws the state of a memory offload as a tinted panel: a header row, a progress bar, a detail
 * line where there is one, and four step pills unless the layout is compact. The entry function
 * wraps its two arguments in a short-lived OffloadBanner and returns what body() builds from them.
 * The flags isRunning and isCompletedSummary tell apart a run under way, a finished one and one
 * that stopped early, and icon, badge, pills and button follow from them. Nothing is kept between
 * calls, so a change in progress shows when the banner is built anew.
 */
#include "VexoKit/SuiteViews/VexoOffloadProgressBanner.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/SuiteViews/SuiteTools.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Holds references, not copies, so an instance is good only while both arguments live.
struct OffloadBanner {
    const VexoSuiteMemoryOffloadProgress& progress;
    const VexoOffloadProgressOptions& options;

    QString say(const QString& en, const QString& tr, const VexoTextValues& values = {}) const {
        return vexoText(en, tr, values, options.language);
    }
    // The first number is for the compact layout, the second for the regular one.
    double size(double compact, double regular) const { return options.compact ? compact : regular; }
    // Bar and percentage both read this normalized value, so they agree with each other.
    double fraction() const { return progress.normalized().fractionCompleted; }

    QColor accentColor() const {
        // Completion is asked first: a finished run keeps the success colour even while pressure
        // is still critical.
        if (progress.isCompletedSummary) return success;
        if (progress.livePressure == u"critical") return danger;
        return progress.livePressure == u"warning" ? warning : accentViolet;
    }

    View statusIcon() const {
        if (progress.isRunning) return Spinner().with(ControlSize::Small);
        // A run that stopped half-way has earned no seal.
        const View sign = progress.isCompletedSummary
                              ? Symbol("checkmark.seal.fill")
                                    .foreground(success)
                                    .accessible(say("Finished", "Bitti"), {}, QAccessible::Graphic)
                              : Symbol("exclamationmark.triangle.fill")
                                    .foreground(warning)
                                    .accessible(say("Stopped", "Durdu"), {}, QAccessible::Graphic);
        return sign.font(size(12, 14));
    }

    // Each button needs its handler as well as its phase; without one the header ends in an empty
    // view.
    View action() const {
        if (progress.isRunning && options.onCancel)
            return VexoButton(say("Cancel", "İptal"), {}, options.onCancel).fixedSize();
        if (!progress.isRunning && options.onDismiss)
            return VexoSymbolButton("xmark", say("Close", "Kapat"), textMuted, options.onDismiss);
        return {};
    }

    View header() const {
        // Shown during a run with a target above zero; without a target there is nothing to
        // compare the first number with.
        const auto bytes = [&] {
            return Text(VexoByteFormatter::format(progress.allocatedBytes) + " / " +
                        VexoByteFormatter::format(progress.targetBytes))
                .font(size(9.5, 10.5), QFont::DemiBold)
                .monospaced()
                .foreground(textSecondary);
        };
        // A run that stopped early is no completed summary, so its badge still names the step it
        // reached, such as STEP 3/4. The percentage is rounded: a fraction of 0.426 reads 43%.
        return Row(8, {statusIcon(),
                       VexoBadge(progress.isCompletedSummary
                                     ? say("DONE", "TAMAMLANDI")
                                     : say("STEP {0}/{1}", "ADIM {0}/{1}", {progress.stepIndex, progress.totalSteps}),
                                 accentColor(), {.size = size(9, 9.5)}),
                       Text(say(progress.phaseTitleEN, progress.phaseTitleTR))
                           .font(size(11, 12.5), QFont::DemiBold)
                           .foreground(textPrimary),
                       Spacer(4), when(progress.isRunning && progress.targetBytes > 0, bytes),
                       Text(QString::number(std::lround(fraction() * 100)) + u'%')
                           .font(size(10.5, 11.5), QFont::Bold)
                           .monospaced()
                           .foreground(accentColor())
                           .fixedSize(),
                       action()})
            .lineLimit(1);
    }

    View stepPill(int index, const QString& title) const {
        // With stepIndex 3 in a run, pills 1 and 2 are done, 3 is active and 4 is plain. After a
        // stop at step 3, pill 3 turns plain too, since being active needs isRunning. A completed
        // summary marks all four as done.
        const bool isDone = progress.isCompletedSummary || index < progress.stepIndex;
        const bool isActive = progress.isRunning && index == progress.stepIndex;
        const QColor tint = isDone ? success : isActive ? accentColor() : textSecondary;
        const QString symbol = isDone ? "checkmark.circle.fill" : isActive ? "bolt.circle.fill" : "circle";
        return VexoBadge(Label(title, symbol).fillWidth(), tint, {.plain = true});
    }

    View steps() const {
        // The numbers start at 1 because stepPill() compares them with stepIndex.
        return Grid({.minimum = 135, .spacing = 6, .lineSpacing = 6, .spreads = true},
                    {stepPill(1, say("1. Measure RAM", "1. Bellek Ölçümü")),
                     stepPill(2, say("2. Freeze Idle Apps", "2. Pasifleri Dondur")),
                     stepPill(3, say("3. Swap Wave", "3. Swap Dalgası")),
                     stepPill(4, say("4. Release & Verify", "4. İade & Sonuç"))});
    }

    View body() const {
        const QColor accent = accentColor();
        const QString detail = say(progress.detailEN, progress.detailTR);
        const auto detailLine = [&] {
            return Text(detail)
                .font(size(9.5, 10.5))
                .monospaced()
                .foreground(textSecondary)
                .lineLimit(options.compact ? 2 : 1);
        };
        return Column(size(6, 8), Leading,
                      {header(), ProgressBar(fraction()).tint(accent), when(!detail.isEmpty(), detailLine),
                       when(!options.compact, [&] { return steps(); })})
            .padding(size(10, 14), size(8, 10))
            .background(Rounded(size(10, 11)).fill(faded(accent, 0.12)).border(faded(accent, 0.4), 1));
    }
};

} // namespace

View VexoOffloadProgressBanner(const VexoSuiteMemoryOffloadProgress& progress,
                               const VexoOffloadProgressOptions& options) {
    // The temporary lives until the end of this statement, long enough for body() to read through
    // its references.
    return OffloadBanner{progress, options}.body();
}
