// What a person does with their own hands: installing Tor, and routing a guest that the studio can't enter.
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/MissingQEMU.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Network/MachineNetwork.h"
#include "VexoVMCore/Tor/TorPrograms.h"
#include <QTemporaryDir>

// Gives nothing for a machine without a network card or with a bridged one. routeOf() and
// guestWillBoot() take that to mean that the gateway is out of its reach.
std::optional<QString> VMStudioTor::guestGatewayIP(const VMMachineSpec& machine) {
    const auto card = MachineNetwork::card(machine);
    return card && card->bridge.isEmpty() ? MachineNetwork::hostAddress(machine) : std::nullopt;
}

// Only words the reason: routeOf() throws it, guestWillBoot() warns with it.
QString VMStudioTor::whyUnroutable(const VMMachineSpec& machine) {
    return vexoText("'{0}' can't reach the Tor gateway: only machines in the shared (NAT) network do.",
                    "'{0}' Tor ağ geçidine ulaşamaz: yalnızca paylaşımlı (NAT) ağdaki makineler ulaşır.",
                    {machine.name});
}

// Throws for a machine that can't reach the gateway, so calling it doubles as the check. Ports and
// kill switch are those of this moment: a command or script made from the route doesn't follow
// later changes.
TorGuestCommands::Route VMStudioTor::routeOf(const VMMachineSpec& machine) const {
    const auto gateway = guestGatewayIP(machine);
    if (!gateway) throw Platform::Error(whyUnroutable(machine));
    return {*gateway, ports(), studio.settings->torKillSwitchEnabled};
}

// The route is worked out before the clipboard is touched, so a machine that can't be routed
// leaves the clipboard's contents alone. The gateway isn't started here.
Operation VMStudioTor::copyTorEnableCommand(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    studio.desktop.setClipboardText(TorGuestCommands::renderEnableCommand(machine.guestOS, routeOf(machine)));
    co_return {
        vexoText("Copied 1-line Tor OS routing command for '{0}' (paste in VM Terminal).",
                 "'{0}' için tek satır Tor sistem yönlendirme komutu panoya kopyalandı (VM Terminal'ine yapıştırın).",
                 {machine.name})};
}

// The text has a place for the address of the HTTP tunnel, of the SOCKS proxy and of the name server.
static QString withTorEndpoints(const QString& text, const TorGuestCommands::Route& route) {
    // Port 9050, for example, becomes the gateway's IP, a colon and 9050.
    const auto at = [&](quint16 port) { return route.gatewayIP + u':' + QString::number(port); };
    // The order is fixed: %1 is the HTTP tunnel, %2 the SOCKS proxy, %3 the name server. A text
    // passed in needs all three places.
    return text.arg(at(route.ports.httpTunnel), at(route.ports.socks), at(route.ports.dns));
}

// Throws like routeOf(), so whoever shows this line must be ready for a machine outside the shared
// network.
QString VMStudioTor::endpointsLine(const VMMachineSpec& machine) const {
    return withTorEndpoints("HTTP/HTTPS: %1  ·  SOCKS5: %2  ·  Tor DNS: %3", routeOf(machine));
}

// The same three endpoints, one to a line for pasting. Here too routeOf() throws before the
// clipboard changes.
Operation VMStudioTor::copyTorEndpoints(QUuid id) {
    studio.desktop.setClipboardText(
        withTorEndpoints("HTTP/HTTPS Proxy: %1\nSOCKS5 Proxy: %2\nTor DNS: %3", routeOf(studio.requireMachine(id))));
    co_return {vexoText("Copied Tor Gateway proxy endpoints.", "Tor Ağ Geçidi proxy adresleri kopyalandı.")};
}

Operation VMStudioTor::dropTorScriptsToVM(QUuid id) {
    // The result is dropped on purpose; only the exception matters.
    routeOf(studio.requireMachine(id)); // before anything is started for a machine that can't use it
    // The scripts are of use later too, and the one that switches routing off most of all now.
    if (!torGatewayStatus->isRunning) co_await studio.announced(startTorGateway());
    // Fetched anew, as the machine may have been changed or deleted while the gateway was
    // starting.
    co_return co_await sendScripts(studio.requireMachine(id));
}

// Renders the scripts, writes them to a temporary folder in the background and passes their paths
// to the guest transfer. routeByScripts() calls it directly, without starting the gateway here.
// The machine comes by value, since a reference might not outlast the awaits.
Operation VMStudioTor::sendScripts(VMMachineSpec machine) {
    namespace Files = Platform::Files;
    const auto scripts = TorGuestCommands::renderScripts(machine.guestOS, routeOf(machine));
    // Removes itself with its contents when this coroutine ends, also by an exception, so it has
    // to stay a local that outlives the transfer below. The X's are replaced by random characters,
    // which keeps two deliveries at once apart.
    const QTemporaryDir folder(Files::temporary() + "/VexoVM-TorScripts-XXXXXX");
    if (!folder.isValid()) throw Files::Error(Files::temporary(), Platform::systemError(folder.errorString()));
    // The background work gets copies: the scripts, and the folder's path as a string, because a
    // QTemporaryDir can't be copied.
    const QStringList paths = co_await Platform::inBackground([scripts, folder = folder.path()] {
        QStringList written;
        for (const auto& [name, contents] : scripts) {
            written << Files::child(folder, name);
            // Writes to the path just appended, so the list keeps the order of the scripts. They
            // are to be run, hence the execute bits for owner, group and others.
            OwnFiles::replace(written.last(), contents,
                              Files::sharedFile | QFile::ExeOwner | QFile::ExeGroup | QFile::ExeOther);
        }
        return written;
    });
    const Outcome delivery = co_await studio.guests().transferDroppedFilesToGuest(machine.id, paths);
    co_return {vexoText("Sent Enable/Disable Tor scripts to '{0}': ", "'{0}' içine Tor Aç/Kapat betikleri gönderildi: ",
                        {machine.name}) +
               delivery.text};
}

