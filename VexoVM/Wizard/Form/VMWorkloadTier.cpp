/*
 * Gives each workload tier its words and its sizes. The words come from one table that holds both
 * languages, while sizesFor computes processors, memory and disk from the host and the guest
 * system, with memory capped at what the host recommends.
 */
#include "VexoVM/Wizard/Form/VMWorkloadTier.h"
#include "VexoKit/Texts/VexoText.h"

static const auto& tierWords(VMWorkloadTier tier) {
    // The value of the tier is the index, so the rows must stand in the order of the enumerators.
    static const struct {
        QString symbol, titleEN, titleTR, subtitleEN, subtitleTR;
    } rows[] = {
        {"leaf.fill", "Micro / CI", "Hafif / Micro", "Low RAM · Test / CLI", "Düşük RAM · Test / CLI"},
        {"gauge.with.dots.needle.50percent", "Balanced Dev", "Dengeli", "Daily driver", "Günlük kullanım"},
        {"bolt.fill", "Pro Developer", "Pro Geliştirici", "Builds & Docker", "Derleme & Docker"},
        {"flame.fill", "Max CPU", "Maksimum CPU", "Full CPU power", "Tüm CPU gücü"},
    };
    return rows[size_t(tier)];
}

QString title(VMWorkloadTier tier) { return vexoText(tierWords(tier).titleEN, tierWords(tier).titleTR); }

QString subtitle(VMWorkloadTier tier) { return vexoText(tierWords(tier).subtitleEN, tierWords(tier).subtitleTR); }

QString symbolName(VMWorkloadTier tier) { return tierWords(tier).symbol; }

VMMachineSizes sizesFor(VMWorkloadTier tier, VMGuestOS os, const HostVirtualizationCapabilities& host) {
    // Where the host reports no performance cores, two processors are set aside, but no fewer than
    // 2 are counted: 8 give 6, 3 give 2.
    const qint64 cores = host.performanceCoreCount > 0 ? host.performanceCoreCount : qMax(host.hostCPUCount - 2, 2);
    const qint64 hostGB = host.hostMemoryGB();
    const auto memory = [&](qint64 wantedGB) { return qMin(wantedGB, host.recommendedMaxMemoryGB()); };
    const bool isLight = os == VMGuestOS::linux || os == VMGuestOS::bsd || os == VMGuestOS::other;
    const bool isMac = os == VMGuestOS::macOS;
    // Windows fits on no small disk, and its C: doesn't grow later.
    const auto disk = [&](qint64 wantedGB) { return os == VMGuestOS::windows ? 128 : wantedGB; };
    switch (tier) {
    case VMWorkloadTier::micro:
        return {qMin(host.maxAllowedCPUCount, 2), memory(isLight ? 2 : 4), disk(isMac ? 64 : 16)};
    case VMWorkloadTier::balanced: return {qMin(cores, 4), memory(isLight ? 4 : 6), disk(facts(os).defaultDiskSizeGB)};
    case VMWorkloadTier::pro:
        // Three quarters of the cores, raised to 4 where there are that many: 8 cores give 6, 4
        // give 4, 2 give 2. Memory is a third of the host's, at least 8 GB before the cap, so 32
        // GB give 10.
        return {qMin(cores, qMax(3 * cores, 16) / 4), memory(qMax(hostGB / 3, 8)), disk(isMac ? 128 : 64)};
    case VMWorkloadTier::maxPCore:
        // Half of the host's memory, at least 8 GB before the cap.
        return {qMin(cores, host.recommendedMaxCPUCount()), memory(qMax(hostGB, 16) / 2), 128};
    }
    Q_UNREACHABLE();
}
