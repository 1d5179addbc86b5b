#pragma once
#include <QString>

// A file or folder that waits on the host until its guest has fetched it.
struct VMDroppedItemRecord {
    QString id;
    QString name; // for the guest; a folder's ends in ".zip"
    qint64 sizeBytes = 0;
    bool isArchiveFolder = false;
    QString stagedPath;
    bool operator==(const VMDroppedItemRecord&) const = default;

    static void fields(auto& f) {
        f.required("id", &VMDroppedItemRecord::id);
        f.required("name", &VMDroppedItemRecord::name);
        f.required("sizeBytes", &VMDroppedItemRecord::sizeBytes);
        f.required("isArchiveFolder", &VMDroppedItemRecord::isArchiveFolder);
        f.required("stagedPath", &VMDroppedItemRecord::stagedPath);
    }
};
