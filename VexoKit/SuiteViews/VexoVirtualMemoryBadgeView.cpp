/*
 * Shows a virtual memory summary in two forms: a pill for a window's header, and a card with a
 * header, two gauges and four figures. The pill is built straight from the summary, and a tap on
 * it runs the caller's action or launches the memory tool. The card copies summary and options
 * into a GaugeCard, which the callback of withSuiteTools() asks for its three parts. Of these the
 * header alone depends on the tools found, for its command buttons; the rest needs just the
 * summary and the options.
 */
#include "VexoKit/SuiteViews/VexoVirtualMemoryBadgeView.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Its presence decides on the card's buttons, its raw value fills {0} in the texts, and the pill
// launches it.
constexpr VexoSuiteApp memoryTool = VexoSuiteApp::vexoMemory;

QString bytesOf(qint64 used, qint64 total) {
    return VexoByteFormatter::format(used) + " / " + VexoByteFormatter::format(total);
}
// Rounds to the nearest whole number, halves away from zero: 62.5 reads 63%, and 99.6 already
// reads 100%.
QString wholePercent(double percent) { return QString::number(std::lround(percent)) + u'%'; }

// `percent` counts to 100 but the bar takes a fraction, hence the division: 42 fills 0.42 of it.
// `value` is finished text, so the caller has to see that both tell the same.
View gaugeBar(const QString& title, const QString& value, double percent, const QColor& tint) {
    return Column(5, Leading,
                  {Row(8, {Text(title).font(TextStyle::Caption2, QFont::Bold).foreground(textSecondary), Spacer(),
                           Text(value).font(10.5, QFont::DemiBold).monospaced().foreground(textPrimary).fixedSize()})
                       .lineLimit(1),
                   ProgressBar(percent / 100).tint(tint)});
}

View statPill(const QString& label, const QString& value, const QString& detail, const QColor& tint) {
    // Cutting in the middle keeps the start and the end of a long list of names in sight.
    const auto detailLine = [&] {
        return Text(detail).font(9).monospaced().foreground(textSecondary).truncation(Qt::ElideMiddle);
    };
    return VexoWell(Column(2, Leading,
                           {Text(label).font(9.5).foreground(textSecondary),
                            Text(value).font(10.5, QFont::Bold).monospaced().foreground(tint).shrinking(0.8),
                            when(!detail.isEmpty(), detailLine)})
                        .lineLimit(1));
}

// Holds copies, since the card lives on in a callback that can run after the arguments are gone.
struct GaugeCard {
    VexoVirtualMemorySummary summary;
    VexoVirtualMemoryGaugeOptions options;
    // Comes after the two fields given at construction, so that it can keep its default.
    QString tool = memoryTool.rawValue();

    QString say(const QString& en, const QString& tr, const VexoTextValues& values = {}) const {
        return vexoText(en, tr, values, options.language);
    }

    // Critical pressure outranks an active expansion, and that outranks swap in use. A "warning"
    // pressure has no colour of its own here, unlike in the header pill.
    QColor statusColor() const {
        if (summary.pressureLevel == u"critical") return danger;
        if (summary.isMemoryToolVirtualExpansionActive()) return accentViolet;
        return summary.swapUsedBytes > 0 ? accentCyan : success;
    }

    // Title and state badge are there in each case. The Live badge needs a running tool, and the
    // effective capacity needs some allocated virtual memory.
    View headerTitleBadges() const {
        const QString effective = VexoByteFormatter::format(summary.totalEffectiveMemoryCapacityBytes());
        return VexoFlowLayout(
            7, 5,
            {Row(6, {Symbol("externaldrive.badge.timemachine").foreground(statusColor()),
                     Text(say("Virtual Memory & {0} Pools", "Sanal Bellek & {0} Havuzları", {tool})).lineLimit(1)})
                 .font(TextStyle::Subheadline, QFont::Bold),
             VexoBadge(summary.isAnyVirtualMemoryActive() ? say("ACTIVE", "AÇIK") : say("STANDBY", "HAZIR"),
                       statusColor()),
             when(summary.isMemoryToolRunning, [&] { return VexoBadge(tool + " Live", success, {.plain = true}); }),
             when(summary.totalVirtualAllocatedBytes() > 0,
                  [&] { return VexoBadge(say("Effective: {0}", "Efektif: {0}", {effective}), textSecondary); })});
    }

