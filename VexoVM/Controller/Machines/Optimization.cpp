// A machine's hardware, set as the performance advisor recommends.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"

static QString profileName(VMDiskIOProfile profile) {
    switch (profile) {
    case VMDiskIOProfile::safe: return "Safe";
    case VMDiskIOProfile::balanced: return "Balanced";
    case VMDiskIOProfile::turbo: return "Turbo";
    }
    Q_UNREACHABLE();
}

static VMStudioViewModel::MutationGuard optimizationGuard(const QString& name, Asker by) {
    return {.detailEN = "'" + name +
                        "' is currently running — stop the VM first to apply hardware optimizations (CPU, RAM, NVMe).",
            .detailTR =
                "'" + name +
                "' şu an çalışıyor — donanım optimizasyonlarını (CPU, RAM, NVMe) uygulamak için önce VM'i kapatın.",
            .stopTitle =
                vexoText("Stop '" + name + "' Before Optimizing", "Optimize Etmek İçin '" + name + "' Kapatılmalı"),
            .savedMemory =
                VMStudioViewModel::SavedMemoryQuestion{
                    .question =
                        vexoText("Hardware settings (CPU, RAM, NVMe) cannot change while a hibernated RAM snapshot "
                                 "exists. Discard the saved RAM state and apply Auto-Optimize now?",
                                 "Kayıtlı RAM durumu varken donanım ayarları (CPU, RAM, NVMe) değiştirilemez. Kayıtlı "
                                 "RAM durumunu temizleyip şimdi tek tıkla optimize etmek ister misiniz?"),
                    .discard = vexoText("Discard Saved RAM & Optimize", "RAM Durumunu Temizle ve Optimize Et"),
                    .declined = vexoText("Optimization skipped — discard saved RAM state or resume & shut down '" +
                                             name + "' first.",
                                         "Optimizasyon uygulanmadı — önce kayıtlı RAM durumunu temizleyin veya '" +
                                             name + "' makinesini açıp kapatın.")},
            .by = by};
}

Operation VMStudioViewModel::optimizeMachineForAppleSilicon(QUuid id, Asker by) {
    co_await hostIsKnown();
    co_await guardMutationAllowed(id, optimizationGuard(requireMachine(id).name, by));
    updateMachine(
        id, [&](VMMachineSpec& machine) { machine = VMPerformanceAdvisor::optimizedSpec(machine, *hostCapabilities); });

    const VMMachineSpec machine = requireMachine(id);
    const QString score = QString::number(VMPerformanceAdvisor::audit(machine, *hostCapabilities).score);
    const QString hardware = QString::number(machine.cpuCount) + " vCPU · " + machine.diskBusName();
    co_return {vexoText("Optimized '" + machine.name + "' for this host (Score " + score + "/100 · " + hardware +
                            " · " + profileName(machine.diskIOProfile) + " I/O).",
                        "'" + machine.name + "' bu bilgisayar için optimize edildi (Skor " + score + "/100 · " +
                            hardware + ").")};
}
