#pragma once
#include <QDateTime>
#include <QJsonObject>
#include <QStringList>
#include <QUuid>
#include <optional>

enum class VMSnapshotOrigin { person, preBoot, smartGuard };

// A saved point of a machine. Its files lie in the machine's snapshots folder: open them by
// VMMachineSpec::snapshotFilePath().
struct VMSnapshot {
    QUuid id;
    std::optional<QUuid> parentSnapshotID;
    QString name, notes;
    QDateTime createdAt;
    QString diskCloneFilename;
    std::optional<QString> nvramCloneFilename, auxCloneFilename, savedStateCloneFilename;
    bool usedAPFSClone = false; // the disk shares its blocks with the original
    qint64 logicalDiskBytes = 0, diskSizeGB = 0;
    std::optional<VMSnapshotOrigin> origin; // absent from older records
    // What its disk starts on, and its memory fits. Older records have it only with a memory.
    std::optional<QJsonObject> hardware;
    std::optional<QStringList> dataDisks;  // as its memory knows them
    bool pendingAutoGrowPartition = false; // the disk had grown, and its guest had yet to use that
    bool operator==(const VMSnapshot&) const = default;

    bool includesLiveRAMState() const { return savedStateCloneFilename.has_value(); }

    static void fields(auto& f) {
        f.required("id", &VMSnapshot::id);
        f.field("parentSnapshotID", &VMSnapshot::parentSnapshotID);
        f.required("name", &VMSnapshot::name);
        f.required("notes", &VMSnapshot::notes);
        f.required("createdAt", &VMSnapshot::createdAt);
        f.required("diskCloneFilename", &VMSnapshot::diskCloneFilename);
        f.field("nvramCloneFilename", &VMSnapshot::nvramCloneFilename);
        f.field("auxCloneFilename", &VMSnapshot::auxCloneFilename);
        f.field("savedStateCloneFilename", &VMSnapshot::savedStateCloneFilename);
        f.required("usedAPFSClone", &VMSnapshot::usedAPFSClone);
        f.required("logicalDiskBytes", &VMSnapshot::logicalDiskBytes);
        f.field("diskSizeGB", &VMSnapshot::diskSizeGB);
        f.field("origin", &VMSnapshot::origin);
        f.field("hardware", &VMSnapshot::hardware);
        f.field("dataDisks", &VMSnapshot::dataDisks);
        f.field("pendingAutoGrowPartition", &VMSnapshot::pendingAutoGrowPartition);
    }
};
