// Processors, memory and disk: by a tier, or each by itself.
#include "Platform/Foundation/Enum.h"
#include "VexoVM/Wizard/Form/VMResourceLimits.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The tier is applied inside animated(), so that the views which follow from the change move to
// their new state instead of jumping. The dot in the corner and the accent on the symbol both
// depend on the same comparison with the form's tier.
View workloadTierCard(VMCreationWizard& wizard, VMWorkloadTier tier) {
    const bool selected = *wizard.form.selectedWorkloadTier == tier;
    const QColor& accent = VMVisualStyle::accent();
    return VexoSelectableCard(
        {.selected = selected}, [&wizard, tier] { animated(0.16, [&] { wizard.form.applyWorkloadTier(tier); }); },
        Column(5, Leading,
               {Row(0, {Symbol(symbolName(tier)).font(14).foreground(selected ? accent : textSecondary), Spacer(),
                        when(selected, [&] { return VexoDot(accent, 7); })}),
                Text(title(tier)).font(12, QFont::Bold), VexoCaption(subtitle(tier))}));
}

// What one card needs to show an amount. The fields are filled by designated initialisers, which
// must keep the order of declaration, so moving a field here breaks the cards below.
struct Resource {
    QString title, symbol;
    QColor color;
    // The value as read when the card was built, together with the function that changes it. A new
    // amount is shown through a rebuild, not by writing to this value.
    Binding<qint64> amount;
    Span span;
    QList<qint64> quickPicks;
    // Memory and disk rely on this default; processors replace it, as their amounts aren't
    // gigabytes.
    std::function<QString(qint64)> pickLabel = gigabytesText;
    QString amountText, unit = {}; // the unit is said after the slider's number
    View ofHost, note;
};

// The slider and the pills use the same setter, so an amount passes through the same method of the
// form whichever of them it came from.
View resourceCard(const Resource& resource, const Views& below) {
    // A pill is lit on an exact match alone: at 24 GB, with picks of 16 and 32, neither is. The
    // handler copies the setter and the value because the resource is a temporary of the caller
    // and is gone before a click.
    const auto quickPick = [&](qint64 value) {
        return VexoSelectablePill(
            {.selected = value == resource.amount.value}, [set = resource.amount.set, value] { set(value); },
            resource.pickLabel(value));
    };
    const View amount =
        Row(6, FirstBaseline,
            {Text(resource.amountText).font(13, QFont::Bold).foreground(resource.color), resource.ofHost.font(10.5)})
            .mirrored(false); // "4 GB / 24 GB" reads from the left in every language
    return wizardCard(
               {.title = resource.title,
                .symbol = resource.symbol,
                .trailing = amount.monospaced().foreground(textSecondary)},
               {Slider(resource.title, resource.amount, resource.span).accessible({}, resource.unit),
                VexoSpread(Flow(6, 6, each(resource.quickPicks, std::identity(), quickPick)), resource.note.font(11)),
                Group(below)})
        .tint(resource.color);
}

// Speaks up only about a kind of core that the host reports. A count above the limit on a host
// with no efficiency cores gets no note, although the card has still turned to the warning colour;
// a host with no performance cores isn't told that the count fits.
View processorNote(const HostVirtualizationCapabilities& host, bool isSpilling) {
    if (isSpilling && host.efficiencyCoreCount > 0)
        return Text(vexoText("Spills into E-Cores", "E-Core sınırını aşıyor"))
            .weight(QFont::DemiBold)
            .foreground(warning);
    if (!isSpilling && host.performanceCoreCount > 0)
        return Text(vexoText("Fits the P-Cores", "P-Core sayısına uygun")).foreground(success);
    return {};
}

View cpuResourceCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& host = wizard.host();
        const VMMachineSpec hardware = wizard.form.hardware();
        // The ceiling depends on the drafted hardware as well as on the host, so it is asked for
        // again at each build.
        const qint64 most = VMHostFit::maxCPUCount(hardware, host);
        // One comparison of count and limit drives the colour of the card, its bar and the note. A
        // count equal to the limit still fits.
        const qint64 count = wizard.cpuCount(), limit = VMResourceLimits::pCoreLimit(host);
        const QColor color = count > limit ? warning : VMVisualStyle::accent();
        // The upper end is held at least one above the minimum, so that the slider never has an
        // empty span: a minimum of 1 and a most of 1 give 1 to 2. The bar's share is divided as a
        // double, 4 of 16 being 0.25 where whole numbers would give 0, and qMax keeps a host count
        // of 0 from dividing by zero.
        return resourceCard({.title = vexoText("Virtual CPU Cores", "Sanal CPU Çekirdeği"),
                             .symbol = "cpu.fill",
                             .color = color,
                             .amount = {count, [&wizard](qint64 value) { wizard.form.chooseCPUCount(value); }},
                             .span = {host.minAllowedCPUCount, qMax(most, host.minAllowedCPUCount + 1)},
                             .quickPicks = VMResourceLimits::cpuQuickOptions(host, hardware),
                             .pickLabel =
                                 [&](qint64 value) {
                                     // With 8 performance cores, a pick of 8 reads "8c (P-Max)"
                                     // and a pick of 4 reads "4c".
                                     return QString::number(value) +
                                            (value == host.performanceCoreCount ? "c (P-Max)" : "c");
                                 },
                             .amountText = processorsText(count),
                             .ofHost = Text("/ " + QString::number(host.hostCPUCount)),
                             .note = processorNote(host, count > limit)},
                            headroomBar(double(count) / qMax(host.hostCPUCount, 1), color));
    });
}

View ramResourceCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& host = wizard.host();
        const qint64 size = *wizard.form.memoryGB;
        // The recommended maximum itself still counts as safe. The result chooses the colour and
        // which of the two notes is shown; it warns but doesn't hold the amount back.
        const bool isSafe = size <= host.recommendedMaxMemoryGB();
        const QColor color = isSafe ? wizardSky : warning;
        // What is left for the host stops at 0: 12 GB of 16 leaves 4, and an amount above the
        // host's memory gives 0 instead of a negative number.
        const QString safe = gigabytesText(host.recommendedMaxMemoryGB()),
                      left = gigabytesText(qMax(host.hostMemoryGB() - size, 0));
        return resourceCard(
            {.title = vexoText("Memory (RAM)", "Bellek (RAM)"),
             .symbol = "memorychip.fill",
             .color = color,
             .amount = {size, [&wizard](qint64 value) { wizard.form.chooseMemoryGB(value); }},
             .span = {1, VMHostFit::mostMemoryGB(host)},
             .quickPicks = VMResourceLimits::ramQuickOptions(host),
             .amountText = gigabytesText(size),
             .unit = "GB",
             .ofHost = Text("/ " + gigabytesText(host.hostMemoryGB())),
             .note = isSafe ? VexoCaption(vexoText("Leaves {0} for the host", "Ana makineye {0} bırakır", {left}))
                            : Text(vexoText("Safe limit ≤{0}", "Güvenli sınır ≤{0}", {safe})).foreground(warning)},
            headroomBar(double(size) / qMax(host.hostMemoryGB(), 1), color));
    });
}

// Nothing is said below 1 GB, which covers a size of zero or a negative one. From 1 to 15 the note
// has the warning colour, from 16 on the quiet one.
View freeStorageNote(qint64 freeGB) {
    if (freeGB < 1) return {};
    const QString free = gigabytesText(freeGB);
    return Text(vexoText("({0} free)", "({0} boş)", {free})).foreground(freeGB > 15 ? textSecondary : warning);
}

View autoExpansionRow(VMCreationFormState& form) {
    // A ceiling that a large disk has pushed up is offered too, so that the picker always shows what holds.
    QList<Choice<qint64>> ceilings;
    // The set sorts the sizes and drops a duplicate when the current ceiling is one of the fixed
    // ones. Sizes below the disk are then left out, as a disk can't grow to less than it has. A
    // disk of 200 with a ceiling of 300 is offered 256, 300, 512 and 1024.
    for (const qint64 size : std::set<qint64>{64, 128, 256, 512, 1024, *form.maxAutoExpandDiskGB})
        if (size >= *form.diskSizeGB) ceilings.append({size, gigabytesText(size)});
    const QString ceiling = vexoText("Max", "Tavan");
    // The ceiling has a meaning just while the disk may grow, so its picker goes away with the
    // toggle.
    return Row(10, {Toggle(vexoText("Auto-Expanding Disk (+32 GB steps at ≥85% full)",
                                    "Otomatik Büyüyen Disk (%85 dolulukta +32 GB kademeli)"),
                           form.autoExpandDisk),
                    Spacer(),
                    when(*form.autoExpandDisk,
                         [&] {
                             return Group(
                                 {VexoCaption(ceiling), PopUp(ceiling, form.maxAutoExpandDiskGB, ceilings).width(92)});
                         })})
        .with(ControlSize::Small)
        .frame({.minHeight = 24});
}

View diskResourceCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        // The shift by 30 turns bytes into whole gigabytes, rounded down: 1.9 becomes 1, and half
        // a gigabyte becomes 0, which shows no note. The quick picks are multiples of 8 between 8
        // and 512, so they agree with the slider's span.
        return resourceCard(
            {.title = vexoText("Sparse Virtual Disk", "İnce Sanal Disk"),
             .symbol = "internaldrive.fill",
             .color = wizardLavender,
             .amount = {*form.diskSizeGB, [&form](qint64 value) { form.chooseDiskSizeGB(value); }},
             .span = {8, 512, 8},
             .quickPicks = {16, 32, 64, 128, 256, 512},
             .amountText = gigabytesText(*form.diskSizeGB),
             .unit = "GB",
             .ofHost = freeStorageNote(wizard.host().storageFreeBytes >> 30)},
            {Divider(borderSubtle), autoExpansionRow(form),
             VexoCaption(
                 vexoText("Thin sparse: starts at ~0 MB on the host's SSD, grows smoothly as guest writes, and "
                          "auto-expands up to your ceiling.",
                          "İnce tahsis: ana makinenin SSD'sinde ~0 MB ile başlar, veri yazıldıkça büyür ve doldukça "
                          "seçtiğiniz tavana kadar kademeli otomatik genişler."))});
    });
}

} // namespace

View workloadTierSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const QString cores = wizard.host().coreTopologyLabel(), memory = gigabytesText(wizard.host().hostMemoryGB());
        // The cards follow allCases, so a new tier gets a card without a change here, provided
        // that title, subtitle and symbolName know it.
        const auto card = [&](VMWorkloadTier tier) { return workloadTierCard(wizard, tier); };
        return wizardSection(
            {.title = vexoText("Workload Profile", "İş Yükü Profili"),
             .subtitle =
                 vexoText("Dynamically scaled to your {0} CPU and {1} Memory.",
                          "Bilgisayarınızın {0} işlemci ve {1} Belleğine göre otomatik ölçeklenir.", {cores, memory})},
            VexoCardGrid(each(Platform::allCases<VMWorkloadTier>(), std::identity(), card), 120, 10));
    });
}

// Not a component itself: each of the three cards is one, so that dragging the memory slider
// needn't rebuild the disk card.
View resourcesSlidersSection(VMCreationWizard& wizard) {
    return Column(12, {cpuResourceCard(wizard), ramResourceCard(wizard), diskResourceCard(wizard)});
}
