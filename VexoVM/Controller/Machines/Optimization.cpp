// A machine's hardware, set as the performance advisor recommends.
#include "VexoVM/Controller/Studio.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"

static VMStudioViewModel::MutationGuard optimizationGuard(const QString& name, Asker by) {
    return {.title = vexoText("Stop '{0}' Before Optimizing", "Optimize Etmek İçin '{0}' Kapatılmalı", {name}),
            .detail = vexoText(
                "'{0}' is currently running — stop the VM first to apply hardware optimizations (CPU, RAM, NVMe).",
                "'{0}' şu an çalışıyor — donanım optimizasyonlarını (CPU, RAM, NVMe) uygulamak için önce VM'i kapatın.",
                {name}),
            .savedMemory =
                VMStudioViewModel::SavedMemoryQuestion{
                    .question =
                        vexoText("Hardware settings (CPU, RAM, NVMe) cannot change while a hibernated RAM snapshot "
                                 "exists. Discard the saved RAM state and apply Auto-Optimize now?",
                                 "Kayıtlı RAM durumu varken donanım ayarları (CPU, RAM, NVMe) değiştirilemez. Kayıtlı "
                                 "RAM durumunu temizleyip şimdi tek tıkla optimize etmek ister misiniz?"),
                    .discard = vexoText("Discard Saved RAM & Optimize", "RAM Durumunu Temizle ve Optimize Et"),
                    .declined =
                        vexoText("Optimization skipped — discard saved RAM state or resume & shut down '{0}' first.",
                                 "Optimizasyon uygulanmadı — önce kayıtlı RAM durumunu temizleyin veya '{0}' "
                                 "makinesini açıp kapatın.",
                                 {name})},
            .by = by};
}

Operation VMStudioViewModel::optimizeMachineForAppleSilicon(QUuid id, Asker by) {
    co_await hostIsKnown();
    co_await guardMutationAllowed(id, optimizationGuard(requireMachine(id).name, by));
    updateMachine(
        id, [&](VMMachineSpec& machine) { machine = VMPerformanceAdvisor::optimizedSpec(machine, *hostCapabilities); });

    const VMMachineSpec machine = requireMachine(id);
    const QString score = QString::number(VMPerformanceAdvisor::audit(machine, *hostCapabilities).score);
    const QString profile = machine.diskIOProfile == VMDiskIOProfile::turbo ? "Turbo" : vexoText("Balanced", "Dengeli");
    co_return {vexoText("Optimized '{0}' for this host (Score {1}/100 · {2} vCPU · {3} · {4} I/O).",
                        "'{0}' bu bilgisayar için optimize edildi (Skor {1}/100 · {2} vCPU · {3}).",
                        {machine.name, score, QString::number(machine.cpuCount), machine.diskBusName(), profile})};
}
