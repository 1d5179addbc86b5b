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

Operation VMStudioImages::pullTartOCIImage(QString reference, std::optional<QString> customName, bool byLink) {
    const Whereabouts asked(studio);
    reference = reference.trimmed();
    if (reference.isEmpty()) throw Declined();
    OCIImageReference::parse(reference); // a slip of the hand doesn't cost the pull that runs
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
