#include "VexoVM/Dashboard/VMDashboardOverviewView.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Dashboard/VMFleetCard.h"
#include "VexoVM/Dashboard/VMMemoryTelemetryCard.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

static View metricCard(const QString& icon, const QString& title, const QString& value, const QString& sub,
                       const QColor& tint) {
    return VexoCard(Column(6, Leading,
                           {Row(6, {Symbol(icon).font(12).foreground(tint),
                                    VexoCaption(title).weight(QFont::DemiBold).lineLimit(1).shrinking(0.8)}),
                            Text(value).font(20, QFont::Bold).monospacedDigits(),
                            Text(sub).font(10.5).monospaced().foreground(tint)}));
}

static View metricRow(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const auto number = [](qint64 value) { return QString::number(value); };
        const int running = viewModel.runningCount();
        const QString hostGB = number(viewModel.hostCapabilities->hostMemoryGB()),
                      logicalGB = number(viewModel.totalLogicalSparseDiskGB());
        const View machines =
            metricCard("desktopcomputer", vexoText("Active VMs", "Aktif VM"),
                       number(running) + " / " + number(viewModel.machines->size()),
                       number(viewModel.runStates.savedMemories()) + u' ' + vexoText("hibernated", "hazırda bekleyen"),
                       running > 0 ? success : VMVisualStyle::accent());
        const View memory = metricCard("memorychip.fill", vexoText("VM RAM Allocated", "VM RAM Tahsisi"),
                                       number(viewModel.allocatedRunningRAMGB()) + " GB",
                                       vexoText("of {0} GB", "/ {0} GB", {hostGB}), VMVisualStyle::accent());
        const View disks =
            metricCard("internaldrive.fill", vexoText("Sparse Disk", "Seyrek Disk"),
                       VexoByteFormatter::format(viewModel.totalActualAPFSDiskBytes()),
                       vexoText("out of {0} GB logical", "/ {0} GB mantıksal", {logicalGB}), colorFromHex(0x56F0FF, 1));
        viewModel.portForwardMetrics.all(); // they tell when forwards come and go
        const char* snapshots = viewModel.hostCapabilities->storageSharesBlocks ? " CoW snapshots" : " snapshots";
        const View forwards =
            metricCard("arrow.left.arrow.right.circle.fill", vexoText("Port Forwards & Snaps", "Port & Snapshot"),
                       number(viewModel.runtimeController.portForwardEngine.totalActiveForwardCount()) + " fwd",
                       number(viewModel.totalSnapshotsCount()) + snapshots, colorFromHex(0xB894FF, 1));
        // In pairs, so that a narrow window shows two and two, never three and one.
        return VexoCardGrid({VexoCardGrid({machines, memory}, 120, 12), VexoCardGrid({disks, forwards}, 120, 12)}, 370,
                            12);
    });
}

static View travelModeButton(VMStudioViewModel& viewModel) {
    const bool isOn = viewModel.settings->travelModeEnabled;
    const HostPowerTelemetry& power = *viewModel.hostPower;
    const View label = Row(
        6, {Symbol(isOn               ? "leaf.fill"
                   : power.hasBattery ? "battery.75"
                                      : "bolt.fill")
                .foreground(isOn ? success : VMVisualStyle::accent()),
            Text(isOn ? vexoText("Travel Mode: ON", "Seyahat Modu: AÇIK") : vexoText("Travel Mode", "Seyahat Modu")),
            when(power.hasBattery, [&] {
                return Text(QString::number(power.batteryPercent) + "%")
                    .font(10.5, QFont::Bold)
                    .monospaced()
                    .foreground(power.isOnBatteryPower ? warning : success);
            })});
    return Button(label, [&viewModel, isOn] { viewModel.request(viewModel.setTravelMode(!isOn)); })
        .with(VexoGlassButtonStyle())
        .tooltip(vexoText(
            "Battery Saver: reduces background telemetry frequency and reclaims idle guest RAM via VirtIO Balloon",
            "Pil Tasarrufu: arka plan tarama sıklığını düşürür ve boşta VM RAM'ini ana makineye geri kazandırır"));
}

static View pluginsButton(VMStudioViewModel& viewModel) {
    const qsizetype running = viewModel.plugins().runningPlugins().size();
    const VexoTextValues counts{viewModel.plugins().installedPlugins->size(), VMPluginCatalog::curatedPlugins().size(),
                                running};
    const QString text = running > 0 ? vexoText("{0}/{1} Plugins · {2} live", "{0}/{1} Eklenti · {2} aktif", counts)
                                     : vexoText("{0}/{1} Plugins", "{0}/{1} Eklenti", counts);
    return Button(
               Row(5, {Symbol("puzzlepiece.extension.fill").foreground(running > 0 ? success : VMVisualStyle::accent()),
                       Text(text).font(TextStyle::Caption2, QFont::DemiBold).monospaced()}),
               [&viewModel] { viewModel.selectedSection = VMStudioSection::plugins; })
        .with(VexoGlassButtonStyle())
        .fixedSize();
}

static View quickActionCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel] {
        const QString importVault = vexoText("Import Encrypted Vault (.enc)", "Şifreli Kasa İçe Aktar (.enc)");
        const View actions =
            Flow(10, 8,
                 {travelModeButton(viewModel),
                  VexoButton(vexoText("Reclaim All SSD Space", "Tüm Diskleri Sıkıştır"), "sparkles.rectangle.stack",
                             [&viewModel] { viewModel.request(viewModel.disks().compactAllStoppedMachines()); })
                      .disabled(*viewModel.isBusy),
                  VexoButton(importVault, "lock.doc.fill", [&viewModel] {
                      viewModel.request(viewModel.disks().pickAndImportEncryptedVaultArchive());
                  }).disabled(*viewModel.isBusy)});
        return VexoGlassCard(12, 14, VexoSpread(actions, pluginsButton(viewModel)));
    });
}

View VMDashboardOverviewView(VMStudioViewModel& viewModel) {
    return VexoPage(
        {metricRow(viewModel), quickActionCard(viewModel), VMMemoryTelemetryCard(viewModel), VMFleetCard(viewModel)});
}