    // Smart Offload is offered whenever this row is shown, Thaw with at least one frozen app. Disk
    // Lab asks for `installed` rather than `present`, as the latter is also met by a command-line
    // tool alone.
    View headerActionButtons(const SuiteTools& tools) const {
        using enum VexoSuiteCommandKind;
        const auto button = [&](const QString& title, const QString& symbol, VexoSuiteCommandKind kind,
                                const QString& confirmation) {
            // Kinds that isHeadlessFeature() doesn't name get an empty feedback function, so the
            // caller hears nothing from them even if it gave a handler.
            const SuiteCommand command{kind, options.sourceApp, options.language, confirmation,
                                       isHeadlessFeature(kind) ? options.onFeedback : nullptr};
            // The command is captured by value and so outlasts both this lambda and the card.
            return Button(title, symbol, [command] { return fire(command); })
                .with(VexoGlassButtonStyle(kind == memorySmartOffload))
                .fixedSize();
        };
        const QString frozen = QString::number(summary.frozenAppCount);
        const auto thaw = [&] {
            return button(
                say("Thaw ({0})", "Uyandır ({0})", {frozen}), "sun.max.fill", memoryThawAll,
                say("Thawed all frozen apps via {0} CLI", "{0} CLI ile donuk uygulamalar uyandırıldı", {tool}));
        };
        const auto diskLab = [&] {
            return button("Disk Lab", "externaldrive.badge.timemachine", memoryOpenDiskLab, {});
        };
        return Row(6, {button(say("Smart Offload", "Akıllı RAM Aç"), "bolt.fill", memorySmartOffload,
                              say("Completed {0} Smart RAM Offload", "{0} Akıllı RAM Açma tamamlandı", {tool})),
                       when(summary.frozenAppCount > 0, thaw), when(tools.installed.contains(memoryTool), diskLab)});
    }

    View header(const SuiteTools& tools) const {
        // Without the tool in either form nothing could take the commands, so the badges stand
        // alone.
        if (!tools.present.contains(memoryTool)) return headerTitleBadges();
        const View actions = headerActionButtons(tools);
        // The candidates are in order of preference: buttons beside the badges, or below them
        // where the width doesn't suffice.
        return FirstThatFits({Row(8, {headerTitleBadges().priority(1), Spacer(8), actions}),
                              Column(8, Leading, {headerTitleBadges(), actions})});
    }

    View gauges() const {
        // `virtual` is a C++ keyword, hence the underscore.
        const double physical = summary.physicalUsedPercent(), virtual_ = summary.virtualUsedPercent();
        // With nothing allocated a fixed text takes the place of usage and percentage.
        const QString area = summary.totalVirtualAllocatedBytes() < 1
                                 ? say("0 B (Standby)", "0 B (Boşta)")
                                 : summary.virtualSpaceUsageText() + " (" + wholePercent(virtual_) + ")";
        // The physical gauge keeps the caller's accent colour; the virtual one takes the status
        // colour and so changes with pressure, expansion and swap.
        return Grid({.minimum = 260, .spacing = 14, .lineSpacing = 10, .spreads = true},
                    {gaugeBar(say("Physical RAM", "Fiziksel RAM"),
                              bytesOf(summary.physicalUsedBytes, summary.physicalTotalBytes) + " (" +
                                  wholePercent(physical) + ")",
                              physical, options.accentColor),
                     gaugeBar(say("Virtual RAM Area (Swap + {0})", "Sanal RAM Alanı (Swap + {0})", {tool}), area,
                              virtual_, statusColor())});
    }

    View swapPill() const {
        const auto& s = summary;
        // Two encrypted swap files, 25 percent used, give the title "Swap (2)" and the detail "25%
        // • Protected". With no swap space the detail is empty, and statPill() then drops that
        // line.
        return statPill(s.swapFileCount > 0 ? QStringLiteral("Swap (%1)").arg(s.swapFileCount) : "Swap",
                        bytesOf(s.swapUsedBytes, s.swapTotalBytes),
                        s.swapTotalBytes > 0 ? wholePercent(s.swapUsedPercent()) + " • " +
                                                   (s.swapEncrypted ? say("Protected", "Korumalı") : "Plain")
                                             : QString(),
                        s.swapUsedBytes > 0 ? accentCyan : textSecondary);
    }

