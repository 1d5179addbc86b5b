/*
 * Builds the card that rates a machine's settings and offers to improve them. The audit is made
 * once for each drawing and handed to the parts, so score, summary, button and notice agree with
 * one another. Whether the settings can be improved is judged by the two scores and not by the
 * list of recommendations, which may hold advice that optimizing wouldn't settle.
 */
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/VMAccelerationNotice.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"
#include "VexoVMCore/Machines/VMHostFit.h"

using namespace UI;
using namespace VexoGlassTokens;

// Decides over the button, the lock notice and the summary. Equal scores mean that optimizing
// would gain nothing.
static bool canOptimize(const VMPerformanceAudit& audit) { return audit.score < audit.optimizedScore; }

static QString auditSummary(const VMPerformanceAudit& audit) {
    if (canOptimize(audit))
        return vexoText("{0} hardware tuning optimization(s) available.",
                        "{0} donanım hızlandırma iyileştirmesi mevcut.", {audit.optimizations()});
    // Reached when the score can't be raised. An empty list means well tuned; if advice is left,
    // as with a score of 85 that would stay 85, the text says that the settings aren't what holds
    // it back.
    return audit.recommendations.isEmpty() ? vexoText("Tuned for maximum CPU core & disk IOPS speed.",
                                                      "Maksimum çekirdek ve disk IOPS hızı için optimize edildi.")
                                           : vexoText("Nothing in its settings would make it faster.",
                                                      "Ayarlarında onu hızlandıracak bir şey yok.");
}

static View scoreHeader(const InspectedMachine& shown, const VMPerformanceAudit& audit) {
    const auto& host = *shown.studio.hostCapabilities;
    // 90 and above is success, 70 to 89 warning, and 69 or less danger. The tile and the badge
    // share the colour.
    const QColor tint = audit.score >= 90 ? success : audit.score >= 70 ? warning : danger;
    return Row(
        10,
        {VexoTile("speedometer", tint),
         Column(2, Leading,
                {Row(8, {Text(vexoText("Performance Score", "Performans Skoru")).font(TextStyle::Callout, QFont::Bold),
                         VexoBadge(QString("%1 / 100").arg(audit.score), tint, {.size = 10.5}).fixedSize(),
                         VexoCaption(host.coreTopologyLabel()).monospaced().fixedSize()}),
                 VexoCaption(auditSummary(audit))})});
}

// The button isn't disabled while the hardware is locked: it changes its symbol and its help, and
// the press still sends the request. For a hibernated machine that is the way to the options its
// help speaks of.
static View optimizeButton(const InspectedMachine& shown) {
    const bool locked = shown.isHardwareLocked();
    // The order matters: the state is looked at only if the hardware is locked, and a lock without
    // hibernation is read as a running machine.
    const QString help =
        !locked ? vexoText("Apply recommended hardware optimizations", "Önerilen donanım optimizasyonlarını uygula")
        : shown.status.state == VMRunState::hibernated
            ? vexoText("VM is hibernated — click for options to clear saved RAM & optimize",
                       "VM hazırda bekliyor — kayıtlı RAM'i temizleyip optimize etmek için tıklayın")
            : vexoText("VM is running — stop the VM first to apply hardware optimizations",
                       "VM çalışıyor — donanım optimizasyonu için önce VM'i kapatın");
    return VexoPrimaryButton(vexoText("Auto-Optimize", "Tek Tık Optimize Et"),
                             locked ? "exclamationmark.triangle.fill" : "bolt.fill",
                             shown.request(&VMStudioViewModel::optimizeMachineForAppleSilicon, Asker::person))
        .tooltip(help);
}

// Call it only for a locked machine. Every state but hibernated gets the text for an active one,
// so a stopped machine would be described wrongly.
static View optimizeLockNotice(VMRunState state) {
    if (state == VMRunState::hibernated)
        return VexoNotice(vexoText("Hardware locked while RAM is saved — click Auto-Optimize to discard saved RAM & "
                                   "optimize, or resume & shut down first.",
                                   "RAM durumu kayıtlıyken donanım kilitli — Tek Tık Optimize Et ile kayıtlı RAM'i "
                                   "temizleyip optimize edebilir veya VM'i açıp kapatabilirsiniz."),
                          warning, {.symbol = "moon.zzz.fill"});
    return VexoNotice(vexoText("VM is active — shut down the VM first to apply CPU, RAM, and NVMe optimizations.",
                               "VM şu an çalışıyor — CPU, RAM ve NVMe optimizasyonları için önce VM'i kapatın."),
                      warning, {.symbol = "lock.fill"});
}

static View recommendationRow(const VMPerformanceRecommendation& advice) {
    return Row(6, FirstBaseline,
               {VexoBadge(advice.impactBadge, VMVisualStyle::accent()).fixedSize(), Text(advice.title).font(11.5)});
}

View performanceAdvisorCard(const InspectedMachine& shown) {
    const HostVirtualizationCapabilities& host = *shown.studio.hostCapabilities;
    // Worked out from the record and the host, so it is made anew whenever the card is built.
    const auto audit = VMPerformanceAdvisor::audit(shown.machine, host);
    // The acceleration notice is kept for machines of the host's own architecture.
    const bool isHostsKind = shown.machine.architecture == VMHostFit::ownArchitecture(host);
    // The button needs a possible gain; the notice under it needs the gain and a lock. The
    // recommendations are listed even if there is no gain.
    return VexoCard(
        {VexoSpread(scoreHeader(shown, audit), when(canOptimize(audit), [&] { return optimizeButton(shown); })),
         when(canOptimize(audit) && shown.isHardwareLocked(), [&] { return optimizeLockNotice(shown.status.state); }),
         when(!audit.recommendations.isEmpty(),
              [&] {
                  return Column(5, Leading,
                                each(audit.recommendations, &VMPerformanceRecommendation::id, recommendationRow));
              }),
         when(isHostsKind, [&] { return VMAccelerationNotice(shown.studio); })});
}
