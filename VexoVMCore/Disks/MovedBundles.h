#pragma once
#include "VexoVMCore/Machines/VMStore.h"

// The inventory holds absolute paths. A backup that comes back under another home, or machines that were moved to
// another drive, are found again by the names of their folders.
namespace MovedBundles {

// Where the machine's folder is now, if it's gone from its place: in the storage folder or in the home's own. None as
// well while another record has that folder. Blocks.
struct Found {
    QString path;
    QDateTime lastWritten;
    bool isOutdated = false; // it is a copy: the machine has run on since, and only a person can want that back
};
std::optional<Found> find(const VMMachineSpec& machine, const VMStore::PersistedState& inventory);
// After a run or a rollback: its files are the latest, however long its guest has written nothing. Blocks.
void wasUsed(const VMMachineSpec& machine);

// Machines' folders in this one that no record names, or it is one of them: they came without their list. Blocks.
QStringList unlisted(const QString& folder, const QList<VMMachineSpec>& machines);

// The record's paths follow its folder, and whatever came along beside it.
void follow(VMMachineSpec& machine, const QString& bundlePath);

// The usual folders of another home become this one's.
void settle(VexoVMSettings& settings);

} // namespace MovedBundles
