/*
 * Shows how full the primary disk is on the host, where it is stored, how it may grow and how it
 * hands space back. `primaryDiskCard` reads the allocated bytes once and passes them to the title
 * and the usage bar, while the other rows work from `shown`. Switches and the ceiling picker write
 * to the machine's spec through bindings made by `shown`; the buttons start operations of the disk
 * and guest controllers. The spec's rule that the ceiling is not below the disk size is kept by
 * both writers here.
 */
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include <set>

using namespace UI;
using namespace VexoGlassTokens;

// Sets two different sizes side by side: `allocated` is what the disk takes up on the host, in
// bytes, and `diskSizeGB` is the capacity the guest sees. The AUTO-GROW badge names the ceiling
// and appears only with auto-expand on.
static VexoTitle primaryDiskTitle(const VMMachineSpec& machine, qint64 allocated) {
    const QString bus = machine.diskBusName();
    const QString sizes =
        QString("%1 SSD / %2 GB thin").arg(VexoByteFormatter::format(allocated)).arg(machine.diskSizeGB);
    return {.title = vexoText("Primary Disk (`disk.img` · {0})", "Birincil Disk (`disk.img` · {0})", {bus}),
            .symbol = "internaldrive.fill",
            .trailing = Group({when(machine.autoExpandDisk,
                                    [&] {
                                        return VexoBadge(vexoText("AUTO-GROW → {0} GB", "OTO-BÜYÜME → {0} GB",
                                                                  {QString::number(machine.maxAutoExpandDiskGB)}),
                                                         success);
                                    }),
                               VexoCaption(sizes).monospaced()})};
}

static View primaryDiskUsage(const VMMachineSpec& machine, qint64 allocated) {
    // Shifting by 30 turns GB into bytes, which needs a 64-bit size. With 64 GB and 17179869184
    // bytes allocated the fraction is 0.25. The clamp keeps the bar and the percentage within 100
    // when the file takes more room than the nominal capacity.
    const double fraction = std::clamp(double(allocated) / double(machine.diskSizeGB << 30), 0.0, 1.0);
    // Rounded for the text alone: 0.846 reads as 85%, while the bar compares the exact fraction
    // with 0.85 and keeps its accent colour. The arguments are numbered because the Turkish
    // sentence names the size before the percentage.
    const QString percent = QString::number(qRound(fraction * 100)), size = QString::number(machine.diskSizeGB);
    return Column(
        5, Leading,
        {ProgressBar(fraction).tint(fraction >= 0.85 ? warning : VMVisualStyle::accent()),
         VexoCaption(vexoText(
             "The thin disk starts at ~0 MB and grows only as guest writes data ({0}% of {1} GB).",
             "İnce disk ~0 MB ile başlar, yalnızca veri yazıldıkça büyür ({1} GB kapasitenin %{0}'i kullanılıyor).",
             {percent, size}))});
}

// People copy machines to another drive, and must see which of the two goes on.
static View placeRow(const VMMachineSpec& machine) {
    // Cutting the middle leaves both the drive and the bundle's own name in sight; the tooltip has
    // the whole path.
    return VexoSpread(
        VexoCaption(vexoText("Stored in", "Konumu")),
        VexoCode(machine.bundlePath).lineLimit(1).truncation(Qt::ElideMiddle).tooltip(machine.bundlePath));
}

// Offers ceilings the disk can still grow to, plus the current one.
static View expansionCeilingRow(const InspectedMachine& shown) {
    // A stored ceiling below the disk size is shown as the disk size, so the picker does not start
    // on a value that the filter below drops.
    const qint64 size = shown.machine.diskSizeGB, ceiling = qMax(size, shown.machine.maxAutoExpandDiskGB);
    QList<Choice<qint64>> choices;
    // The set sorts the values and merges a ceiling that equals a standard step. A 200 GB disk
    // with a ceiling of 300 gets 256, 300, 512 and 1024; with a ceiling of 100 it gets 200, 256,
    // 512 and 1024.
    for (const qint64 choice : std::set<qint64>{64, 128, 256, 512, 1024, ceiling})
        if (choice >= size) choices.append({choice, QString("%1 GB").arg(choice)});
    // Compares with the size in the spec it is handed, not with the one captured for display, so
    // the rule holds for the spec being written.
    const auto write = [](VMMachineSpec& machine, qint64 chosen) {
        machine.maxAutoExpandDiskGB = qMax(machine.diskSizeGB, chosen);
    };
    return VexoPickerRow(vexoText("Max Ceiling", "Üst Sınır"), shown.derived(ceiling, write), choices)
        .with(ControlSize::Small);
}

// The ceiling picker is added beneath the switch only while auto-expand is on.
static View autoExpandRow(const InspectedMachine& shown) {
    const auto write = [](VMMachineSpec& machine, bool on) {
        machine.autoExpandDisk = on;
        // Repairs a ceiling that is too low, whichever way the switch goes. A 64 GB disk with a
        // ceiling of 0 gets 256, a 512 GB disk with 256 gets 512, and a 64 GB disk with 128 keeps
        // it. `qMax` is given its type because the literal is an int.
        if (machine.maxAutoExpandDiskGB < machine.diskSizeGB)
            machine.maxAutoExpandDiskGB = qMax<qint64>(machine.diskSizeGB, 256);
    };
    return VexoWell(Column(8, {VexoSwitchRow(vexoText("Auto-Expand (+32 GB step when ≥85% full on boot)",
                                                      "Otomatik Kademeli Büyütme (%85 dolunca +32 GB ekle)"),
                                             shown.derived(shown.machine.autoExpandDisk, write)),
                               when(shown.machine.autoExpandDisk, [&] { return expansionCeilingRow(shown); })}));
}

