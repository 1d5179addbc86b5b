#pragma once
#include "VexoVMCore/Disks/Foreign/ImageFile.h"
#include <stop_token>

// The files that a VMDK names. QEMU can't be told which extents to open, so every line that it might take for one
// counts here.
class VmdkFile {
public:
    struct Extent {
        QByteArray name;
        bool isFlat = false;                  // raw data; any other is a VMDK itself
        quint64 firstSector = 0, sectors = 0; // of a flat one, within its file
    };

    explicit VmdkFile(const QString& path) : m_file(path) {}
    QList<Extent> extents() const;
    QByteArray parent() const; // empty: none
    bool holdsItsGrains(std::stop_token stop) const;

private:
    bool isSparse() const;
    QString descriptorAt(quint64 sector) const;

    ImageFile m_file;
};
