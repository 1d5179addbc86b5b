// The images folder, downloads into it, and checksums.
#include "Platform/Foundation/Changes.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Suite/VexoSuiteCLIBridge.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Disks/StorageFolder.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include <QDirIterator>

// Whether the folder's drive is away: once back, it would hide what is written in its place.
static bool awaitsItsDrive(const QString& folder, const VexoVMSettings& settings) {
    // A folder with something in it is used as it is, whatever awaitsDrive says. One that doesn't
    // exist counts as empty.
    return StorageFolder::awaitsDrive(folder, settings) && QDir(folder).isEmpty();
}

// The chosen one, or the usual one while its drive is away.
static QString usableFolder(const VexoVMSettings& settings) {
    const QString chosen = QDir::cleanPath(settings.imagesCacheDirectory);
    // The drive is asked first, so that a silent one ends the test before the folder on it is
    // looked into.
    const bool isThere = Platform::driveAnswers(chosen) && !awaitsItsDrive(chosen, settings);
    // mkpath also succeeds for a folder that already exists. If it fails, the usual folder takes
    // over.
    if (isThere && QDir().mkpath(chosen)) return chosen; // desktops take a drive's place away with it
    const QString usual = VexoVMSettings::defaultImagesCacheRoot();
    QDir().mkpath(usual);
    return usual;
}

static QList<CachedImageEntry> listImages(const VexoVMSettings& settings) {
    static const QStringList kinds{"*.iso", "*.ipsw", "*.img", "*.qcow2", "*.vhdx", "*.dmg"};
    QList<CachedImageEntry> images;
    // Without the flag for subfolders, only files directly in the folder are found.
    QDirIterator files(usableFolder(settings), kinds, QDir::Files);
    while (files.hasNext() && images.size() < 10'000) { // a guest may make up as many as the drive holds
        const QFileInfo file = files.nextFileInfo();
        images.append({file.filePath(), file.size()});
    }
    // The iterator promises no order. Sorting comes after the limit, so in a larger folder it is
    // not the first 10,000 by name that are kept.
    std::ranges::sort(images, {}, &CachedImageEntry::path);
    return images;
}

void VMStudioImages::refreshCachedImages() { Platform::spawn(listCachedImages()); }

QCoro::Task<> VMStudioImages::listCachedImages() {
    // The former list stays in place until the new one is complete.
    cachedImages = co_await Platform::inBackground(listImages, *studio.settings);
}

Operation VMStudioImages::startInAppISODownload(VMTemplateItem item) {
    const QUrl source(item.directISOURL.value_or(QString()), QUrl::StrictMode);
    const QString file = source.fileName();
    // A template without a direct link gives an empty URL, which isn't valid, and a link that ends
    // in a slash has no file name to save under. Both go to the official page instead.
    if (!source.isValid() || file.isEmpty()) co_return co_await openURLInSuiteDownloadManager(item.officialDownloadURL);
    const QString folder = co_await Platform::inBackground(usableFolder, *studio.settings),
                  chosen = QDir::cleanPath(studio.settings->imagesCacheDirectory);
    // The two can be compared as text because usableFolder returns the chosen folder after the
    // same cleanPath.
    if (folder != chosen) studio.warn(liesElsewhere(chosen, file, folder));
    const QUuid id = downloader.startDownload(item.name, source, Platform::Files::child(folder, file)).id;
    // A job that isn't in the list counts as under way, since it gets there only once
    // downloadReported has heard of it.
    const auto isUnderWay = [this, id] {
        const auto job = std::ranges::find(*downloadJobs, id, &VMDownloadJob::id);
        return job == downloadJobs->end() || job->isInProgress();
    };
    co_return {
        .text = vexoText("Downloading {0} directly inside VexoVM…", "{0} doğrudan VexoVM içine indiriliyor…", {file}),
        .goesOn = true,
        .holds = isUnderWay};
}

