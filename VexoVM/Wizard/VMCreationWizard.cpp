#include "VexoVM/Wizard/VMCreationWizard.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include <QCoroTimer>
#include <QFileInfo>
#include <QMimeData>

static const QStringList imageExtensions{"iso", "ipsw", "img", "qcow2", "vhdx", "vmdk", "vdi", "raw"};

VMCreationWizard::VMCreationWizard(VMStudioViewModel& studio) : studio(studio) {
    Platform::spawn(configureInitialState());
    Platform::spawn(lookForSSHKey());
}

QCoro::Task<> VMCreationWizard::configureInitialState() {
    co_await studio.hostIsKnown(); // not yet, when the program was started by opening an image
    form.takenNames.change([this](QStringList& names) {
        for (const VMMachineSpec& machine : *studio.machines) names << machine.name;
    });
    form.preselectBridgedInterface(host());
    const auto& requested = *studio.creationTemplate;
    form.applyTemplate(requested.value_or(*VMTemplateCatalog::find(VMTemplateCatalog::defaultTemplateID)), host(),
                       requested.has_value());
    // Also one that is opened while the sheet is up, as from the browser that fetched it.
    m_openedImages.emplace([this, last = std::optional<QString>()]() mutable {
        const auto path = *studio.pendingISOPathForCreation;
        if (path != std::exchange(last, path) && path) attachImage(*path);
    });
    if (studio.images().cachedImages->isEmpty()) studio.images().refreshCachedImages();
}

// The sheet asks a person without one to make it now.
QCoro::Task<> VMCreationWizard::lookForSSHKey() {
    while ((co_await Platform::inBackground(CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey)).isEmpty()) {
        lacksSSHKey = true;
        co_await QCoro::sleepFor(std::chrono::seconds(2));
    }
    lacksSSHKey = false;
}

const HostVirtualizationCapabilities& VMCreationWizard::host() const { return *studio.hostCapabilities; }

void VMCreationWizard::attachImage(const QString& path) { form.attachInstallerPath(path, host()); }

QCoro::Task<> VMCreationWizard::pickInstallerImage() {
    const QStringList chosen = co_await studio.desktop.chooseFiles({.extensions = imageExtensions});
    if (!chosen.isEmpty()) attachImage(chosen.first());
}

std::optional<QString> VMCreationWizard::droppedImage(const QMimeData& data) {
    for (const QUrl& url : data.urls())
        if (url.isLocalFile() && imageExtensions.contains(QFileInfo(url.path()).suffix().toLower()))
            return url.toLocalFile();
    return {};
}

void VMCreationWizard::download(const VMTemplateItem& item) {
    studio.request(studio.images().startInAppISODownload(item));
    m_awaitedDownload.emplace([this, item, wasComplete = true]() mutable {
        const auto job = downloadOf(item);
        const bool isComplete = job && job->isCompleted;
        const bool hasJustArrived = !std::exchange(wasComplete, isComplete) && isComplete;
        if (hasJustArrived && form.isoPath->isEmpty() && *form.selectedTemplateID == item.id)
            attachImage(job->destinationPath);
    });
}

std::optional<VMDownloadJob> VMCreationWizard::downloadOf(const VMTemplateItem& item) const {
    for (const VMDownloadJob& job : *studio.images().downloadJobs)
        if (job.sourceURL.toString() == item.directISOURL) return job;
    return {};
}

void VMCreationWizard::openOfficialPage(const VMTemplateItem& item) {
    studio.request(studio.images().openURLInSuiteDownloadManager(item.officialDownloadURL));
}

QCoro::Task<> VMCreationWizard::pickSharedFolder() {
    const QStringList chosen = co_await studio.desktop.chooseFiles({.files = false, .folders = true});
    if (!chosen.isEmpty()) form.addSharedFolder(chosen.first());
}

void VMCreationWizard::copyCommand(const QString& command) {
    studio.desktop.setClipboardText(command);
    studio.tell(vexoText("Copied `" + command + "` to clipboard.", "`" + command + "` panoya kopyalandı."));
}

void VMCreationWizard::submitCreation() {
    if (!*studio.isCreationSheetPresented) return; // a second press before the sheet has gone
    dismiss();
    studio.request(
        studio.createMachine(form.buildCreationRequest(), {.startImmediately = *form.startImmediately,
                                                           .importBootDiskPath = form.bootDiskImportPath(),
                                                           .autoProvisionSeedISO = *form.autoProvisionSeedISO}));
}

void VMCreationWizard::dismiss() { studio.isCreationSheetPresented = false; }