    View frozenPill() const {
        const auto& s = summary;
        // Two subjects share this pill, and RAM disks take precedence in its value: with one
        // mounted and 3 apps frozen, the size of the disk is shown and the 3 is not. In the
        // detail, reclaimed bytes come before disk names. Either subject is enough for the warning
        // tint.
        return statPill(say("RAM-Disk / Frozen", "RAM-Disk / Donuk"),
                        s.mountedRAMDiskCount > 0 ? VexoByteFormatter::format(s.ramDiskTotalBytes)
                                                  : QString::number(s.frozenAppCount) + u' ' + say("frozen", "donuk"),
                        s.reclaimedFromFrozenBytes > 0 ? "↓ " + VexoByteFormatter::format(s.reclaimedFromFrozenBytes)
                                                       : s.ramDiskNames.join(", "),
                        s.mountedRAMDiskCount > 0 || s.frozenAppCount > 0 ? warning : textSecondary);
    }

    View stats() const {
        const auto& s = summary;
        // Serves disk pools and virtual disks alike. The count decides on value and tint, but the
        // names are listed whenever there are some, even beside "Off".
        const auto disks = [&](const QString& label, qint64 count, const QString& use, const QStringList& names,
                               const QColor& tint) {
            return statPill(label, count > 0 ? use : say("Off", "Kapalı"), names.join(", "),
                            count > 0 ? tint : textSecondary);
        };
        return VexoCardGrid(
            {swapPill(),
             disks(say("mmap Disk Pools", "Disk Bellek Havuzu"), s.activeDiskPoolCount,
                   bytesOf(s.diskPoolActualDiskBytes, s.diskPoolVirtualBytes), s.diskPoolNames, accentViolet),
             disks(say("Virtual Disk", "Sanal Disk"), s.mountedSparseDiskCount,
                   bytesOf(s.sparseDiskActualBytes, s.sparseDiskVirtualBytes), s.sparseDiskNames,
                   colorFromHex(0x47E6C1, 1)),
             frozenPill()},
            155, 8);
    }
};

// The wait is a co_await, so the thread of the tap is free while launch() runs in the background.
QCoro::Task<> launchMemoryTool() {
    co_await Platform::inBackground([] { memoryTool.launch(); });
}

} // namespace

View VexoVirtualMemoryHeaderPill(const VexoVirtualMemorySummary& summary, VexoLanguage language, Action onTap) {
    const bool isExpanded = summary.isMemoryToolVirtualExpansionActive();
    // An active expansion is asked before the mere warning and so hides it; critical pressure
    // shows in both cases.
    const QColor tint = summary.pressureLevel == u"critical"  ? danger
                        : isExpanded                          ? accentViolet
                        : summary.pressureLevel == u"warning" ? warning
                                                              : accentCyan;
    const QString tool = memoryTool.rawValue(), parts = summary.compactBadgeText();
    // Without badge parts the English title reads "VM ON"; otherwise they follow a colon.
    const QString title = vexoText("VM", "Sanal Bellek", {}, language) + (parts.isEmpty() ? " ON" : ": " + parts);
    const View label =
        VexoBadge(title, tint,
                  {.symbol = isExpanded ? "externaldrive.badge.timemachine" : "memorychip", .dot = true, .size = 11});
    // The caller's action replaces the launch and doesn't run in addition to it.
    return Button(label, onTap ? onTap : Action([] { return launchMemoryTool(); }))
        .with(plainButton(Capsule()))
        .tooltip(vexoText("Virtual Memory active — click to open {0}",
                          "Sanal Bellek aktif — {0} ile yönetmek için tıklayın", {tool}, language));
}

View VexoVirtualMemoryGaugeCard(const VexoVirtualMemorySummary& summary, const VexoVirtualMemoryGaugeOptions& options) {
    // The used physical bytes serve as news: a change there has the tools looked for again, a
    // change in other figures alone doesn't.
    return withSuiteTools(QString::number(summary.physicalUsedBytes),
                          [card = GaugeCard{summary, options}](const SuiteTools& tools) {
                              return VexoCard({card.header(tools), card.gauges(), card.stats()});
                          });
}