// For a guest that the studio can't enter. It ends with the scripts sent or with Declined, so a
// caller never takes a mere look at the guide for a routed guest.
Operation VMStudioTor::presentTorManualOrConsoleGuide(VMMachineSpec machine, Asker by) {
    // Comes before the alert, whose text says that the command is already on the clipboard. A
    // machine that can't be routed ends here with the exception, before any question.
    const Outcome copied = co_await copyTorEnableCommand(machine.id);
    const TorGuestCommands::Route route = routeOf(machine);
    // Both refer to objects of this coroutine, which last across the question below.
    const QString &name = machine.name, &gateway = route.gatewayIP;
    Platform::Alert alert;
    alert.message =
        vexoText("Tor Gateway Active — Apply Inside '{0}'", "Tor Ağ Geçidi Aktif — '{0}' İçinde Uygula", {name});
    // Filled in two steps: vexoText() puts in {0}, then withTorEndpoints() the %1 to %3. The part
    // with the machine's name is appended after that, so a name containing "%1" stays as it is.
    alert.information = withTorEndpoints(vexoText("VexoVM Tor Gateway is listening at {0}:\n• HTTP/HTTPS Proxy: %1\n• "
                                                  "SOCKS5 Proxy: %2\n• Tor DNS: %3\n\n",
                                                  "VexoVM Tor Ağ Geçidi {0} adresinde aktif:\n• HTTP/HTTPS Vekil: "
                                                  "%1\n• SOCKS5 Vekil: %2\n• Tor DNS: %3\n\n",
                                                  {gateway}),
                                         route) +
                        vexoText("Because '{0}' does not have an active SSH IP yet, the 1-line setup command has been "
                                 "copied to your clipboard. Open Terminal inside the VM and paste it.",
                                 "'{0}' makinesinin aktif SSH IP'si henüz olmadığı için tek satırlık kurulum komutu "
                                 "panoya kopyalandı. VM içinde Terminal'i açıp yapıştırabilirsiniz.",
                                 {name});
    alert.buttons = {{.title = vexoText("OK (Command Copied)", "Tamam (Komut Kopyalandı)"), .cancels = true}};
    // The second button exists only for a running guest, so an answer of 1 below implies that it
    // was running when asked.
    if (studio.status(machine.id).state == VMRunState::running)
        alert.buttons.append({.title = vexoText("Send Script File to VM", "Betik Dosyasını VM'e Gönder")});
    if ((co_await studio.ask(alert, {.machine = machine.id, .by = by, .refusal = copied.text})).button == 1)
        co_return co_await dropTorScriptsToVM(machine.id);
    throw Declined(copied.text); // it isn't routed
}

// Without a transport it is Tor itself that is missing. The Declined is returned, not thrown, and
// it comes back even when the command was copied: the program still has to be installed.
QCoro::Task<Declined> VMStudioTor::presentMissingProgramAlert(std::optional<VMTorBridgeMode> transportOf, Asker by) {
    const QString command = TorPrograms::installHint(transportOf.value_or(VMTorBridgeMode::none));
    Platform::Alert alert;
    // What to say once the command is on the clipboard. Each branch fills it, and it is used only
    // at the very end.
    QString copied;
    if (transportOf) {
        const QString bridges = vexoText(facts(*transportOf).labelEN, facts(*transportOf).labelTR);
        alert.message =
            vexoText("Install Pluggable Transport for {0}", "{0} İçin Köprü Eklentisi Kurulmalı", {bridges});
        alert.information = vexoText("Tor bridges disguise Tor traffic against strict ISP/network firewalls. Install "
                                     "the bridge transport once in Terminal:",
                                     "Tor köprüleri, kısıtlayıcı ağ ve güvenlik duvarlarında Tor trafiğini gizler. "
                                     "Köprü eklentisini Terminal'de bir kez kurmanız yeterlidir:");
        copied =
            vexoText("Copied `{0}` — paste in Terminal, then restart Tor Gateway.",
                     "`{0}` panoya kopyalandı — Terminal'de çalıştırıp Tor Ağ Geçidini yeniden başlatın.", {command});
    } else {
        alert.message = vexoText("Install Tor to Enable VexoVM Tor Gateway", "VexoVM Tor Ağ Geçidi İçin Tor Kurulmalı");
        alert.information = vexoText("VexoVM uses the system's `tor` binary to route your VMs cleanly through Tor with "
                                     "zero sudo. Run this once in Terminal:",
                                     "VexoVM, sanal makinelerinizi sudo gerekmeden Tor üzerinden çıkarmak için `tor` "
                                     "aracını kullanır. Terminal'de bir kez çalıştırmanız yeterlidir:");
        copied =
            vexoText("Copied `{0}` — paste in Terminal, then click Start Tor Gateway again.",
                     "`{0}` kopyalandı — Terminal'de çalıştırıp ardından Tor Ağ Geçidini tekrar başlatın.", {command});
    }
    const bool copies = offerToInstall(alert, command);
    // The refusal names the command too, so that its text alone is enough to go by.
    const auto answer = co_await studio.ask(alert, {.by = by, .refusal = alert.message + ": " + command});
    // The first button stands for copying only if offerToInstall() said so. Otherwise the
    // clipboard stays untouched and the result merely repeats the alert's message.
    if (!copies || answer.button != 0) co_return Declined(alert.message);
    studio.desktop.setClipboardText(command);
    co_return Declined(copied);
}
