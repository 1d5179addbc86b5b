// What stands between a person and an operation that would hurt a machine.
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Host/HostStorageHealth.h"
#include "VexoVMCore/Host/HostVirtualizationProbe.h"

// Gives true only if the caller may go ahead with its change now. On false the caller just stops,
// as the banners and questions here have told the person what is needed. An unknown machine gives
// false without a word.
QCoro::Task<bool> VMStudioViewModel::guardMutationAllowed(QUuid id, MutationGuard guard) {
    // Taken before the first wait. The studio may be gone after any co_await, so the token is
    // checked before a member is touched again.
    const auto alive = m->lifetime.token();
    errorBanner = std::nullopt;
    const auto machine = this->machine(id);
    if (!machine) co_return false;
    const QString name = machine->name, detail = vexoText(guard.detailEN, guard.detailTR);
    if (guard.blockHibernated && !facts(status(id).state).isActive) {
        // Its files decide: right after the launch they may not have been looked at.
        const auto look = [machine = *machine] { return machine.hasHibernatedState(); };
        // The look works on its own copy of the machine, so the background thread shares no data
        // with the studio. The answer then corrects the set of hibernated machines in either
        // direction.
        const bool isHibernated = co_await Platform::inBackground(look);
        if (!alive) co_return false;
        if (isHibernated)
            hibernatedVMIDs.insert(id);
        else
            hibernatedVMIDs.remove(id);
    }
    // Read only now, since the machine may have been started during the look at its files.
    const VMRunState state = status(id).state;
    Platform::Alert alert;

    if (facts(state).isActive) {
        errorBanner = detail;
        alert.message = vexoText("Stop '" + name + "' to " + guard.actionTitleEN,
                                 guard.actionTitleTR + " İçin '" + name + "' Kapatılmalı");
        alert.information = detail;
        alert.buttons = {{.title = vexoText("OK", "Tamam"), .cancels = true, .isDefault = true}};
        // Only a running or paused machine is offered the shutdown; other active states get
        // nothing but OK. The button is appended, so OK stays 0 and the shutdown is 1, which the
        // answer below relies on.
        if (state == VMRunState::running || state == VMRunState::paused)
            alert.buttons.append({.title = vexoText("Shut Down VM", "VM'i Düzenli Kapat")});
        desktop.activate();
        const Platform::AlertAnswer answer = co_await desktop.ask(alert);
        if (alive && answer.button == 1) co_await gracefulShutdown(id);
        // False even after a shutdown was requested: the change isn't carried out on its own and
        // has to be asked for again.
        co_return false;
    }
    // A guard that doesn't block hibernation lets a hibernated machine through without a question.
    if (!guard.blockHibernated || state != VMRunState::hibernated) co_return true;

    alert.style = Platform::Alert::Style::warning;
    alert.message = vexoText("'" + name + "' Has a Saved RAM State", "'" + name + "' Hazırda Bekliyor (RAM Kayıtlı)");
    alert.information = detail + u' ' +
                        vexoText("Changing disk or hardware layout invalidates the saved RAM hibernation snapshot. "
                                 "Discard the saved RAM state and continue now?",
                                 "Disk veya donanım düzenini değiştirmek kayıtlı RAM durumunu geçersiz kılar. Kayıtlı "
                                 "RAM durumunu temizleyip işleme devam etmek ister misiniz?");
    alert.buttons = {{.title = vexoText("Discard Saved RAM & Continue", "RAM Durumunu Temizle ve Devam Et")},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    desktop.activate();
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    if (!alive) co_return false;
    // Button 0 is the discard. Every other answer leaves the saved state alone.
    if (answer.button != 0) {
        statusBanner = vexoText("Action cancelled — resume & shut down '" + name + "' or discard saved RAM first.",
                                "İşlem iptal edildi — önce '" + name +
                                    "' makinesini açıp kapatabilir veya kayıtlı RAM'i temizleyebilirsiniz.");
        co_return false;
    }
    // The question may have stood for long: only a machine that is at rest without a saved state may be changed.
    if (status(id).state == VMRunState::hibernated) co_await discardHibernatedState(id);
    if (!alive) co_return false;
    // Read afresh once more, because both the question and the discard took time.
    const VMRunState now = status(id).state;
    // Refuses if the machine was started while the question stood, and also if it still counts as
    // hibernated after the discard.
    co_return !facts(now).isActive && now != VMRunState::hibernated;
}

// Gives true if the boot may go on. It measures the free space anew, asks only when that is short,
// and gives false if the studio or the machine has gone in the meantime.
QCoro::Task<bool> VMStudioViewModel::confirmHostStorageBeforeBoot(QUuid id) {
    const auto alive = m->lifetime.token();
    // A full disk has no free bytes either; only a missing folder has no figure.
    const auto look = [folder = settings->vmStorageRootPath]() -> std::optional<qint64> {
        if (!QFileInfo::exists(folder)) return {};
        return HostVirtualizationProbe::sampleLiveTelemetry(folder).storageFreeBytes;
    };
    // Measured in the background, so a slow volume doesn't hold up the interface.
    const std::optional<qint64> free = co_await Platform::inBackground(look);
    if (!alive) co_return false;
    const auto machine = this->machine(id);
    if (!machine) co_return false;
    // Without a figure there is nothing to warn about, so a missing storage folder doesn't stop
    // the boot here.
    if (!free) co_return true;
    // The fresh figure is also kept for the rest of the studio. The capabilities are copied,
    // changed and assigned back as a whole, leaving their other values as they were.
    HostVirtualizationCapabilities host = *hostCapabilities;
    host.storageFreeBytes = *free;
    hostCapabilities = host;

    const bool isCritical = *free < HostStorageHealth::criticalThresholdBytes;
    const bool isInstalling = machine->isoInstallerPath && !machine->isoInstallerPath->isEmpty();
    // Below the critical threshold any boot raises the question. Below the low one only a machine
    // with an installer image does, as an installation writes far more than an ordinary boot. So
    // with space between the two, an installed machine without such an image starts unasked.
    if (!isCritical && !(isInstalling && *free < HostStorageHealth::lowWarningThresholdBytes)) co_return true;

    const QString name = machine->name, left = VexoByteFormatter::format(*free);
    Platform::Alert alert;
    alert.style = isCritical ? Platform::Alert::Style::critical : Platform::Alert::Style::warning;
    alert.message = isCritical ? vexoText("Critically Low Mac SSD Space (" + left + " free)",
                                          "Mac SSD Alanı Kritik Düzeyde Az (" + left + " boş)")
                               : vexoText("Low Mac SSD Space for OS Installation (" + left + " free)",
                                          "İşletim Sistemi Kurulumu İçin Mac SSD Alanı Az (" + left + " boş)");
    alert.information =
        vexoText("VexoVM virtual disks grow dynamically as data is written. Installing or running '" + name +
                     "' with only " + left +
                     " free on your Mac SSD can trigger APFS disk-full I/O errors (`Read-only file system` during "
                     "Ubuntu/Linux `dracut` or package installs).\n\nFree at least 20–25 GB on your Mac SSD first for "
                     "a smooth installation, or reclaim unused blocks from stopped VMs.",
                 "VexoVM sanal diskleri veri yazıldıkça büyür. '" + name + "' makinesini Mac SSD'de yalnızca " + left +
                     " boş alan varken kurmak veya çalıştırmak, APFS disk dolu G/Ç hatalarına yol açabilir "
                     "(Ubuntu/Linux `dracut` veya paket kurulumlarında `Read-only file system`).\n\nSorunsuz bir "
                     "kurulum için önce Mac SSD'de en az 20–25 GB yer açın veya durmuş VM'lerin kullanılmayan "
                     "bloklarını geri kazanın.");
    // The answer is read by position: 0 cancels, 1 boots, 2 reclaims. Reordering the buttons means
    // changing the tests below.
    alert.buttons = {{.title = vexoText("Cancel Boot", "Başlatmayı İptal Et"), .cancels = true},
                     {.title = vexoText("Boot Anyway", "Yine de Başlat")},
                     {.title = vexoText("Reclaim Stopped VM SSD Space", "Durmuş VM'lerin SSD Alanını Geri Kazan")}};
    desktop.activate();
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    if (!alive) co_return false;
    // Only sets the compaction going; this boot is still refused, and the person starts the
    // machine again once there is room.
    if (answer.button == 2) compactAllStoppedMachines();
    if (answer.button == 0)
        statusBanner =
            vexoText("Boot paused — free up Mac SSD space (currently " + left + " free) and try again.",
                     "Başlatma duraklatıldı — Mac SSD'de yer açıp (şu an " + left + " boş) yeniden deneyin.");
    // Just the explicit choice to boot anyway counts as consent.
    co_return answer.button == 1;
}
