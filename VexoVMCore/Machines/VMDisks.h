#pragma once
#include <QString>
#include <QUuid>

// A further disk image in the machine's folder of extra disks. Open it by VMMachineSpec::extraDiskPath().
struct VMExtraDisk {
    QUuid id;
    QString name, filename;
    qint64 sizeGB = 1;
    bool readOnly = false;
    bool operator==(const VMExtraDisk&) const = default;

    static void fields(auto& f) {
        f.required("id", &VMExtraDisk::id);
        f.required("name", &VMExtraDisk::name);
        f.required("filename", &VMExtraDisk::filename);
        f.required("sizeGB", &VMExtraDisk::sizeGB);
        f.required("readOnly", &VMExtraDisk::readOnly);
    }
};

// A disk that the guest reaches over the network block device protocol.
struct VMNetworkBlockDisk {
    static constexpr int defaultPort = 10809;

    QUuid id;
    QString name, nbdURL;
    bool readOnly = false;
    bool operator==(const VMNetworkBlockDisk&) const = default;

    bool isServedByItsHost() const;                       // so that on another, its address means another disk, if any
    bool isSameAs(const VMNetworkBlockDisk& other) const; // however its address is written

    static void fields(auto& f) {
        f.required("id", &VMNetworkBlockDisk::id);
        f.required("name", &VMNetworkBlockDisk::name);
        f.required("nbdURL", &VMNetworkBlockDisk::nbdURL);
        f.required("readOnly", &VMNetworkBlockDisk::readOnly);
    }
};
