#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "VexoVM/Controller/Shared/Operation.h"
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVMCore/Machines/VMDownloadJob.h"

class VMStudioViewModel;
struct VMAbilities;

// One showing of the new-machine sheet: its form, filled with what the studio was asked to start from, and all that
// the sheet asks of the studio and the desktop.
class VMCreationWizard : public Platform::TaskOwner {
public:
    explicit VMCreationWizard(VMStudioViewModel& studio);

    VMStudioViewModel& studio;
    VMCreationFormState form;
    Platform::Published<bool> lacksSSHKey; // that a seed could give to the guest
    const HostVirtualizationCapabilities& host() const;
    QString machineName() const;   // that it will get
    qint64 cpuCount() const;       // likewise
    VMAbilities abilities() const; // of the machine that the form describes

    // Its boot loaders tell what it starts on. Where there are none, the person is told so, and asked for the processor
    // unless its name tells that.
    void attachImage(const QString& path);
    Platform::Published<QString> whyNotAttached;
    bool startsNothing() const;
    QString whyNothingBoots() const; // empty when something will, as far as can be told
    bool lacksConverter() const;     // without which a disk is neither looked into nor imported
    QCoro::Task<> pickInstallerImage();
    static std::optional<QString> imageAmong(const QStringList& files);
    std::optional<QString> libraryImage(const VMTemplateItem& item) const; // that an earlier download left
    void download(const VMTemplateItem& item); // and attach it, unless another image is chosen meanwhile
    std::optional<VMDownloadJob> downloadOf(const VMTemplateItem& item) const; // the newest
    std::optional<VMDownloadJob> unfinishedDownload() const; // of the chosen image, or of the template's without one
    void openOfficialPage(const VMTemplateItem& item);
    QCoro::Task<> pickSharedFolder();

    QString refusedUser() const; // why the new guest can't have the login that was typed; empty when it can
    void submitCreation();       // closes the sheet once the machine is there
    bool isSubmitted() const { return *m_isSubmitted && searchIs(BootLoaderSearch::running); } // and waits for that
    Platform::Published<QString> whyNotCreated;
    void dismiss();

private:
    QCoro::Task<> configureInitialState();
    QCoro::Task<> lookForSSHKey();
    QCoro::Task<> lookInto(QString image);
    QCoro::Task<> closeAfter(Operation creation);

    struct BootLoaderSearch {
        enum State { over, running, inVain, refused };
        QString image;
        State state = over;
        bool operator==(const BootLoaderSearch&) const = default;
    };
    // Of no concern any more once another image is chosen, or none.
    bool searchIs(BootLoaderSearch::State state) const {
        return m_search->state == state && m_search->image == *form.isoPath;
    }
    Platform::Published<BootLoaderSearch> m_search;
    std::optional<Platform::Observation> m_openedImages, m_awaitedDownload;
    Platform::Published<bool> m_isSubmitted; // while the image is still being looked at
    bool m_isCreating = false;
};
