/*
 * Builds the cards of a plug-in, installed or from the catalogue, out of its manifest and state.
 * Clicks hand operations of VMStudioPlugins to studio.request, apart from the editor, which is
 * opened directly. Settings that need a dialog run as coroutines, which throw Declined when the
 * user backs out and so never reach configure. Handlers copy the identifiers, fields and actions
 * they need, as they run after the card was built, but hold the studio by reference, so it must
 * outlive them.
 */
#include "VexoVM/Plugins/PluginCards.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

QString title(VMPluginCategory category) {
    switch (category) {
    case VMPluginCategory::vpnAndPrivacy: return vexoText("VPN & Privacy", "VPN ve Gizlilik");
    case VMPluginCategory::networking: return vexoText("Networking", "Ağ");
    case VMPluginCategory::databases: return vexoText("Databases", "Veritabanları");
    case VMPluginCategory::devOps: return "DevOps";
    case VMPluginCategory::aiAndTools: return vexoText("AI & Tools", "Yapay Zekâ ve Araçlar");
    case VMPluginCategory::filesAndDesktop: return vexoText("Files & Desktop", "Dosyalar ve Masaüstü");
    // Leaves the switch for the return below, which also serves a value outside the enumeration.
    // Without a default label, a compiler can warn about a new category that is not handled here.
    case VMPluginCategory::custom: break;
    }
    return vexoText("Custom", "Özel");
}

