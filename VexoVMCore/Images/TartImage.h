#pragma once
#include "VexoVMCore/Images/OCIManifestSummary.h"

struct VMMachineSpec;

// What a manifest says of a Tart machine. Throws OCIError for an image that is none, or that can't run here.
struct TartImage {
    // A stretch of the raw disk.
    struct DiskLayer {
        OCILayerDescriptor blob;
        qint64 offset = 0, size = 0; // unpacked
        QString digest;              // the same
    };

    explicit TartImage(const OCIManifestSummary& manifest);
    VMMachineSpec machineFrom(const QByteArray& configuration) const;

    OCIImageReference reference;
    OCILayerDescriptor configuration;
    QList<DiskLayer> diskLayers;
    qint64 diskBytes = 0, compressedBytes = 0;
};
