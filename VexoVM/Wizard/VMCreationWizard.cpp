/*
 * Drives the new-machine form: fills it with a template, takes in images, examines them in the
 * background and hands the finished specification to the studio. Picked files, files opened from
 * outside and finished downloads all pass through attachImage, which starts lookInto; its result
 * lands in the form and in m_search. submitCreation depends on that state: during a search it only
 * marks the request, and lookInto repeats it at the end. The sheet closes after a successful
 * creation, while a failure leaves it open with the form intact.
 */
#include "VexoVM/Wizard/VMCreationWizard.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Images/WindowsDisc.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Provisioning/CloudInitSeedBuilder.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include <QCoroTimer>
#include <QFileInfo>

// Packed ones too, so that their owner hears what to do with them.
static const QStringList imageExtensions{"iso", "ipsw", "img", "qcow2", "vhdx", "vmdk", "vdi",
                                         "raw", "xz",   "bz2", "gz",    "zip",  "7z",   "ova"};

VMCreationWizard::VMCreationWizard(VMStudioViewModel& studio) : studio(studio), form(studio.hostCapabilities) {
    Platform::spawn(configureInitialState());
    Platform::spawn(lookForSSHKey());
}

// The order matters: the usual template is chosen by the host's capabilities, so the host must be
// known first, and images are watched only once the form has its template.
QCoro::Task<> VMCreationWizard::configureInitialState() {
    co_await studio.hostIsKnown(); // not yet, when the program was started by opening an image
    form.takenPorts.change([this](QSet<quint16>& ports) {
        for (const VMMachineSpec& machine : *studio.machines)
            for (const VMPortForwardRule& rule : machine.portForwards)
                if (rule.enabled) ports << rule.hostPort;
    });
    form.preselectBridgedInterface();
    const auto& requested = *studio.creationTemplate;
    form.applyTemplate(requested.value_or(VMTemplateCatalog::usual(VMGuestOS::linux, host())), requested.has_value());
    // Also one that is opened while the sheet is up, as from the browser that fetched it.
    m_openedImages.emplace([this, last = std::optional<QString>()]() mutable {
        const auto path = *studio.pendingISOPathForCreation;
        // The exchange remembers the path seen last, so a second run with the same path attaches
        // nothing. A run with no path resets it, after which the same file can be attached again.
        if (path != std::exchange(last, path) && path) attachImage(*path);
    });
    studio.images().refreshCachedImages(); // a file may have gone since
}

// The sheet asks a person without one to make it now.
QCoro::Task<> VMCreationWizard::lookForSSHKey() {
    // Looks again every two seconds and ends with the first key found, so a key made while the
    // sheet is open clears the warning without a restart.
    while ((co_await Platform::inBackground(CloudInitSeedBuilder::discoverHostDefaultSSHPublicKey)).isEmpty()) {
        lacksSSHKey = true;
        co_await QCoro::sleepFor(std::chrono::seconds(2));
    }
    lacksSSHKey = false;
}

const HostVirtualizationCapabilities& VMCreationWizard::host() const { return *studio.hostCapabilities; }

QString VMCreationWizard::machineName() const { return studio.work().freeName(form.effectiveName()); }

qint64 VMCreationWizard::cpuCount() const {
    // A form asking for 12 processors on a host that allows this hardware 8 yields 8. The form's
    // own number is left as it is.
    return qMin(*form.cpuCount, VMHostFit::maxCPUCount(form.hardware(), host()));
}

VMAbilities VMCreationWizard::abilities() const { return studio.abilities(form.hardware()); }

void VMCreationWizard::attachImage(const QString& path) {
    // A packed file is turned away before the form is touched, so an image attached earlier stays
    // in place. The assignment also clears the message of a former attempt.
    whyNotAttached = DiskAndAPFSSnapshotEngine::askToUnpack(path);
    if (!whyNotAttached->isEmpty()) return;
    // A waiting request was meant for the previous image. Left set, it would make lookInto create
    // the machine as soon as the new image had been searched.
    m_isSubmitted = false;
    form.attachInstallerPath(path);
    Platform::spawn(lookInto(path));
}

