#pragma once
#include "Platform/Desktop/Desktop.h"

enum class VexoSystemPermissionKind {
    accessibility,
    screenRecording,
    systemAudio,
    fullDiskAccess,
    filesAndFolders,
    automation,
    camera,
    microphone,
    localNetwork
};
QUrl settingsURL(VexoSystemPermissionKind kind);

struct VexoCodeSignatureStatus {
    enum Kind { stableCertificate, adHocCDHash, unsigned_, unknown } kind = unknown;
    QString requirement = {}; // of what is signed
    bool operator==(const VexoCodeSignatureStatus&) const = default;

    bool isStableForTCC() const { return kind == stableCertificate; }
    QString requirementSummary() const {
        return kind == unsigned_ ? "unsigned" : kind == unknown ? "unknown" : requirement;
    }
};

enum class VexoProtectedFolderCategory {
    desktop,
    documents,
    downloads,
    removableVolume,
    networkVolume,
    libraryAppData,
    photosLibrary,
    mediaLibrary
};

// What the host lets a program do without asking the user, and the folders that a scan had better leave alone. Nothing
// here asks the user; the probes wait for the disk.
namespace VexoPermissionCenter {

// X11 lets every program watch and drive the others. Wayland lets none without a question each time.
bool isAccessibilityGranted();
bool isScreenRecordingGranted();
bool isFullDiskAccessGranted(const QString& homeDirectory, bool includeSystemTCCProbe);

VexoCodeSignatureStatus codeSignatureStatus(const QString& path); // programs carry no signature here
VexoCodeSignatureStatus classifyCodeRequirement(const QString& requirement);

std::optional<VexoProtectedFolderCategory> classifyProtectedFolder(const QString& path, const QString& homeDirectory);
bool shouldSkipSubdirectoryToAvoidTCCPrompts(const QString& path, const QString& explicitRootPath,
                                             bool hasFullDiskAccess, const QString& homeDirectory);

bool openSystemSettings(VexoSystemPermissionKind kind,
                        Platform::Desktop& desktop); // false where nothing takes the address

} // namespace VexoPermissionCenter