// Hands the URL to the other application's command line if that is available, and otherwise to the
// browser. The result is empty after the browser opened, as there is nothing left to tell.
Operation VMStudioImages::openURLInSuiteDownloadManager(QString url) {
    const VexoSuiteApp manager = VexoSuiteApp::vexoDownloads;
    if (!co_await Platform::inBackground(&VexoSuiteApp::isCLIAvailable, manager)) {
        const QUrl page(url, QUrl::StrictMode);
        if (!page.isValid()) throw Declined();
        if (!studio.desktop.open(page))
            throw Platform::Error(vexoText("No browser could open {0}", "Hiçbir tarayıcı açamadı: {0}", {url}));
        co_return {};
    }
    const VexoSuiteCommandResult result = co_await VexoSuiteCLIBridge::runRawCLI(manager, {url}, {}, 20);
    if (!result.succeeded) throw Platform::Error(result.summary);
    if (!result.summary.isEmpty()) co_return {result.summary};
    const QString name = manager.rawValue();
    co_return {vexoText("Queued download in {0} CLI.", "İndirme {0} CLI ile kuyruğa alındı.", {name})};
}

// Machines whose setup ended with an earlier attempt at this download, or with the studio.
void VMStudioImages::goOnSettingUp(const VMDownloadJob& job) {
    // Goes through a copy, because a spawned setup may run up to its first wait within this loop
    // and change the studio's list.
    for (const VMMachineSpec& machine : QList(*studio.machines)) {
        const VMPendingSetup setup = machine.pendingSetup.value_or(VMPendingSetup());
        const QString path = setup.diskImage.isEmpty() ? machine.isoInstallerPath.value_or(QString()) : setup.diskImage;
        // Source and destination must both match, as two machines may fetch the same image to
        // different places. A machine without a pending setup has an empty URL and drops out here,
        // and settingUpVMIDs keeps a running setup from being started twice.
        if (QUrl(setup.downloadURL) == job.sourceURL && QDir::cleanPath(path) == job.destinationPath &&
            !studio.settingUpVMIDs.contains(machine.id))
            Platform::spawn(studio.announced(studio.finishSetup(machine.id), machine.id));
    }
}

// Takes in each report on a download: updates or adds the job, wakes setups that wait for it, and
// tells of its end.
void VMStudioImages::downloadReported(const VMDownloadJob& job) {
    QList<VMDownloadJob> jobs = *downloadJobs;
    const auto known = std::ranges::find(jobs, job.id, &VMDownloadJob::id);
    // Has to be worked out before the old entry is overwritten. It is true for a new job or one
    // that starts again, but not for a report that merely goes from 10 to 20 percent.
    const bool getsGoing = job.isInProgress() && (known == jobs.end() || !known->isInProgress());
    if (known == jobs.end())
        jobs.prepend(job);
    else
        *known = job;
    // Stored before goOnSettingUp, so that the setups it starts find the job in the list.
    downloadJobs = jobs;
    if (getsGoing) goOnSettingUp(job);

    const QString name = QFileInfo(job.destinationPath).fileName();
    if (job.isCompleted) {
        refreshCachedImages();
        studio.tell(vexoText("Downloaded {0} cleanly!", "{0} sorunsuz indirildi!", {name}));
    } else if (job.errorMessage) {
        // Looks the job up anew each time: the warning ends when a new attempt clears the error or
        // the job leaves the list.
        const auto hasFailed = [this, id = job.id] {
            const auto job = std::ranges::find(*downloadJobs, id, &VMDownloadJob::id);
            return job != downloadJobs->end() && job->errorMessage;
        };
        studio.warn({.text = *job.errorMessage, .holds = hasFailed});
    }
}

