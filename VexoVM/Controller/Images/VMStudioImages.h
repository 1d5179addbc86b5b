#pragma once
#include "VexoVM/Controller/Images/CachedImageEntry.h"
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Images/OCIManifestSummary.h"
#include "VexoVMCore/Images/TartPullProgress.h"
#include "VexoVMCore/Images/VMImageDownloaderService.h"
#include "VexoVMCore/Machines/VMCloudInitConfig.h"
#include "VexoVMCore/Provisioning/FirstBootPasswords.h"
#include "VexoVMCore/Provisioning/VMWindowsUnattendConfig.h"

// Images of operating systems, and the seeds that set a machine up at its first start.
class VMStudioImages : public VMStudioCapability {
public:
    explicit VMStudioImages(VMStudioViewModel& studio);
    ~VMStudioImages();

    // The images folder, and what is on its way there.
    VMImageDownloaderService downloader;
    Platform::Published<QList<VMDownloadJob>> downloadJobs; // newest first
    Platform::Published<QList<CachedImageEntry>> cachedImages;
    Platform::Published<QString> verifiedSHA256Path, verifiedSHA256Result; // of the file that was picked last
    void refreshCachedImages();                                            // returns at once
    Operation startInAppISODownload(VMTemplateItem item); // its official page, where it has no direct address
    Operation openURLInSuiteDownloadManager(QString url); // in the browser, where the suite has none
    // Returns once it is there, or isn't wanted any more: that may depend on what is published.
    QCoro::Task<> fetchImage(QString title, QString url, QString path, std::function<bool()> isWanted);
    std::optional<QString> sourceOf(const QString& path) const; // where a file of the images folder comes from
    void presentWizardFor(const VMDownloadJob& job);
    Operation computeSHA256ForPickedImage();

    // Machines from a registry. A new pull ends the one before, and asks about that.
    Platform::Published<std::optional<OCIManifestSummary>> inspectedOCIManifest;
    Platform::Published<std::optional<TartPullProgress>> activeTartPull;
    Operation inspectOCIImage(QString reference);
    Operation pullTartOCIImage(QString reference, std::optional<QString> customName = {}, bool byLink = false,
                               Asker by = Asker::person);
    void cancelTartOCIPull();

    // How the user gets into a new guest: absent until it has been looked up.
    struct FirstBootLogin {
        FirstBootPasswords passwords;
        QString sshPublicKey;
        bool operator==(const FirstBootLogin&) const = default;
    };
    Platform::Published<std::optional<FirstBootLogin>> firstBootLogin;
    QCoro::Task<FirstBootLogin> lookUpFirstBootLogin(FirstBootPasswords (*look)() = FirstBootPasswords::load);
    Operation saveFirstBootPasswords(FirstBootPasswords passwords);
    static VMWindowsUnattendConfig windowsPreset(); // for the language in force

    // A machine has one seed, which its guest sees from its next start on. An empty password stands for the first-boot
    // one.
    Operation buildFirstBootSeed(QUuid id); // the usual one, if its system takes any
    Operation buildAndAttachCloudInitISO(QUuid id, VMCloudInitConfig config);
    Operation buildAndAttachWindowsUnattendISO(QUuid id, VMWindowsUnattendConfig config);
    Operation detachCloudInitISO(QUuid id);
    QString whenDiscAppears(const QUuid& id) const; // a remark, or nothing where that is the next start

private:
    void downloadReported(const VMDownloadJob& job);
    void goOnSettingUp(const VMDownloadJob& job);
    QCoro::Task<> listCachedImages();
    QCoro::Task<> confirmEndOfPull(Asker by);
    QCoro::Task<QString> firstBootPassword(QString FirstBootPasswords::*ofGuests);

    int m_checksumsAsked = 0, m_inspectionsAsked = 0;
    std::stop_source m_tartPull;
};