namespace {

View whereItRuns(const VMPluginManifest& manifest) {
    // One action with packages is enough to ask for apt, even if the others have none. A plug-in
    // with a host command and guest actions gets both badges, and one with neither gets an empty
    // group.
    const bool needsApt =
        std::ranges::any_of(manifest.guestActions, [](const auto& action) { return !action.aptPackages.isEmpty(); });
    Views badges;
    if (manifest.hostCommand)
        badges.push_back(VexoBadge(vexoText("On this computer", "Bu bilgisayarda"), textSecondary,
                                   {.symbol = "desktopcomputer", .plain = true}));
    if (!manifest.guestActions.isEmpty())
        badges.push_back(VexoBadge(needsApt ? vexoText("In a guest with apt", "apt olan bir misafirde")
                                            : vexoText("In the guest", "Misafirde"),
                                   textSecondary, {.symbol = "terminal", .plain = true}));
    return Group(badges);
}

View portBadge(VMStudioPlugins& plugins, quint16 port) {
    const bool isOnline = plugins.pluginOnlinePorts.contains(port);
    return VexoBadge("127.0.0.1:" + QString::number(port) + u' ' +
                         (isOnline ? vexoText("ONLINE", "ÇEVRİMİÇİ") : vexoText("OFFLINE", "ÇEVRİMDIŞI")),
                     isOnline ? success : textSecondary, {.dot = true});
}

// Those of this computer, and until a machine has got its own, those that one would get.
View portBadges(VMStudioPlugins& plugins, const VMInstalledPlugin& plugin) {
    // A copy, so the manifest keeps its full list. A guestPort of 0 marks a port of this computer,
    // which stays. The others go once a machine is attached, because attachedMachineRow shows that
    // machine's forwards. With host port 8080 at guest port 0 and 9000 at 80, both show before
    // attaching and 8080 alone after.
    QList<VMPluginPortSpec> ports = plugin.manifest.portForwards;
    if (!plugin.state.attachedVMIDs.isEmpty()) ports.removeIf([](const auto& port) { return port.guestPort != 0; });
    return Group(each(ports, &VMPluginPortSpec::hostPort,
                      [&](const VMPluginPortSpec& port) { return portBadge(plugins, port.hostPort); }));
}

// id and field are taken by value, since a coroutine's reference parameters could dangle while the
// dialog is open. A cancelled choice throws before configure and so leaves the setting as it was.
// Of several files, the first is used.
Operation choosePluginFile(VMStudioViewModel& studio, QString id, VMPluginConfigField field) {
    const QStringList chosen = co_await studio.desktop.chooseFiles({});
    if (chosen.isEmpty()) throw Declined();
    co_return co_await studio.plugins().configure(id, field, chosen.first());
}

Operation askForPluginValue(VMStudioViewModel& studio, QString id, VMPluginConfigField field, QString old) {
    // A secret's field opens masked and empty, so the old value is not put into the dialog.
    const bool isSecret = field.kind == VMPluginConfigField::Kind::secret;
    const Platform::AlertAnswer answer =
        co_await studio.ask({.message = field.label(),
                             .information = vexoText("It applies from the next start or action on.",
                                                     "Sonraki başlatma veya eylemden itibaren geçerlidir."),
                             .buttons = {{.title = vexoText("Save", "Kaydet"), .isDefault = true},
                                         {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}},
                             .field = Platform::Alert::Field{.text = isSecret ? QString() : old, .masked = isSecret}},
                            {});
    // Button 0 is Save, the first in the list above. An empty answer for a secret counts as
    // backing out, because its field opened empty and saving it untouched would replace the secret
    // with nothing. For other kinds an empty text is passed on as the new value.
    if (answer.button != 0 || (isSecret && answer.text.isEmpty())) throw Declined();
    co_return co_await studio.plugins().configure(id, field, answer.text);
}

View settingRow(VMStudioViewModel& studio, const VMInstalledPlugin& plugin, const VMPluginConfigField& field) {
    using enum VMPluginConfigField::Kind;
    // The default counts when the key is absent; a value stored as empty stays empty.
    const QString id = plugin.manifest.id, value = plugin.state.configValues.value(field.key, field.defaultValue);
    const auto change = [&studio, id, field, value] {
        studio.request(field.kind == file ? choosePluginFile(studio, id, field)
                                          : askForPluginValue(studio, id, field, value));
    };
    const auto copy = [&] {
        return VexoButton(vexoText("Copy", "Kopyala"), "doc.on.doc",
                          [&studio, id, field] { studio.request(studio.plugins().copySecret(id, field)); });
    };
    // The order of the tests matters: first a file without a path, then whatever is not a secret,
    // which shows its value. What remains is a secret, and its row tells where it is kept instead
    // of what it is.
    const QString detail = field.kind == file && value.isEmpty() ? vexoText("None chosen yet", "Henüz seçilmedi")
                           : field.kind != secret                ? value
                           : field.isGenerated                   ? vexoText("Made for you, and kept in the keyring",
                                                                            "Sizin için üretilir ve anahtarlıkta saklanır")
                                               : vexoText("Kept in the keyring", "Anahtarlıkta saklanır");
    return VexoLabelledRow(
        field.label(),
        Row(6, {when(field.kind == secret, copy), VexoButton(vexoText("Change…", "Değiştir…"), "pencil", change)}),
        detail);
}

// What the plug-in's last action in this guest printed, or the one under way prints.
View lastOutput(VMStudioViewModel& studio, const QString& id, const QUuid& vmID) {
    // A line from the plug-ins' controller goes before the log, so that progress is not hidden
    // behind the output of an earlier run.
    if (const QString line = studio.plugins().latestLine(id, vmID); !line.isEmpty())
        return VexoWell(VexoCode(line), {.dark = true});
    // A plug-in's commands are recognised by a trailing " # " and its identifier. The separator
    // keeps "vpn" from matching a command that ends in " # my-vpn". The first match is taken, so
    // the log must have its newest result first. A match without output gives an empty view and
    // not an older run's text.
    for (const VMGuestExecResult& result : studio.guests().guestExecLogs.value(vmID))
        if (result.command.endsWith(" # " + id)) {
            static const QRegularExpression lineEnd("[\r\n]"); // apt draws its progress with returns
            // Standard error is put after all of standard output, so it is what the tail keeps
            // first. Splitting at returns too makes "10%\r20%\n" two lines.
            const QStringList lines = (result.standardOutput + result.standardError).split(lineEnd, Qt::SkipEmptyParts);
            // last needs a count within the list, hence qMin. Of twelve lines the last eight are
            // kept, and of their text at most the final 2000 characters.
            const QString end = lines.last(qMin(lines.size(), 8)).join(u'\n').right(2000);
            return end.isEmpty() ? View() : VexoWell(VexoCode(end), {.dark = true});
        }
    return {};
}

View attachedMachineRow(VMStudioViewModel& studio, const VMInstalledPlugin& plugin, const VMMachineSpec& machine) {
    const VMPluginManifest& manifest = plugin.manifest;
    const QString id = manifest.id;
    const QUuid vmID = machine.id;
    const VMRuntimeStatus status = studio.status(vmID);
    Views buttons;
    // Busy is asked for this action on this machine. The actions need a running guest and are
    // disabled in any other state, while Detach below is not tied to the state.
    for (const VMPluginGuestAction& action : manifest.guestActions)
        buttons.push_back(VexoBusyButton(pluginText(action.titleEN, action.titleTR), "play.fill",
                                         {.busy = studio.plugins().isUnderWay(id, action, vmID)},
                                         [&studio, id, action, vmID] {
                                             studio.request(studio.plugins().runGuestAction(id, action, vmID));
                                         })
                              .disabled(status.state != VMRunState::running));
    buttons.push_back(VexoSymbolButton("minus.circle", vexoText("Detach", "Ayır"), danger,
                                       [&studio, id, vmID] { studio.request(studio.plugins().detach(id, vmID)); }));
    const View name =
        Row(8, {Symbol(facts(machine.guestOS).symbolName).foreground(VMVisualStyle::color(machine.guestOS)),
                Text(machine.name).font(12.5, QFont::DemiBold).lineLimit(1).truncation(Qt::ElideMiddle),
                VMRunStatePill(status).fixedSize()});
    // These are the forwards that lead to this machine, the counterpart of the ports that
    // portBadges drops once something is attached.
    const QList<VMPortForwardRule> forwards = studio.plugins().forwardsTo(plugin, vmID);
    const View ports = when(!forwards.isEmpty(), [&] {
        return Flow(6, 6, {each(forwards, &VMPortForwardRule::id, [&](const VMPortForwardRule& rule) {
                        return portBadge(studio.plugins(), rule.hostPort);
                    })});
    });
    return VexoWell(Column(8, Leading, {VexoSpread(name, Row(6, buttons)), ports, lastOutput(studio, id, vmID)}));
}

View pluginButtons(VMStudioViewModel& studio, const VMInstalledPlugin& plugin, bool isRunning) {
    const VMPluginManifest& manifest = plugin.manifest;
    const QString id = manifest.id;
    const QList<QUuid> attached = plugin.state.attachedVMIDs;
    const auto machines = [&studio, id, attached] {
        MenuItems items;
        // Attached machines stay in the menu, checked and disabled; detaching is done from the
        // machine's own row.
        for (const VMMachineSpec& machine : *studio.machines)
            items.append(
                {.title = machine.name,
                 .action = [&studio, id, vmID = machine.id] { studio.request(studio.plugins().attach(id, vmID)); },
                 .checked = attached.contains(machine.id),
                 .enabled = !attached.contains(machine.id)});
        return items;
    };
    const auto start = [&studio, id, attached] {
        // An attached machine, one that runs before others; else the one that is selected.
        const auto live =
            std::ranges::find_if(attached, [&](const QUuid& vmID) { return studio.status(vmID).isLive(); });
        std::optional<QUuid> target;
        if (!attached.isEmpty())
            target = live != attached.end() ? *live : attached.first();
        else if (const auto selected = studio.selectedMachine())
            target = selected->id;
        studio.request(studio.plugins().startHostPluginDaemon(id, target));
    };
    Views buttons{MenuButton(vexoText("Attach to VM", "VM'e Bağla"), "plus", machines)
                      .with(VexoGlassButtonStyle())
                      .disabled(studio.machines->isEmpty())};
    // Running is tested first, so Stop and Start never show together. A plug-in that is not
    // running and has no host command gets neither.
    if (isRunning)
        buttons.push_back(VexoButton(vexoText("Stop Daemon", "Servisi Durdur"), "stop.fill",
                                     [&studio, id] { studio.request(studio.plugins().stopHostPluginDaemon(id)); }));
    else if (manifest.hostCommand)
        buttons.push_back(VexoBusyButton(vexoText("Start Daemon", "Servisi Başlat"), "play.fill",
                                         {.busy = studio.plugins().isStarting(id)}, start));
    if (manifest.webUIURL)
        buttons.push_back(VexoButton(vexoText("Open Web UI", "Web UI Aç"), "safari",
                                     [&studio, id] { studio.request(studio.plugins().openWebUI(id)); }));
    buttons.push_back(VexoButton(vexoText("Edit…", "Düzenle…"), "pencil",
                                 [&studio, manifest] { studio.plugins().presentVisualPluginEditor(manifest); }));
    return Flow(7, 7, buttons);
}

} // namespace

