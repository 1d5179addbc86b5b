#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/VMActionButton.h"

using namespace UI;
using namespace VexoGlassTokens;

static View pluginChips(VMStudioViewModel& studio, const QUuid& vmID) {
    Views chips;
    for (const auto& [manifest, state, folder] : *studio.plugins().installedPlugins)
        if (chips.size() < 2 && state.isEnabled && state.attachedVMIDs.contains(vmID))
            chips.push_back(Button(VexoBadge(manifest.name.section(u' ', 0, 0), VMVisualStyle::accent(),
                                             {.symbol = manifest.symbolName, .plain = true}),
                                   [&studio] { studio.selectedSection = VMStudioSection::plugins; })
                                .with(plainButton())
                                .tooltip(manifest.name)
                                .key(manifest.id));
    return Group(chips);
}

static Views identityBadges(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    const auto profile = machine.networkConditionProfile;
    return {VMGuestOSBadge(machine.guestOS), VMRunStatePill(shown.status),
            when(machine.isLocked,
                 [] { return VexoBadge(vexoText("Locked", "Kilitli"), warning, {.symbol = "lock.fill"}); }),
            when(profile != VMNetworkConditionProfile::unlimited,
                 [&] { return VexoBadge(facts(profile).shortBadge, colorFromHex(0xB894FF, 1)); }),
            pluginChips(shown.studio, machine.id)};
}

static View identity(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    const View name = Text(machine.name)
                          .font(TextStyle::Title3, QFont::Bold)
                          .foreground(Qt::white)
                          .lineLimit(1)
                          .truncation(Qt::ElideMiddle);
    const Views badges = identityBadges(shown);
    const QString stats =
        QString("%1  ·  %2c / %3 GB / %4 GB  ·  MAC\u00a0%5")
            .arg(machine.distroLabel, QString::number(machine.cpuCount), QString::number(machine.memoryGB),
                 QString::number(machine.diskSizeGB), machine.macAddress);
    return Row(14,
               {VexoTile(facts(machine.guestOS).symbolName, VMVisualStyle::color(machine.guestOS), 48),
                Column(4, Leading,
                       {FirstThatFits({Row(8, {name, Group(badges)}), Column(5, Leading, {name, Flow(8, 4, badges)})}),
                        Text(stats).font(11.5).monospaced().foreground(textSecondary).lineLimit(3)})})
        .frame({.minWidth = 300, .align = Leading}); // the tile and the longest name of a state
}

static View displayButton(const InspectedMachine& shown) {
    const auto display = shown.action(VMMachineAction::openConsole);
    return when(display.isAvailable(),
                [&] { return VexoPrimaryButton(vexoText("Display", "Ekran"), display.symbol(), display); });
}

static View liveButtons(const InspectedMachine& shown) {
    const auto hibernate = shown.action(VMMachineAction::hibernate), close = shown.action(VMMachineAction::close),
               togglePause = shown.action(VMMachineAction::togglePause);
    return Group(
        {displayButton(shown),
         when(hibernate.isAvailable(),
              [&] { return VMActionButton(hibernate, vexoText("Hibernate", "Hazırda Beklet")); }),
         // On a full drive no guest can shut down, and those in a window of QEMU's own have no other such button.
         when(shown.status.state == VMRunState::paused && shown.status.lastErrorMessage,
              [&] {
                  return VMActionButton(shown.action(VMMachineAction::forceStop),
                                        vexoText("Force Off…", "Zorla Kapat…"));
              }),
         VexoSymbolButton(togglePause.symbol(), togglePause.title(), togglePause),
         VexoSymbolButton(close.symbol(), vexoText("Close / Hibernate VM", "VM'i Kapat / Hazırda Beklet"), close)});
}

static View idleButtons(const InspectedMachine& shown) {
    const auto start = shown.action(VMMachineAction::start), discard = shown.action(VMMachineAction::discardMemory);
    return Group(
        {VexoPrimaryButton(start.title(), start.symbol(), start),
         VMActionButton(shown.action(VMMachineAction::startHeadless))
             .tooltip(vexoText("Boot background server VM without GUI window", "Penceresiz arka plan sunucu modu")),
         VMActionButton(shown.action(VMMachineAction::startBurner), "Burner")
             .tooltip(burnerHelp(shown.studio, shown.machine.id)),
         when(discard.isAvailable(), [&] {
             return VexoSymbolButton(discard.symbol(),
                                     vexoText("Discard saved RAM hibernation state", "Kayıtlı RAM durumunu sil"),
                                     discard);
         })});
}

static View runButtons(const InspectedMachine& shown) {
    if (const auto giveUp = shown.action(VMMachineAction::giveUpShutdown); giveUp.isAvailable())
        return Group({displayButton(shown), VMActionButton(giveUp)});
    if (shown.status.isLive()) return liveButtons(shown);
    return when(shown.action(VMMachineAction::start).isAvailable(), [&] { return idleButtons(shown); });
}

static View installProgress(const VMRuntimeStatus& status) {
    if (status.state != VMRunState::installing || !status.installProgress) return {};
    return Column(4, Leading,
                  {ProgressBar(*status.installProgress),
                   VexoCaption(status.consoleStatusMessage.value_or("Installing…")).monospaced()});
}

View headerCard(const InspectedMachine& shown) {
    return VexoCard({VexoSpread(identity(shown), runButtons(shown)), installProgress(shown.status),
                     pendingSetupNotice(shown), connectionsRow(shown)});
}
