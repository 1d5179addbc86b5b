#include "VexoVMCore/Disks/MovedBundles.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include <QDir>

namespace MovedBundles {

static bool isFolder(const QString& path) { return QFileInfo(path).isDir(); }
static bool answers(const QString& path) { return Platform::driveAnswers(QFileInfo(path).path()); }

std::optional<QString> find(const VMMachineSpec& machine, const VMStore::PersistedState& inventory) {
    const QString known = QDir::cleanPath(machine.bundlePath), name = QFileInfo(known).fileName();
    if (name.isEmpty() || !answers(known) || isFolder(known)) return {};
    for (const QString& root : {inventory.settings.vmStorageRootPath, VexoVMSettings::defaultStorageRoot()}) {
        const QString path = QDir::cleanPath(root) + u'/' + name;
        const auto hasIt = [&](const VMMachineSpec& other) { return QDir::cleanPath(other.bundlePath) == path; };
        if (answers(path) && isFolder(path) && std::ranges::none_of(inventory.machines, hasIt)) return path;
    }
    return {};
}

void follow(VMMachineSpec& machine, const QString& bundlePath) {
    const QString from = QFileInfo(QDir::cleanPath(machine.bundlePath)).path() + u'/',
                  to = QFileInfo(bundlePath).path() + u'/';
    machine.bundlePath = bundlePath;
    const auto moved = [&](const QString& path) {
        const QString there = to + path.mid(from.size());
        return path.startsWith(from) && QFileInfo::exists(there) ? there : path;
    };
    for (auto* path :
         {&machine.isoInstallerPath, &machine.linuxKernelPath, &machine.linuxInitrdPath, &machine.cloudInitSeedISOPath})
        if (*path) *path = moved(**path);
    for (VMSharedFolder& folder : machine.sharedFolders) folder.hostPath = moved(folder.hostPath);
}

// The usual folder of a home beside this one. Any other may lie on a drive that comes back.
static bool isOfAnotherHome(const QString& path, const QString& usual) {
    const QString home = Platform::Files::home(), inHome = usual.mid(home.size());
    if (path == usual || !path.endsWith(inHome)) return false;
    return QFileInfo(path.chopped(inHome.size())).path() == QFileInfo(home).path() && !isFolder(path);
}

void settle(VexoVMSettings& settings) {
    for (const auto& [path, usual] :
         {std::pair{&settings.vmStorageRootPath, VexoVMSettings::defaultStorageRoot()},
          std::pair{&settings.imagesCacheDirectory, VexoVMSettings::defaultImagesCacheRoot()}})
        if (isOfAnotherHome(*path, usual)) *path = usual;
}

} // namespace MovedBundles
