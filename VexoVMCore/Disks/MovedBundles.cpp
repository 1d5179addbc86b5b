#include "VexoVMCore/Disks/MovedBundles.h"
#include "Platform/Foundation/Files.h"
#include <QDir>

namespace MovedBundles {

static bool isFolder(const QString& path) { return QFileInfo(path).isDir(); }

std::optional<QString> find(const VMMachineSpec& machine, const VMStore::PersistedState& inventory) {
    const QString known = QDir::cleanPath(machine.bundlePath), name = QFileInfo(known).fileName();
    if (name.isEmpty() || isFolder(known)) return {};
    for (const QString& root : {inventory.settings.vmStorageRootPath, VexoVMSettings::defaultStorageRoot()}) {
        const QString path = QDir::cleanPath(root) + u'/' + name;
        const auto hasIt = [&](const VMMachineSpec& other) { return QDir::cleanPath(other.bundlePath) == path; };
        if (isFolder(path) && std::ranges::none_of(inventory.machines, hasIt)) return path;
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
    if (path == usual || !path.endsWith(inHome) || isFolder(path)) return false;
    return QFileInfo(path.chopped(inHome.size())).path() == QFileInfo(home).path();
}

bool settle(VMStore::PersistedState& inventory) {
    const VMStore::PersistedState before = inventory;
    VexoVMSettings& settings = inventory.settings;
    for (const auto& [path, usual] :
         {std::pair{&settings.vmStorageRootPath, VexoVMSettings::defaultStorageRoot()},
          std::pair{&settings.imagesCacheDirectory, VexoVMSettings::defaultImagesCacheRoot()}})
        if (isOfAnotherHome(*path, usual)) *path = usual;
    for (VMMachineSpec& machine : inventory.machines)
        if (const auto path = find(machine, inventory)) follow(machine, *path);
    return inventory != before;
}

} // namespace MovedBundles