// The path is taken by value, since the coroutine still needs it after its caller has returned.
QCoro::Task<> VMCreationWizard::lookInto(QString image) {
    if (*form.guestOS == VMGuestOS::macOS) co_return;
    // Set before the first co_await, so that a press on Create right after attaching finds the
    // search running and waits.
    m_search = {image, BootLoaderSearch::running};
    const BootLoaders found = co_await Platform::inBackground(BootLoaders::of, image, host().qemuImgPath);
    const QString windows = co_await Platform::inBackground(windowsOnDisc, image);
    using DiskAndAPFSSnapshotEngine::ImageKind;
    const bool isDisk = co_await Platform::inBackground(DiskAndAPFSSnapshotEngine::imageKind, image) == ImageKind::disk;
    const QFileInfo file(image);
    const bool isLocked = co_await Platform::inBackground([=] { return file.exists() && !file.isReadable(); });
    // Another image may have been attached during the waits above. Its own lookInto reports on it,
    // and the findings for the old one must not reach the form.
    if (*form.isoPath != image) co_return;
    form.imageInstalls(windows);
    // Nobody can tell what a locked file is. 'Finish Setup' copies a disk once it may be read.
    if (isDisk || (isLocked && !image.endsWith(".iso", Qt::CaseInsensitive))) form.importAsBootDisk = true;
    form.imageStartsBy(found);
    // Locked is tested first, because finding no boot loader in an unreadable file says nothing
    // about its contents.
    m_search = {image, isLocked                 ? BootLoaderSearch::refused
                       : found == BootLoaders() ? BootLoaderSearch::inVain
                                                : BootLoaderSearch::over};
    // Must follow the update of m_search: while that still says running, submitCreation would only
    // mark the request again and nothing would resume it.
    if (*m_isSubmitted) submitCreation();
}

bool VMCreationWizard::lacksConverter() const {
    return DiskAndAPFSSnapshotEngine::requiresQemuImgConversion(*form.isoPath) && !host().qemuImgPath;
}

bool VMCreationWizard::startsNothing() const {
    // A fruitless search counts only if the file could be judged: not when it needs qemu-img and
    // the host has none, nor while it is still being downloaded.
    return searchIs(BootLoaderSearch::inVain) && !lacksConverter() && !unfinishedDownload();
}

QString VMCreationWizard::whyNothingBoots() const {
    if (searchIs(BootLoaderSearch::refused))
        return vexoText("You aren't allowed to read this file: it belongs to another user.",
                        "Bu dosyayı okuma izniniz yok: dosya başka bir kullanıcıya ait.");
    if (startsNothing())
        return vexoText("Nothing on this disc starts a computer: is the download complete?",
                        "Bu diskte bilgisayarı başlatan bir şey yok: indirme tamamlandı mı?");
    // A chosen file or a pending download is reason enough to stay silent here, also while the
    // search is running.
    if (!form.isoPath->isEmpty() || unfinishedDownload()) return {};
    return vexoText("No image is chosen yet: without one, the machine has nothing to boot.",
                    "Henüz imaj seçilmedi: imaj olmadan makinenin açacağı bir sistem yok.");
}

QCoro::Task<> VMCreationWizard::pickInstallerImage() {
    const QStringList chosen = co_await studio.desktop.chooseFiles({.extensions = imageExtensions});
    if (!chosen.isEmpty()) attachImage(chosen.first());
}

std::optional<QString> VMCreationWizard::imageAmong(const QStringList& files) {
    for (const QString& file : files) // other programs' disks have no suffix, or end in a version
        if (const QString suffix = QFileInfo(file).suffix().toLower();
            suffix.isEmpty() || suffix[0].isDigit() || imageExtensions.contains(suffix))
            return file;
    return {};
}