View InstalledPluginCard(VMStudioViewModel& studio, const VMInstalledPlugin& plugin) {
    // The plug-in is captured by value, since the caller's reference may not last until the
    // Component runs.
    return Component([&studio, plugin] {
        VMStudioPlugins& plugins = studio.plugins();
        const VMPluginManifest& manifest = plugin.manifest;
        const QString id = manifest.id;
        const VMPluginRuntimeStatus status = plugins.pluginRuntimeStatuses.value(id);
        // Makes a switch's binding from its present value and the member function that sets it.
        // The inner handler copies id and set, because it outlives the locals of this run.
        const auto setting = [&](bool value, Operation (VMStudioPlugins::*set)(QString, bool)) {
            return Binding<bool>(value,
                                 [&studio, id, set](bool on) { studio.request((studio.plugins().*set)(id, on)); });
        };
        Views rows{
            Flow(6, 6,
                 {whereItRuns(manifest), portBadges(plugins, plugin),
                  when(!plugin.isTrusted(),
                       [] {
                           return VexoBadge(vexoText("Not trusted yet", "Henüz güvenilir değil"), warning,
                                            {.symbol = "exclamationmark.triangle.fill", .plain = true});
                       })}),
            when(!status.problem.isEmpty(), [&] { return VexoNotice(status.problem, danger); }),
            VexoSwitchRow(vexoText("Enabled", "Etkin"), setting(plugin.state.isEnabled, &VMStudioPlugins::setEnabled))};
        if (manifest.hostCommand)
            rows.push_back(
                VexoSwitchRow(vexoText("Start and stop with its machine", "Makinesiyle birlikte başlat ve durdur"),
                              setting(plugin.state.autoStart, &VMStudioPlugins::setAutoStart)));
        for (const VMPluginConfigField& field : manifest.configFields)
            rows.push_back(settingRow(studio, plugin, field));
        // An identifier whose machine is not found gets no row. As the number of rows varies, the
        // machine rows are keyed by identifier and the buttons after them by a fixed name.
        for (const QUuid& vmID : plugin.state.attachedVMIDs)
            if (const auto machine = studio.machine(vmID))
                rows.push_back(attachedMachineRow(studio, plugin, *machine).key(vmID.toString()));
        rows.push_back(pluginButtons(studio, plugin, status.isRunning).key("buttons"));
        const View trailing =
            Row(8, {when(status.isRunning, [] { return VexoBadge("LIVE", success, {.dot = true}); }),
                    VexoSymbolButton("trash", vexoText("Remove Plugin", "Eklentiyi Kaldır"), danger,
                                     [&studio, id] { studio.request(studio.plugins().removePlugin(id)); })});
        return VexoTitledCard({.title = manifest.name,
                               .symbol = manifest.symbolName,
                               .subtitle = manifest.summary(),
                               .trailing = trailing},
                              rows);
    });
}

View CatalogPluginCard(VMStudioViewModel& studio, const VMPluginManifest& manifest) {
    return Component([&studio, manifest] {
        // What is installed under its identifier may have been edited, or be somebody else's.
        const auto installed = studio.plugins().find(manifest.id);
        // Serves both Plug In and Restore, so installCatalogPlugin is also called for an
        // identifier that is already installed.
        const auto install = [&studio, id = manifest.id] { studio.request(studio.plugins().installCatalogPlugin(id)); };
        // The whole manifest is compared, so a single differing field is enough to offer Restore
        // in place of the badge.
        const View plug = !installed ? VexoButton(vexoText("Plug In", "Tak"), "plus", install)
                          : installed->manifest == manifest
                              ? VexoBadge("PLUGGED", success, {.symbol = "checkmark"})
                              : VexoButton(vexoText("Restore…", "Geri Yükle…"), "arrow.uturn.backward.circle", install);
        return VexoTitledCard({.title = manifest.name,
                               .symbol = manifest.symbolName,
                               .subtitle = manifest.summary(),
                               .trailing = plug.fixedSize().height(28)},
                              {Row(6, {whereItRuns(manifest)})});
    });
}
