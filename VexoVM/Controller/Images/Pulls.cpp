// Images in a registry, and machines made of them.
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVMCore/Images/OCIRegistryPullEngine.h"
#include "VexoVMCore/Images/TartOCIPullEngine.h"

Operation VMStudioImages::inspectOCIImage(QString reference) {
    const int turn = ++m_inspectionsAsked;
    const auto busy = studio.work().beBusy();
    const OCIManifestSummary summary = co_await OCIRegistryPullEngine::inspectRemoteManifest(reference);
    if (turn != m_inspectionsAsked) throw Declined();
    inspectedOCIManifest = summary;
    const QString image = summary.reference.canonicalString(), count = QString::number(summary.layers.size()),
                  size = VexoByteFormatter::format(summary.totalBytes());
    co_return {vexoText("Inspected OCI image {0}: {1} layers ({2}).", "OCI imajı incelendi ({0}): {1} katman ({2}).",
                        {image, count, size})};
}

// Nothing is left of a pull that ends early, also when somebody presses the button again because it takes so long.
QCoro::Task<> VMStudioImages::confirmEndOfPull(Asker by) {
    if (!*activeTartPull) co_return;
    const QString running = (*activeTartPull)->reference;
    const QString loss =
        vexoText("Images are pulled one at a time. {0} is on its way, and nothing of it would be kept.",
                 "İmajlar tek tek çekilir. {0} indiriliyor; bırakılırsa geriye bir şey kalmaz.", {running});
    const auto isRunning = [this] { return activeTartPull->has_value(); };
    const auto kept = co_await Platform::Failure::of(studio.confirmLoss(
        vexoText("Give up the download of {0}?", "{0} indirmesinden vazgeçilsin mi?", {running}), loss,
        vexoText("Give Up", "İndirmeyi Bırak"), {.by = by, .refusal = loss, .holds = isRunning}));
    if (kept && isRunning()) kept.rethrow();
}

Operation VMStudioImages::pullTartOCIImage(QString reference, std::optional<QString> customName, bool byLink,
                                           Asker by) {
    const Whereabouts asked(studio);
    reference = reference.trimmed();
    if (reference.isEmpty()) throw Declined();
    OCIImageReference::parse(reference); // a slip of the hand doesn't cost the pull that runs
    co_await confirmEndOfPull(by);
    cancelTartOCIPull();
    std::stop_source pull = m_tartPull = {};
    // Its card shows how far it is. This counts it among what quitting would cut off.
    const auto progress = studio.work().showProgress(vexoText("Downloading {0}…", "{0} indiriliyor…", {reference}));
    const VMDiskWork work = progress.diskWork();
    const std::stop_callback cancelled(work.stop, [&] { pull.request_stop(); });
    const auto cleared = atExit([&] {
        if (pull == m_tartPull) activeTartPull = std::nullopt;
    });
    activeTartPull =
        TartPullProgress{reference, vexoText("Connecting to OCI registry…", "OCI kayıt defterine bağlanılıyor…")};

    co_await studio.hostIsKnown();
    const QString root = co_await studio.work().storageRoot();
    VMMachineSpec machine;
    try {
        machine = co_await TartOCIPullEngine::pullAndCreateMachine(
            reference, {.customName = customName,
                        .storageRoot = root,
                        .host = *studio.hostCapabilities,
                        .onProgress =
                            [this, work](const TartPullProgress& now) {
                                activeTartPull = now;
                                if (now.totalCompressedBytes > 0)
                                    work.progress(now.bytesDownloaded, now.totalCompressedBytes);
                            },
                        .stop = pull.get_token()});
    } catch (const VMDiskWorkStopped&) {
        throw Declined(vexoText("Cancelled Tart OCI VM pull.", "Tart OCI VM indirmesi iptal edildi."));
    }
    machine.cameByLink = byLink;
    co_await studio.work().addMachine(machine);
    machine = studio.requireMachine(machine.id);
    asked.leadTo(machine.id);
    co_return {vexoText("Pulled ready-to-boot Tart VM '{0}'! Default Tart SSH/login: admin / admin.",
                        "Başlatılmaya hazır Tart VM '{0}' indirildi! Varsayılan Tart giriş: admin / admin.",
                        {machine.name}),
               machine.id};
}

void VMStudioImages::cancelTartOCIPull() {
    m_tartPull.request_stop();
    activeTartPull = std::nullopt;
}
