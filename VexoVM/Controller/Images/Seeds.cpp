// The discs that set a guest up, and the login that they give it.
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include "VexoVMCore/Provisioning/WindowsUnattendSeedBuilder.h"

using Platform::inBackground;

QCoro::Task<VMStudioImages::FirstBootLogin> VMStudioImages::lookUpFirstBootLogin(FirstBootPasswords (*look)()) {
    // Again where the keyring had none to give: it may be unlocked by now.
    const auto areKept = [this] { return *firstBootLogin && (*firstBootLogin)->passwords.areKept; };
    FirstBootPasswords passwords;
    if (!areKept()) passwords = co_await inBackground(look);
    const QString key = co_await inBackground(CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey);
    if (areKept()) passwords = (*firstBootLogin)->passwords; // perhaps only since
    firstBootLogin = FirstBootLogin{passwords, key};
    co_return **firstBootLogin;
}

QCoro::Task<QString> VMStudioImages::firstBootPassword(QString FirstBootPasswords::*ofGuests) {
    const FirstBootPasswords passwords = (co_await lookUpFirstBootLogin(FirstBootPasswords::loadAndKeep)).passwords;
    if ((passwords.*ofGuests).isEmpty())
        throw Platform::Error(vexoText("The first-boot password can't be read: {0}",
                                       "İlk açılış parolası okunamıyor: {0}", {*passwords.whyNotKept}));
    co_return passwords.*ofGuests;
}

Operation VMStudioImages::saveFirstBootPasswords(FirstBootPasswords passwords) {
    if (passwords.linuxGuests.isEmpty() || passwords.windowsGuests.isEmpty())
        throw Platform::Error(vexoText("A first-boot password can't be empty.", "İlk açılış parolası boş olamaz."));
    const FirstBootLogin login = co_await lookUpFirstBootLogin();
    co_await inBackground(&FirstBootPasswords::save, passwords);
    firstBootLogin = FirstBootLogin{{passwords.linuxGuests, passwords.windowsGuests}, login.sshPublicKey};
    co_return {
        vexoText("Saved the first-boot passwords in the keyring.", "İlk açılış parolaları anahtarlığa kaydedildi.")};
}

VMWindowsUnattendConfig VMStudioImages::windowsPreset() {
    return VexoLanguage::current() == VexoLanguage::tr ? VMWindowsUnattendConfig::turkishPreset()
                                                       : VMWindowsUnattendConfig();
}

Operation VMStudioImages::buildFirstBootSeed(QUuid id) {
    VMMachineSpec machine = studio.requireMachine(id);
    if (!FirstBoot::readsSeed(machine.guestOS, machine.bootMode)) co_return {};
    const auto [passwords, key] = co_await lookUpFirstBootLogin(FirstBootPasswords::loadAndKeep);
    machine = studio.requireMachine(id);
    if (machine.pendingSetup && !machine.pendingSetup->seed) co_return {}; // somebody has made their own meanwhile
    if (machine.guestOS == VMGuestOS::windows)
        co_await buildAndAttachWindowsUnattendISO(
            id, WindowsUnattendSeedBuilder::firstBootConfig(machine, windowsPreset(), passwords.windowsGuests, key));
    else
        co_await buildAndAttachCloudInitISO(id,
                                            CloudInitSeedBuilder::firstBootConfig(machine, passwords.linuxGuests, key));
    if (passwords.whyNotKept)
        studio.warn(vexoText(
            "The keyring can't keep the password of '{0}'. Note it before you quit: Cloud-Init & ISO Lab shows it.",
            "Anahtarlık '{0}' parolasını saklayamıyor. Çıkmadan önce not edin: Cloud-Init & ISO Lab gösterir.",
            {machine.name}));
    co_return {};
}

// A guest that runs, or whose memory is saved, keeps the drives that it has.
QString VMStudioImages::whenDiscAppears(const QUuid& id) const {
    if (!facts(studio.status(id).state).isActive && !studio.runStates.hasSavedMemory(id)) return {};
    return u' ' + vexoText("It appears after the machine has been shut down and started again.",
                           "Disk, makine kapatılıp yeniden başlatıldığında görünür.");
}

