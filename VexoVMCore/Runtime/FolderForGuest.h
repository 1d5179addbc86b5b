#pragma once
#include <QTemporaryDir>
#include <memory>

// QEMU's disk made of a folder follows links, also those that another guest places there while it runs. So it is made
// of a copy that holds only the folder's own files, and that no guest can write to. The copy goes with the last
// pointer. Throws Platform::Error for what has no room on such a disk.
std::shared_ptr<QTemporaryDir> folderForGuest(const QString& folder, const QString& storageRoot);