// Waits until the image lies at path, and starts a download only if it isn't there yet. It also
// returns without an error once isWanted says no, so a plain return doesn't prove that the file
// exists.
QCoro::Task<> VMStudioImages::fetchImage(QString title, QString url, QString path, std::function<bool()> isWanted) {
    // What this throws in the background comes out at the co_await below and ends the fetch before
    // any download starts.
    const auto isThere = [path, settings = *studio.settings] {
        Platform::mustAnswer(path);
        const QString folder = QFileInfo(path).path();
        // The drive may hold it, or most of it.
        if (awaitsItsDrive(folder, settings)) throw Platform::Files::Error(folder, Platform::systemError(ENODEV));
        return Platform::isThere(path);
    };
    if (co_await Platform::inBackground(isThere)) co_return;
    const QUuid id = downloader.startDownload(title, QUrl(url), path).id;
    // The values are thrown away. What matters is that the function reads the same two things that
    // the loop below tests.
    Platform::Changes news(*this, [&] {
        (void)*downloadJobs;
        (void)isWanted();
    });
    // Looks at the job before it waits, so one that has already ended isn't waited for.
    for (;;) {
        const VMDownloadJob job = *std::ranges::find(*downloadJobs, id, &VMDownloadJob::id);
        if (job.isCompleted || !isWanted()) co_return;
        if (job.errorMessage) throw Platform::Error(*job.errorMessage);
        const QString file = QFileInfo(path).fileName();
        // Declined and not an Error, which sets a cancelled download apart from a failed one.
        if (job.isCancelled)
            throw Declined(vexoText("The download of {0} was cancelled.", "{0} indirmesi iptal edildi.", {file}));
        co_await news;
    }
}

// The list of downloads is asked first, as it knows the exact destination. The catalogue only
// helps with a file that lies in one of the image folders.
std::optional<QString> VMStudioImages::sourceOf(const QString& path) const {
    const auto job = std::ranges::find(*downloadJobs, path, &VMDownloadJob::destinationPath);
    if (job != downloadJobs->end()) return job->sourceURL.toString();
    const QFileInfo file(path);
    const QStringList folders{QDir::cleanPath(studio.settings->imagesCacheDirectory),
                              VexoVMSettings::defaultImagesCacheRoot()};
    // The parent folder must be one of the two itself. A file in a subfolder, or one of the same
    // name elsewhere, gets no source.
    if (!folders.contains(file.path())) return {};
    // Here the file name alone decides, and the first template that matches wins.
    for (const VMTemplateItem& item : VMTemplateCatalog::allTemplates())
        if (item.directISOURL && QUrl(*item.directISOURL).fileName() == file.fileName()) return item.directISOURL;
    return {};
}

void VMStudioImages::presentWizardFor(const VMDownloadJob& job) {
    const QList<VMTemplateItem>& all = VMTemplateCatalog::allTemplates();
    const auto item = std::ranges::find(all, job.sourceURL.toString(), &VMTemplateItem::directISOURL);
    // A source that isn't in the catalogue still opens the wizard with the file, just without a
    // template.
    studio.presentCreationWizard(item == all.end() ? std::nullopt : std::optional(*item), job.destinationPath);
}

Operation VMStudioImages::computeSHA256ForPickedImage() {
    const QString picked = co_await studio.work().chooseFile({.folder = studio.settings->imagesCacheDirectory});
    // Numbers the calculations: if a second image is picked while the first is still being read,
    // the first ends with turn 1 against a count of 2, and its result is dropped below.
    const int turn = ++m_checksumsAsked;
    verifiedSHA256Path = QFileInfo(picked).fileName();
    verifiedSHA256Result = vexoText("Computing streaming SHA-256…", "SHA-256 hesaplanıyor…");
    QString result;
    try {
        result = co_await Platform::inBackground(VMImageDownloaderService::computeStreamingSHA256, picked);
    } catch (const Platform::Error& error) {
        // The error's text takes the place of the checksum, so the line that says it is being
        // computed doesn't stay.
        result = error.text();
    }
    if (turn == m_checksumsAsked) verifiedSHA256Result = result;
    co_return {};
}