Operation VMStudioImages::buildAndAttachCloudInitISO(QUuid id, VMCloudInitConfig config) {
    if (config.password.isEmpty()) config.password = co_await firstBootPassword(&FirstBootPasswords::linuxGuests);
    CloudInitSeedBuilder::check(config);
    const auto busy = studio.work().beBusy();
    const QString path =
        co_await inBackground(CloudInitSeedBuilder::buildSeedISO, id, config,
                              studio.requireMachine(id).bundlePath + u'/' + CloudInitSeedBuilder::fileName);
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.cloudInit = config;
        machine.cloudInitSeedISOPath = path;
        if (machine.pendingSetup) machine.pendingSetup->seed = false; // else the usual one would take its place
        machine.sshUsername = config.username;
        machine.forgetUsedPassword();
    });
    co_await studio.work().stored();
    const QString name = studio.requireMachine(id).name;
    co_return {vexoText("Generated & attached Zero-Touch Cloud-Init ISO (`cidata`) for '{0}'!",
                        "'{0}' için Sıfır-Dokunuş Cloud-Init ISO (`cidata`) üretilip bağlandı!", {name}) +
               whenDiscAppears(id)};
}

Operation VMStudioImages::buildAndAttachWindowsUnattendISO(QUuid id, VMWindowsUnattendConfig config) {
    if (config.password.isEmpty()) config.password = co_await firstBootPassword(&FirstBootPasswords::windowsGuests);
    WindowsUnattendSeedBuilder::check(config);
    const auto busy = studio.work().beBusy();
    const QString path =
        co_await inBackground(WindowsUnattendSeedBuilder::buildUnattendISO, config,
                              studio.requireMachine(id).bundlePath + u'/' + WindowsUnattendSeedBuilder::fileName);
    studio.updateMachine(id, [&](VMMachineSpec& machine) {
        machine.cloudInitSeedISOPath = path;
        if (machine.pendingSetup) machine.pendingSetup->seed = false;
        machine.sshUsername = config.username;
    });
    co_await studio.work().stored();
    const bool isARM64 = studio.requireMachine(id).architecture == VMArchitecture::arm64Native;
    const QString bypassed = config.bypassTPMAndSecureBoot && config.bypassMicrosoftAccountOOBE
                                 ? vexoText(" — TPM/SecureBoot & Microsoft Account checks bypassed",
                                            " — TPM/SecureBoot ve Microsoft Hesabı zorunluluğu atlandı")
                                 : QString();
    co_return {(isARM64 ? vexoText("Generated & attached Windows 11 ARM64 Unattend ISO (`OEMDRV`){0}!",
                                   "Windows 11 ARM64 Katılımsız ISO (`OEMDRV`) üretilip bağlandı{0}!", {bypassed})
                        : vexoText("Generated & attached Windows Unattend ISO (`OEMDRV`){0}!",
                                   "Windows Katılımsız ISO (`OEMDRV`) üretilip bağlandı{0}!", {bypassed})) +
               whenDiscAppears(id)};
}

Operation VMStudioImages::detachCloudInitISO(QUuid id) {
    const QString name = studio.requireMachine(id).name;
    co_await studio.guardMutationAllowed(
        id, {.title = vexoText("Stop '{0}' to Detach Provisioning Seed ISO",
                               "Kurulum Tohum ISO'sunu Ayırmak İçin '{0}' Kapatılmalı", {name}),
             .detail = vexoText("'{0}' must be shut down before detaching its provisioning seed ISO.",
                                "Kurulum tohum ISO'sunu ayırmadan önce '{0}' kapatılmalıdır.", {name})});
    studio.updateMachine(id, [](VMMachineSpec& machine) {
        machine.forgetUsedPassword();
        machine.cloudInitSeedISOPath = std::nullopt;
    });
    co_return {};
}
