/*
 * Holds a manifest read from JSON: the reader calls fields() with a visitor, which ties each key
 * to its member.
 */
#pragma once
#include "VexoVMCore/Images/OCIImageReference.h"
#include <QList>
#include <QMap>

// One blob of an image.
struct OCILayerDescriptor {
    QString mediaType, digest;
    qint64 size = 0;
    QMap<QString, QString> annotations;
    bool operator==(const OCILayerDescriptor&) const = default;

    static void fields(auto& f) {
        f.required("mediaType", &OCILayerDescriptor::mediaType);
        f.required("digest", &OCILayerDescriptor::digest);
        f.required("size", &OCILayerDescriptor::size);
        f.field("annotations", &OCILayerDescriptor::annotations);
    }
};

// What an image consists of.
struct OCIManifestSummary {
    OCIImageReference reference;
    QString mediaType;
    QList<OCILayerDescriptor> layers;
    QMap<QString, QString> annotations;
    bool operator==(const OCIManifestSummary&) const = default;

    qint64 totalBytes() const {
        qint64 total = 0;
        // No overflow with checked sizes: at 2^42 bytes each it would take 2^21 layers, more than
        // fit into a manifest of 4 MiB.
        for (const OCILayerDescriptor& layer : layers) total += layer.size;
        return total;
    }

    static void fields(auto& f) {
        // `reference` isn't in the JSON; OCIRegistryPullEngine::manifest() sets it afterwards. An
        // index has no layers, so its list stays empty.
        f.field("mediaType", &OCIManifestSummary::mediaType);
        f.field("layers", &OCIManifestSummary::layers);
        f.field("annotations", &OCIManifestSummary::annotations);
    }
};
