#include "VexoVMCore/Disks/StorageFolder.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>

StorageFolder::State StorageFolder::look(const QString& folder, bool wasMarked, const QStringList& machines) {
    const QString mark = folder + QStringLiteral("/.vexovm-machines");
    const auto exists = [](const QString& path) { return QFileInfo::exists(path); };
    if (!Platform::driveAnswers(folder, Platform::untilDisksSpin)) return State::away;
    if (exists(mark)) return State::marked;
    if ((wasMarked || !machines.isEmpty()) && std::ranges::none_of(machines, exists)) return State::away;
    try {
        Platform::Files::makeFolder(folder);
        Platform::Files::replace(mark, {});
        return State::marked;
    } catch (const Platform::Files::Error&) { // whoever makes a machine in it will hear of that
        return State::unmarked;
    }
}
