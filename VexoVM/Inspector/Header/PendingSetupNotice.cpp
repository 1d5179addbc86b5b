#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Inspector/InspectorViews.h"

using namespace UI;
using namespace VexoGlassTokens;

static QString fileName(const QString& path) { return QFileInfo(path).fileName(); }

static QString whatIsMissing(const VMMachineSpec& machine) {
    const VMPendingSetup& setup = *machine.pendingSetup;
    QStringList missing;
    if (const QString file = fileName(setup.diskImage); !file.isEmpty())
        missing << vexoText("its disk ({0})", "diski ({0})", {file});
    else if (!setup.downloadURL.isEmpty())
        missing << vexoText("its installer ({0})", "kurulum diski ({0})", {fileName(*machine.isoInstallerPath)});
    if (setup.seed) missing << vexoText("the login for its first boot", "ilk açılış için oturum bilgileri");
    const QString list = missing.join(vexoText(" and ", " ve "));
    if (setup.boot)
        return vexoText("Still missing: {0}. It boots once that is there.",
                        "Eksik olan: {0}. Tamamlanınca başlatılacak.", {list});
    return vexoText("Still missing: {0}. It can't boot without them.", "Eksik olan: {0}. Bunlar olmadan başlatılamaz.",
                    {list});
}

static View progressOf(const InspectedMachine& shown) {
    const VMPendingSetup& setup = *shown.machine.pendingSetup;
    const auto& jobs = *shown.studio.images().downloadJobs;
    const auto job = std::ranges::find_if(
        jobs, [&](const VMDownloadJob& job) { return job.sourceURL.toString() == setup.downloadURL; });
    if (job == jobs.end()) return Spinner().with(ControlSize::Small);
    const auto showDownloads = [&studio = shown.studio] { studio.selectedSection = VMStudioSection::templates; };
    return Row(10, {ProgressBar(job->fractionCompleted()).width(120),
                    VexoButton(vexoText("Downloads", "İndirmeler"), "arrow.down.circle.fill", showDownloads)});
}

View pendingSetupNotice(const InspectedMachine& shown) {
    if (!shown.machine.pendingSetup || shown.machine.pendingSetup->isOver()) return {};
    VMStudioViewModel& studio = shown.studio;
    const QUuid id = shown.machine.id;
    if (studio.settingUpVMIDs.contains(id)) {
        if (shown.machine.pendingSetup->downloadURL.isEmpty()) return {}; // the news tell how far its disk is
        const QString text = vexoText("Waiting for the download of its image.", "İmajının indirilmesi bekleniyor.");
        const QString then =
            shown.machine.pendingSetup->boot ? vexoText(" It boots then.", " Sonra başlatılacak.") : "";
        return VexoNotice(text + then, VMVisualStyle::accent(),
                          {.title = vexoText("Being set up", "Hazırlanıyor"), .trailing = progressOf(shown)});
    }
    // "Downloads" stands at the end until a download fails: who is about to click that then must lose nothing.
    const View buttons =
        Group({VexoButton(vexoText("Do Without", "Bunlarsız Devam Et"), {}, [&studio, id] { studio.skipSetup(id); }),
               VexoPrimaryButton(vexoText("Finish Setup", "Kurulumu Tamamla"), "checkmark.circle.fill",
                                 shown.request(&VMStudioViewModel::finishSetup))});
    return VexoNotice(
        whatIsMissing(shown.machine), warning,
        {.title = vexoText("This machine isn't finished", "Bu makine tamamlanmadı"), .trailing = buttons});
}
