#pragma once
#include "VexoVMCore/Disks/Foreign/ImageFile.h"
#include <optional>
#include <stop_token>

// What has to be known of a QCOW2 image before it is converted. The layout is that of QEMU's docs/interop/qcow2.txt.
class Qcow2File {
public:
    static constexpr char magic[] = "QFI\xfb";

    explicit Qcow2File(const QString& path); // throws VMDiskError for another kind of file

    QByteArray backingFile, backingFormat; // empty: none
    std::optional<QByteArray> dataFile;    // holds the guest's data in the image's place

    // Whether all that its tables point to is there. QEMU takes what is missing for zeros, without a word.
    bool isWhole(quint64 dataFileSize, std::stop_token stop) const;

private:
    void readExtensions(quint64 position);
    quint64 endOfData(const char* entry, quint64 guestPosition) const;
    quint64 clusterSize() const { return quint64(1) << m_clusterBits; }

    ImageFile m_file;
    quint32 m_clusterBits = 0;
    quint64 m_diskSize = 0;
    bool m_hasSubclusters = false;
};
