#pragma once
#include <QTemporaryDir>
#include <memory>
#include <stop_token>

// QEMU's disk made of a folder follows links, also those that another guest places there while it runs. So it is made
// of a copy that holds only the folder's own files, and that no guest can write to. The copy goes with the last
// pointer. Throws Platform::Error for what has no room on such a disk, or would keep QEMU busy for long.
std::shared_ptr<QTemporaryDir> folderForGuest(const QString& folder, const QString& storageRoot,
                                              const std::stop_token& stop = {});