std::optional<QString> VMCreationWizard::libraryImage(const VMTemplateItem& item) const {
    // Compares file names alone, so a cached copy is found wherever it lies. An item without a
    // direct URL gives an empty name.
    const QString file = QUrl(item.directISOURL.value_or(QString())).fileName();
    for (const CachedImageEntry& image : *studio.images().cachedImages)
        if (QFileInfo(image.path).fileName() == file) return image.path;
    return {};
}

void VMCreationWizard::download(const VMTemplateItem& item) {
    studio.request(studio.images().startInAppISODownload(item));
    // Starting with wasComplete as true keeps a job that had already finished from counting as an
    // arrival. An unfinished job turns it false, and the next completed state then attaches the
    // file, provided that no image was chosen meanwhile and the template is still selected. A
    // further download replaces this watcher.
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

std::optional<VMDownloadJob> VMCreationWizard::unfinishedDownload() const {
    const auto item = form.selectedTemplate();
    const auto isWanted = [&](const VMDownloadJob& job) { // one that failed before this sheet was opened isn't
        return item && job.sourceURL.toString() == item->directISOURL && (!job.errorMessage || m_awaitedDownload);
    };
    for (const VMDownloadJob& job : *studio.images().downloadJobs) {
        // Without a path, the selected template's URL identifies the job; with one, its
        // destination does. Failed jobs still count as unfinished, apart from the exception above.
        const bool isChosen = form.isoPath->isEmpty() ? isWanted(job) : job.destinationPath == *form.isoPath;
        if (isChosen && !job.isCompleted && !job.isCancelled) return job;
    }
    return {};
}

void VMCreationWizard::openOfficialPage(const VMTemplateItem& item) {
    studio.request(studio.images().openURLInSuiteDownloadManager(item.officialDownloadURL));
}

QCoro::Task<> VMCreationWizard::pickSharedFolder() {
    const QStringList chosen = co_await studio.desktop.chooseFiles({.files = false, .folders = true});
    if (!chosen.isEmpty()) form.addSharedFolder(chosen.first());
}

// Turns the exception of FirstBoot::check into text for the sidebar and for submitCreation.
// Without provisioning no user is created, so there is nothing to refuse.
QString VMCreationWizard::refusedUser() const {
    if (!*form.autoProvisionSeedISO || !form.canProvision()) return {};
    try {
        FirstBoot::check(form.requestedMachine());
    } catch (const Platform::Error& error) {
        return error.text();
    }
    return {};
}

void VMCreationWizard::submitCreation() {
    if (!*studio.isCreationSheetPresented || m_isCreating) return; // a second press before the sheet has gone
    // While the image is being searched, the press is only remembered, since the findings can
    // still change the specification.
    m_isSubmitted = searchIs(BootLoaderSearch::running);
    if (*m_isSubmitted) return;
    const auto download = unfinishedDownload(); // the machine waits for it
    // Sets the future path directly instead of calling attachImage, as a file that is still
    // arriving can't be examined yet.
    if (download && form.isoPath->isEmpty()) form.attachInstallerPath(download->destinationPath);
    if (!refusedUser().isEmpty()) { // the machine would come up without a login
        form.step = VMCreationStep::mediaNetworkAndFeatures;
        return;
    }
    Platform::spawn(closeAfter(studio.createMachine(
        form.requestedMachine(), {.startImmediately = *form.startImmediately,
                                  .importBootDiskPath = form.bootDiskImportPath(),
                                  .imageDownloadURL = download ? download->sourceURL.toString() : QString(),
                                  .autoProvisionSeedISO = *form.autoProvisionSeedISO})));
}

// A full disk or a folder without write permission costs nobody what they have typed.
QCoro::Task<> VMCreationWizard::closeAfter(Operation creation) {
    // Blocks further presses until the studio has answered, and is released on failure too, so
    // that the person can try again.
    m_isCreating = true;
    const auto failure = co_await Platform::Failure::of(studio.requested(std::move(creation)));
    m_isCreating = false;
    whyNotCreated = failure.text();
    if (!failure) dismiss();
}

void VMCreationWizard::dismiss() { studio.isCreationSheetPresented = false; }
