#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVM/Wizard/Form/ImageNameHints.h"
#include "VexoVM/Wizard/Form/VMWorkloadTier.h"
#include "VexoVMCore/Images/BootLoaders.h"
#include "VexoVMCore/Machines/VMDisplayPreset.h"
#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include "VexoVMCore/Machines/VMSharedFolder.h"
#include "VexoVMCore/Machines/VMTemplateItem.h"

enum class VMCreationStep { systemAndTemplate, computeAndStorage, mediaNetworkAndFeatures };

// Every choice of the new-machine wizard. Writing a field never changes another: the operations keep them consistent.
// A choice that doesn't apply to the guest keeps its value, and the request leaves it out. Nothing here touches a file.
class VMCreationFormState {
    template<class T> using Field = Platform::Published<T>;
    using Host = HostVirtualizationCapabilities;

public:
    explicit VMCreationFormState(const Field<Host>& host) : m_host(host) {}

    Field<VMCreationStep> step{VMCreationStep::systemAndTemplate};
    Field<std::optional<QString>> selectedTemplateID{"ubuntu-2404-arm64"};
    Field<std::optional<VMWorkloadTier>> selectedWorkloadTier{VMWorkloadTier::balanced};
    Field<QString> templateSearchQuery;

    Field<QString> name;
    Field<QSet<quint16>> takenPorts; // of the host, that lead to them
    Field<VMGuestOS> guestOS{VMGuestOS::linux};
    Field<VMArchitecture> architecture{VMArchitecture::arm64Native};
    Field<VMBootMode> bootMode{VMBootMode::efi};
    Field<QString> distroLabel{"Ubuntu 24.04 LTS Server ARM64"}, notes;

    Field<qint64> cpuCount{4}, memoryGB{4}, diskSizeGB{32};
    Field<bool> autoExpandDisk{true};
    Field<qint64> maxAutoExpandDiskGB{256};
    Field<VMStorageBusType> storageBus{VMStorageBusType::virtioBlock};
    Field<VMDiskIOProfile> diskIOProfile{VMDiskIOProfile::balanced};
    Field<QString> displayPresetID{"wuxga"};
    Field<bool> retinaHiDPI{true};

    Field<VMNetworkMode> networkMode{VMNetworkMode::nat};
    Field<QString> bridgedInterfaceID;
    Field<QSet<QString>> selectedPortPresets{QSet<QString>{"SSH"}};
    Field<QList<VMSharedFolder>> sharedFolders;
    Field<bool> enableRosetta{true}, enableRosettaCaching{true}, enableNestedVirt;
    Field<bool> enableAudio{true}, enableClipboardSync{true}, enableSerialConsole{true}, headlessByDefault;

    Field<QString> isoPath;
    Field<bool> importAsBootDisk, autoProvisionSeedISO;
    Field<QString> sshUser{"ubuntu"};
    Field<bool> startImmediately, isDropTargeted;

    // What follows from the fields.
    QString effectiveName() const;
    std::optional<VMTemplateItem> selectedTemplate() const;
    VMDisplayPreset selectedDisplayPreset() const;
    std::optional<QString> bootDiskImportPath() const; // the chosen image is one of these two
    std::optional<QString> effectiveInstallerISOPath() const;
    VMMachineSpec hardware() const; // as far as what the machine can do hangs on it
    bool isLinuxInStudio() const;   // and not in a window of QEMU's own
    bool canProvision() const;      // whether such a guest reads a seed image at its first boot

    // Single choices.
    void togglePortPreset(const QString& label);
    void addSharedFolder(const QString& path);
    void removeSharedFolder(const QUuid& id);
    void toggleSharedFolderReadOnly(const QUuid& id);
    void selectNetworkMode(VMNetworkMode mode);
    void preselectBridgedInterface();

    // Sizes: a tier stays marked until one of them is chosen by hand.
    void applyWorkloadTier(VMWorkloadTier tier);
    void chooseCPUCount(qint64 count);
    void chooseMemoryGB(qint64 size);
    void chooseDiskSizeGB(qint64 size);

    // Choices that bring their defaults along.
    void applyTemplate(const VMTemplateItem& item, bool overwriteName);
    void selectGuestOS(VMGuestOS os);
    void selectArchitecture(VMArchitecture wanted);
    void attachInstallerPath(const QString& path);
    void imageInstalls(const QString& system);                  // as the attached one says, whatever its name
    void imageIsFor(VMArchitecture processor, VMBootMode mode); // the attached one, as a person says
    void imageStartsBy(const BootLoaders& found);               // or as its boot loaders do
    void detachInstaller();
    bool startsOnlyAsDisk() const { return !m_loaders.needsEntry.isEmpty(); } // an installed system, as it was moved

    // The machine that the form describes.
    QList<VMPortForwardRule::Preset> offeredPorts() const; // each at a port of the host that no other machine has
    QList<VMPortForwardRule> activePortForwardRules() const;
    VMMachineSpec requestedMachine() const;
    void applyAutoOptimize();

private:
    // What a person may have changed since it was given. An image that is attached later leaves that alone.
    struct Tuning {
        VMMachineSizes sizes;
        std::optional<VMWorkloadTier> tier;
        VMDiskIOProfile diskIOProfile;
        QSet<QString> ports;
        QString sshUser;
    };
    Tuning tuning() const;
    void keepingTuning(const std::function<void()>& change);
    void keepSizes(const Tuning& chosen, const Tuning& given, bool isForSameSystem);

    void setSizes(const VMMachineSizes& sizes);
    void setRosetta(bool on);
    void suitFirmware();
    void attach(const QString& path, const ImageNameHints& hints);
    void nameAfterImage();
    void forgetNameOfImage();
    bool hasOwnName() const; // one that a person typed
    QString offeredLogin() const;
    void offerLogin(); // unless a person typed another

    const Field<Host>& m_host;
    QString m_usualLogin = *sshUser; // of the system
    Tuning m_given = tuning();       // by the last template, and the sizes by a tier
    QString m_nameOfImage;           // which the machine got, since it tells no system
    ImageNameHints m_hints;          // of the attached image
    BootLoaders m_loaders;           // and its own: they decide the firmware, whatever else is chosen
};
