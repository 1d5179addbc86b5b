// How the agent gets into a guest, and the doors of the bridge for those without one.
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/OpenFolder.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/Tools/VMWindowsGuestToolsISOBuilder.h"
#include "VexoVMCore/Network/MachineNetwork.h"

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

VMStudioGuests::Agent VMStudioGuests::agentFor(const VMMachineSpec& machine) {
    const quint16 port = guestDropBridge.startIfNeeded();
    if (!port)
        throw Platform::Error(vexoText("The drop bridge found no port to listen on.",
                                       "Dosya köprüsü dinleyebileceği bir port bulamadı."));
    return {port, guestDropBridge.token(machine.id, machine.name), machine.name,
            MachineNetwork::hostAddress(machine).value_or(QString())};
}

Operation VMStudioGuests::mountWindowsGuestToolsISO(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const VMRuntimeStatus status = studio.status(id);
    if (machine.guestOS == VMGuestOS::bsd || machine.guestOS == VMGuestOS::android)
        throw Platform::Error(vexoText("VexoTools doesn't run in '{0}': open the Browser Drop Portal there.",
                                       "VexoTools '{0}' içinde çalışmaz: orada Tarayıcı Drop Portal'ı açın.",
                                       {machine.name}));
    if (machine.guestOS == VMGuestOS::linux && status.state == VMRunState::running && status.guestIPAddress)
        co_return co_await installToolsOverSSH(machine);
    co_return co_await attachToolsDisc(machine);
}

Operation VMStudioGuests::installToolsOverSSH(VMMachineSpec machine) {
    const QString& name = machine.name;
    const Agent agent = agentFor(machine);
    const auto install = VMWindowsGuestToolsISOBuilder::renderUnixSSHOneClickInstallCommand(agent);
    const QString installing = vexoText(
        "Installing VexoTools Agent inside Linux '{0}' over SSH — Desktop Drop & Two-Way Sync will go live in seconds!",
        "'{0}' Linux makinesine SSH ile VexoTools kuruluyor — Masaüstü sürükle-bırak saniyeler içinde aktif olacak!",
        {name});
    co_await runToSuccess(
        machine.id, {.text = install.command, .input = install.input, .secretsToMask = {agent.token}, .patience = 15s},
        installing);
    const auto progress = studio.work().showProgress(installing, machine.id);
    guestDropBridge.forgetAgent(machine.id); // the one that was replaced proves nothing
    if (!co_await Platform::until(*this, 60s, [&] { return guestDropBridge.isAgentConnected(machine.id); }))
        throw Platform::Error(vexoText(
            "VexoTools was installed in '{0}' but doesn't reach this computer. It needs python3 and curl there.",
            "VexoTools '{0}' içine kuruldu ancak bu bilgisayara ulaşamıyor. Orada python3 ve curl gerekir.", {name}));
    co_return {vexoText("VexoTools Agent is active in '{0}'.", "VexoTools Aracısı '{0}' içinde etkin.", {name})};
}

static QString toolsInstallerFor(VMGuestOS system) {
    if (system == VMGuestOS::windows) return "Install-VexoTools.bat";
    return system == VMGuestOS::macOS ? "Install-VexoTools-macOS.command" : "install-vexotools-linux.sh";
}

Operation VMStudioGuests::attachToolsDisc(VMMachineSpec machine) {
    const QUuid id = machine.id;
    const QString name = machine.name, installer = toolsInstallerFor(machine.guestOS);
    const QString disc = machine.bundlePath + "/VexoTools-Universal.iso";
    co_await Platform::inBackground(VMWindowsGuestToolsISOBuilder::buildVexoToolsISO, agentFor(machine), disc);
    if (studio.action(VMMachineAction::hotPlugISO, id).isAvailable()) {
        co_await studio.engine(id).attachHotPlugISO(id, disc, VMEngine::Disc::ours);
        co_return {vexoText("Mounted VEXOTOOLS drive inside '{0}'! Open VEXOTOOLS → run {1}.",
                            "'{0}' içine VEXOTOOLS sürücüsü takıldı! VEXOTOOLS → {1} dosyasını çalıştırın.",
                            {name, installer})};
    }

    const VMMachineSpec current = studio.requireMachine(id);
    const QString seed = current.cloudInitSeedISOPath.value_or(QString());
    // Without that, a new guest would come up with no login, and Windows Setup without its answers.
    if (!seed.isEmpty() && seed != disc && !current.lastBootedAt)
        throw Declined(vexoText("'{0}' isn't running.", "'{0}' çalışmıyor.", {name}));
    studio.updateMachine(id, [&](VMMachineSpec& machine) { machine.cloudInitSeedISOPath = disc; });
    QString text =
        vexoText(
            "Attached VexoTools-Universal.iso as CD-ROM on '{0}' — boot VM and run {1}!",
            "VexoTools-Universal.iso '{0}' makinesine CD-ROM olarak takıldı — VM açılınca {1} dosyasını çalıştırın!",
            {name, installer}) +
        studio.images().whenDiscAppears(id);
    if (const QString file = QFileInfo(seed).fileName(); !seed.isEmpty() && seed != disc)
        text += u' ' + vexoText("It takes the place of {0}.", "{0} diskinin yerini alır.", {file});
    co_return {text};
}

Operation VMStudioGuests::copyGuestDropPortalURL(QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    const Agent agent = agentFor(machine);
    if (agent.hostAddress.isEmpty())
        throw Platform::Error(vexoText("'{0}' has no network that leads to this computer.",
                                       "'{0}' makinesinin bu bilgisayara ulaşan bir ağı yok.", {machine.name}));
    const QString address = u"http://%1:%2/v1/web?token="_s.arg(agent.hostAddress).arg(agent.bridgePort);
    studio.desktop.setClipboardText(address + agent.token, true);
    const QString copied =
        vexoText("Copied Browser Drop Portal URL (open in VM browser: http://{0}:{1}/v1/web?token=••••).",
                 "Tarayıcı Drop Portal adresi kopyalandı (VM tarayıcısında açın: http://{0}:{1}/v1/web?token=••••).",
                 {agent.hostAddress, agent.bridgePort});
    if (!studio.abilities(machine).consoleWindow) co_return {copied};
    co_return {copied + u' ' +
               vexoText("Being secret, it can't be pasted there: use 'Type Clipboard Text'.",
                        "Gizli olduğu için oraya yapıştırılamaz: 'Pano Metnini Yaz' kullanın.")};
}

Operation VMStudioGuests::revealGuestDownloadsFolder(QUuid id) {
    const QString folder = guestDropBridge.receivedFolder(studio.requireMachine(id).name);
    co_await Platform::inBackground(Platform::Files::makeFolder, folder);
    co_return openFolder(studio.desktop, folder);
}
