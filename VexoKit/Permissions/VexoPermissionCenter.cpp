/*
 * Answers what the desktop lets this program do, and which folders a scan should treat as guarded.
 * The grant questions are decided from environment variables and from trial looks at guarded
 * files, while the folder questions are pure comparisons of normalized paths. Classification and
 * the skip test share one list of Library subfolders, but the first matches whole trees and the
 * second matches single folders. The skip test is meant to be asked at each folder on the way
 * down.
 */
#include "VexoKit/Permissions/VexoPermissionCenter.h"
#include "VexoKit/Permissions/NormalizedPath.h"

QUrl settingsURL(VexoSystemPermissionKind kind) {
    // The order must follow VexoSystemPermissionKind, since the enum value is the index:
    // fullDiskAccess is 3 and gives AllFiles. A new kind needs its entry at the same position, or
    // the index runs past the list.
    static const QStringList panes{"Accessibility", "ScreenCapture", "AudioCapture", "AllFiles",    "FilesAndFolders",
                                   "Automation",    "Camera",        "Microphone",   "LocalNetwork"};
    return QUrl("x-apple.systempreferences:com.apple.preference.security?Privacy_" + panes[int(kind)]);
}

// Paths are relative to Library in the home folder. An entry added here changes both
// classifyProtectedFolder and the skip test.
static const QStringList& tccTrapLibrarySubpaths() {
    static const QStringList subpaths{"Accounts",
                                      "Application Support/AddressBook",
                                      "Application Support/CallHistoryDB",
                                      "Application Support/MobileSync",
                                      "Application Support/com.apple.TCC",
                                      "Biome",
                                      "Calendars",
                                      "CloudStorage",
                                      "Contacts",
                                      "Containers",
                                      "Cookies",
                                      "Group Containers",
                                      "HomeKit",
                                      "Mail",
                                      "Messages",
                                      "Mobile Documents",
                                      "PersonalizationPortrait",
                                      "Reminders",
                                      "Safari",
                                      "Suggestions"};
    return subpaths;
}

// The folder counts as inside itself. The added slash keeps /home/a/Documents2 out of
// /home/a/Documents; the root goes without it, because no normalized path starts with two slashes.
static bool isInside(const QString& path, const QString& folder) {
    return path == folder || path.startsWith(folder == u"/" ? folder : folder + u'/');
}

static QString below(const QString& folder, const QString& name) { return QDir(folder).filePath(name); }

// A Wayland session often sets DISPLAY as well, for its X11 bridge, so DISPLAY alone would not
// prove plain X11.
static bool isPlainX11() {
    return qEnvironmentVariableIsSet("DISPLAY") && !qEnvironmentVariableIsSet("WAYLAND_DISPLAY");
}

namespace VexoPermissionCenter {

bool isAccessibilityGranted() { return isPlainX11(); }
bool isScreenRecordingGranted() { return isPlainX11(); }

// One readable probe is enough. A missing file counts as unreadable, so false does not tell a
// refusal from a home without these files.
bool isFullDiskAccessGranted(const QString& homeDirectory, bool includeSystemTCCProbe) {
    QStringList probes;
    if (includeSystemTCCProbe) probes << "/Library/Application Support/com.apple.TCC/TCC.db";
    for (const char* guarded : {"Library/Safari/Bookmarks.plist", "Library/Messages/chat.db", "Library/Mail", ".Trash"})
        probes << below(normalizedPath(homeDirectory), guarded);
    return std::ranges::any_of(probes, [](const QString& path) { return QFileInfo(path).isReadable(); });
}

VexoCodeSignatureStatus codeSignatureStatus(const QString& path) {
    return {QFileInfo::exists(path) ? VexoCodeSignatureStatus::unsigned_ : VexoCodeSignatureStatus::unknown};
}

// Certificate wording is tested before cdhash, so a requirement that names both counts as stable.
// Text that matches neither is dropped and the result is unknown.
VexoCodeSignatureStatus classifyCodeRequirement(const QString& requirement) {
    const QString text = requirement.trimmed();
    const auto names = [&](const QString& words) { return text.contains(words, Qt::CaseInsensitive); };
    if (names("certificate root") || names("certificate leaf") || names("anchor apple"))
        return {VexoCodeSignatureStatus::stableCertificate, text};
    if (names("cdhash")) return {VexoCodeSignatureStatus::adHocCDHash, text};
    return {};
}

std::optional<VexoProtectedFolderCategory> classifyProtectedFolder(const QString& path, const QString& homeDirectory) {
    using enum VexoProtectedFolderCategory;
    const QString folder = normalizedPath(path), home = normalizedPath(homeDirectory);
    // The slash added to both sides makes the ending close a path component: Trip.photoslibrary
    // and everything below it match, Trip.photoslibrary.bak does not.
    const auto isInBundle = [&](const QString& ending) { return (folder.toLower() + u'/').contains(ending + u'/'); };
    const auto isAtHomeIn = [&](const QString& name) { return isInside(folder, below(home, name)); };
    // Bundles come before the home folders, so a photo library kept in Documents is reported as
    // photosLibrary.
    if (isInBundle(".photoslibrary")) return photosLibrary;
    if (isInBundle(".musiclibrary") || isInBundle(".tvlibrary")) return mediaLibrary;
    if (isAtHomeIn("Desktop")) return desktop;
    if (isAtHomeIn("Documents")) return documents;
    if (isAtHomeIn("Downloads")) return downloads;
    for (const QString& trap : tccTrapLibrarySubpaths())
        if (isAtHomeIn("Library/" + trap)) return libraryAppData;
    return {};
}

bool shouldSkipSubdirectoryToAvoidTCCPrompts(const QString& path, const QString& explicitRootPath,
                                             bool hasFullDiskAccess, const QString& homeDirectory) {
    const QString folder = normalizedPath(path), root = normalizedPath(explicitRootPath),
                  home = normalizedPath(homeDirectory);
    // For the root ~/Documents/Work this lets ~/Documents through as well, so the later rules
    // cannot cut the scan off from its own start.
    if (hasFullDiskAccess || isInside(root, folder)) return false; // what the user chose, and the way there
    // Only the folder's own name is tested. What lies deeper in a bundle is not recognized here,
    // so the caller must not descend once it got true.
    for (const char* ending : {".photoslibrary", ".musiclibrary", ".tvlibrary"})
        if (folder.endsWith(QLatin1StringView(ending), Qt::CaseInsensitive)) return true;
    // An exact match, unlike in classifyProtectedFolder: ~/Desktop can be skipped, ~/Desktop/Work
    // is not.
    const auto is = [&](const QString& name) { return folder == below(home, name); };
    if (is("Library")) return true;
    // Applies when the scan starts at the home folder or above it, such as at /home.
    if (isInside(home, root) && (is("Desktop") || is("Documents") || is("Downloads") || is(".Trash"))) return true;
    // Matters when the scan started in Library or deeper: from ~/Library, Caches is scanned and
    // Mail is skipped.
    return std::ranges::any_of(tccTrapLibrarySubpaths(), [&](const QString& trap) { return is("Library/" + trap); });
}

bool openSystemSettings(VexoSystemPermissionKind kind, Platform::Desktop& desktop) {
    return desktop.open(settingsURL(kind));
}

} // namespace VexoPermissionCenter