// The switch edits a field of the spec, whereas the badge follows `autoCompactingVMIDs`, so it can
// show even after the switch is turned off.
static View autoTrimRow(const InspectedMachine& shown) {
    const auto reclaiming = [] {
        return VexoBadge(
            Group({Spinner().with(ControlSize::Mini), Text(vexoText("Reclaiming SSD…", "SSD Temizleniyor…"))}),
            success);
    };
    return VexoWell(
        Column(8, Leading,
               {VexoSwitchRow(vexoText("Auto-Trim (`fstrim`) & Reclaim SSD Space on Shutdown (hole punching)",
                                       "Kapanışta Otomatik SSD Temizliği (`fstrim` + boş blokları bırakma)"),
                              shown.field(&VMMachineSpec::autoReclaimSSDOnShutdown)),
                when(shown.studio.autoCompactingVMIDs.contains(shown.machine.id), reclaiming)}));
}

// The buttons work in pairs. Adding GB enlarges the virtual disk, and growing the partition then
// lets the guest use the new space. Trimming in the guest frees blocks, which reclaiming then
// gives back to the host. Reclaiming is the one button disabled while the studio is busy. Import
// stays clickable without qemu-img, since the click then leads to the install command; just its
// tooltip changes.
static View primaryDiskActions(const InspectedMachine& shown) {
    VMStudioViewModel& studio = shown.studio;
    const QUuid id = shown.machine.id;
    // Called while the row is being built, so capturing by reference is enough here. The number is
    // an amount to add, not a new total.
    const auto expand = [&](qint64 addGB) {
        return VexoButton(QString("+%1 GB").arg(addGB), {},
                          shown.request(shown.studio.disks(), &VMStudioDisks::expandPrimaryDisk, addGB));
    };
    return Flow(
        8, 6,
        {expand(16), expand(32), expand(64),
         VexoButton(vexoText("Grow Guest Partition", "VM Bölümünü Genişlet"), "arrow.up.left.and.arrow.down.right",
                    [&studio, id] { studio.request(studio.guests().growGuestRootPartition(id)); })
             .tooltip(vexoText("Expands the guest OS root partition & filesystem (growpart/resize2fs/APFS/NTFS) into "
                               "newly added disk space",
                               "Yeni eklenen sanal disk alanını VM işletim sisteminin kök bölümüne anında dahil eder "
                               "(growpart/resize2fs/APFS/NTFS)")),
         VexoButton(vexoText("Trim Guest (`fstrim`)", "Blokları Temizle (`fstrim`)"), "scissors",
                    [&studio, id] { studio.request(studio.guests().trimGuestDiskNow(id)); })
             .tooltip(vexoText(
                 "Runs fstrim/ReTrim inside the running guest so that hole punching can reclaim maximum host SSD space",
                 "Çalışan VM içinde fstrim/ReTrim çalıştırır; bırakılan boş bloklarla ana makinede maksimum SSD alanı "
                 "geri "
                 "kazanımını hazırlar")),
         VexoPrimaryButton(vexoText("Reclaim SSD Space", "SSD Alanı Geri Kazan"), "arrow.down.right.and.arrow.up.left",
                           shown.request(shown.studio.disks(), &VMStudioDisks::compactPrimaryDisk, Asker::person))
             .tooltip(vexoText("Punch zeroed blocks back into sparse holes to reclaim host SSD space",
                               "Sıfırlanmış blokları seyrek boşluklara çevirip ana makinenin SSD alanını geri kazan"))
             .disabled(*studio.isBusy),
         VexoButton(vexoText("Import QCOW2/VHDX…", "QCOW2/VHDX İçe Aktar…"), "square.and.arrow.down",
                    shown.request(shown.studio.disks(), &VMStudioDisks::importAndConvertExternalDisk))
             .tooltip(studio.hostCapabilities->qemuImgPath
                          ? vexoText("Convert & import .qcow2, .vhdx, .vmdk or .vdi image",
                                     ".qcow2, .vhdx, .vmdk veya .vdi disk imajını dönüştürüp içe aktar")
                          : vexoText("Requires qemu-img (click for 1-click install command)",
                                     "qemu-img gerektirir (kurulum komutu için tıklayın)"))});
}

View primaryDiskCard(const InspectedMachine& shown) {
    // Read once, so that the size in the title and the fill of the bar rest on the same number.
    const qint64 allocated = shown.studio.cachedPrimaryDiskBytes.value(shown.machine.id);
    return VexoTitledCard(primaryDiskTitle(shown.machine, allocated),
                          {primaryDiskUsage(shown.machine, allocated), placeRow(shown.machine), autoExpandRow(shown),
                           autoTrimRow(shown), primaryDiskActions(shown)});
}
