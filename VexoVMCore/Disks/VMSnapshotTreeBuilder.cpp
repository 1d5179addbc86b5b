#include "VexoVMCore/Disks/VMSnapshotTreeBuilder.h"
#include <QHash>
#include <QSet>

namespace {

struct Forest {
    QHash<QUuid, QList<const VMSnapshot*>> children;
    std::optional<QUuid> active;
    QSet<QUuid> placed;
    QList<VMSnapshotTreeNode> rows;

    void place(const QList<const VMSnapshot*>& siblings, int depth, const QList<bool>& guides) {
        for (qsizetype i = 0; i < siblings.size(); ++i) {
            const VMSnapshot& snapshot = *siblings[i];
            if (placed.contains(snapshot.id)) continue;
            placed.insert(snapshot.id);
            QList<const VMSnapshot*> below;
            for (const VMSnapshot* child : children.value(snapshot.id))
                if (!placed.contains(child->id)) below.append(child);
            const bool last = i == siblings.size() - 1;
            rows.append({snapshot, depth, last, guides, int(below.size()), active == snapshot.id});
            place(below, depth + 1, depth == 0 ? QList<bool>() : guides + QList<bool>{!last});
        }
    }
};

} // namespace

QList<VMSnapshotTreeNode> VMSnapshotTreeBuilder::buildTree(QList<VMSnapshot> snapshots, std::optional<QUuid> active) {
    std::sort(snapshots.begin(), snapshots.end(), [](const VMSnapshot& a, const VMSnapshot& b) {
        return a.createdAt != b.createdAt ? a.createdAt < b.createdAt : a.id.toString() < b.id.toString();
    });
    QSet<QUuid> known;
    for (const VMSnapshot& snapshot : snapshots) known.insert(snapshot.id);

    Forest forest{.active = active};
    QList<const VMSnapshot*> top;
    for (const VMSnapshot& snapshot : snapshots) {
        const auto& parent = snapshot.parentSnapshotID;
        const bool isChild = parent && *parent != snapshot.id && known.contains(*parent);
        (isChild ? forest.children[*parent] : top).append(&snapshot);
    }
    if (top.isEmpty() && !snapshots.isEmpty()) top.append(&snapshots.first());
    forest.place(top, 0, {});

    // What is left names its parents in a circle.
    QList<const VMSnapshot*> circular;
    for (const VMSnapshot& snapshot : snapshots)
        if (!forest.placed.contains(snapshot.id)) circular.append(&snapshot);
    forest.place(circular, 0, {});
    return forest.rows;
}
