#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Machines/VMDownloadJob.h"

class QMimeData;
class VMStudioViewModel;

// One showing of the new-machine sheet: its form, filled with what the studio was asked to start from, and all that
// the sheet asks of the studio and the desktop.
class VMCreationWizard : public Platform::TaskOwner {
public:
    explicit VMCreationWizard(VMStudioViewModel& studio);

    VMStudioViewModel& studio;
    VMCreationFormState form;
    Platform::Published<bool> lacksSSHKey; // that a seed could give to the guest
    const HostVirtualizationCapabilities& host() const;

    void attachImage(const QString& path);
    QCoro::Task<> pickInstallerImage();
    static std::optional<QString> droppedImage(const QMimeData& data);
    void download(const VMTemplateItem& item); // and attach it, unless another image is chosen meanwhile
    std::optional<VMDownloadJob> downloadOf(const VMTemplateItem& item) const; // the newest
    void openOfficialPage(const VMTemplateItem& item);
    QCoro::Task<> pickSharedFolder();
    void copyCommand(const QString& command);

    void submitCreation(); // the studio reports how it went
    void dismiss();

private:
    QCoro::Task<> configureInitialState();
    QCoro::Task<> lookForSSHKey();

    std::optional<Platform::Observation> m_openedImages, m_awaitedDownload;
};
