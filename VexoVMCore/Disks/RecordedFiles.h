#pragma once

struct VMMachineSpec;

// A machine's data disks and its snapshots' files, by their paths.
QStringList recordedFiles(const VMMachineSpec& machine);

// Of these files and folders, those that a record names: a machine may stand in the list twice, with one folder.
// Blocks.
QStringList namedByAny(const QList<VMMachineSpec>& machines, const QStringList& paths);
