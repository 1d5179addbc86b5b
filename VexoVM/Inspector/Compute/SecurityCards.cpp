#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/VMActionButton.h"

using namespace UI;

static View ownerLockButton(const InspectedMachine& shown) {
    const Action toggle = shown.request(&VMStudioViewModel::toggleVMLock);
    if (shown.machine.isLocked)
        return VexoButton(vexoText("Unlock with Password", "Parola ile Kilidi Aç"), "lock.open.fill", toggle);
    return VexoButton(vexoText("Lock VM (Password)", "VM'i Kilitle (Parola)"), "lock.fill", toggle);
}

static View vaultButton(const InspectedMachine& shown) {
    return VexoButton(vexoText("Encrypted Vault (.enc)", "Şifreli Kasa (.enc)"), "key.fill",
                      shown.request(shown.studio.disks(), &VMStudioDisks::exportEncryptedVaultArchive))
        .tooltip(facts(shown.status.state).isActive
                     ? vexoText("Stop VM first — click for guidance", "Önce VM'i kapatın — rehberlik için tıklayın")
                     : vexoText("Export password-protected AES-256-GCM archive",
                                "Parola korumalı AES-256-GCM arşivi dışa aktar"));
}

static View backupExclusionRow(const InspectedMachine& shown) {
    const auto set = [&studio = shown.studio, id = shown.machine.id](bool excluded) {
        studio.request(studio.setTimeMachineExcluded(excluded, id));
    };
    return VexoSwitchRow(
        vexoText("Exclude VM from Backups (saves backup SSD space)",
                 "Yedeklerden Hariç Tut (yedek diskinden tasarruf)"),
        {shown.machine.excludeFromTimeMachine, set},
        vexoText("Puts CACHEDIR.TAG into its folder. Backup programs that are set to skip cache folders leave it out.",
                 "Klasörüne CACHEDIR.TAG koyar. Önbellek klasörlerini atlayacak şekilde ayarlanan yedekleme "
                 "programları onu yedeklemez."));
}

View proSecurityAndAutomationCard(const InspectedMachine& shown) {
    return VexoTitledCard(
        {.title = vexoText("Pro Security, Backups & Auto-Start", "Pro Koruma, Yedekleme & Otomatik Başlatma"),
         .symbol = "lock.shield.fill",
         .trailing = Group({ownerLockButton(shown), vaultButton(shown)})},
        {backupExclusionRow(shown),
         VexoSwitchRow(vexoText("Auto-Start Service VM on Launch", "VexoVM Açıldığında Otomatik Başlat"),
                       shown.field(&VMMachineSpec::autoStartOnAppLaunch))});
}

View actionsFooterCard(const InspectedMachine& shown) {
    const auto remove = shown.action(VMMachineAction::remove);
    return VexoCard(
        {VexoSpread(Flow(8, 6,
                         {VMActionButton(shown.action(VMMachineAction::revealBundle),
                                         vexoText("Reveal Bundle", "Klasörünü Göster")),
                          VMActionButton(shown.action(VMMachineAction::clone)),
                          VexoButton(vexoText("Export .vexovm.tar.gz", "Arşiv Dışa Aktar"), "archivebox.fill",
                                     shown.request(shown.studio.disks(), &VMStudioDisks::exportPortableArchive))}),
                    Button(Label(remove.title(), remove.symbol()).foreground(VexoGlassTokens::danger), remove,
                           {.role = Role::Destructive})
                        .with(VexoGlassButtonStyle()))});
}
