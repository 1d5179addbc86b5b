/*
 * Turns a flat list of snapshots into the rows of a tree, each parent directly before what is
 * below it and siblings oldest first. buildTree() sorts them, groups them by parent and has
 * Forest::place() walk down from the top, then once more for those it didn't reach. Forest points
 * into the sorted list, which must not change until the rows are made.
 */
#include "VexoVMCore/Disks/VMSnapshotTreeBuilder.h"
#include <QHash>
#include <QSet>

namespace {

struct Forest {
    QHash<QUuid, QList<const VMSnapshot*>> children;
    std::optional<QUuid> active;
    QSet<QUuid> placed;
    QList<VMSnapshotTreeNode> rows;

    // Without recursion: a stranger's archive may chain more snapshots than the stack has room for.
    void place(const QList<const VMSnapshot*>& top) {
        struct Waiting {
            const VMSnapshot* snapshot;
            int depth;
            bool isLast;
            QList<bool> guides;
        };
        QList<Waiting> stack;
        const auto push = [&](const QList<const VMSnapshot*>& siblings, int depth, const QList<bool>& guides) {
            // Pushed backwards, since the stack hands out the last one first.
            for (qsizetype i = siblings.size() - 1; i >= 0; --i)
                stack.append({siblings[i], depth, i == siblings.size() - 1, guides});
        };
        push(top, 0, {});
        while (!stack.isEmpty()) {
            auto [snapshot, depth, isLast, guides] = stack.takeLast();
            // Ends circles and drops a repeated identifier.
            if (placed.contains(snapshot->id)) continue;
            placed.insert(snapshot->id);
            QList<const VMSnapshot*> below;
            for (const VMSnapshot* child : children.value(snapshot->id))
                if (!placed.contains(child->id)) below.append(child);
            rows.append({*snapshot, depth, isLast, guides, int(below.size()), active == snapshot->id});
            // Tells the rows below whether this one's line goes on past them: true if a sibling
            // follows. Top rows add none. The cap keeps a long chain from storing ever longer
            // lists.
            if (depth > 0 && guides.size() < VMSnapshotTreeNode::mostGuides) guides.append(!isLast);
            push(below, depth + 1, guides);
        }
    }
};

} // namespace

QList<VMSnapshotTreeNode> VMSnapshotTreeBuilder::buildTree(QList<VMSnapshot> snapshots, std::optional<QUuid> active) {
    std::sort(snapshots.begin(), snapshots.end(), [](const VMSnapshot& a, const VMSnapshot& b) {
        // The identifier settles equal times, so the order is the same on each call.
        return a.createdAt != b.createdAt ? a.createdAt < b.createdAt : a.id.toString() < b.id.toString();
    });
    QSet<QUuid> known;
    for (const VMSnapshot& snapshot : snapshots) known.insert(snapshot.id);

    Forest forest{.active = active};
    QList<const VMSnapshot*> top;
    for (const VMSnapshot& snapshot : snapshots) {
        const auto& parent = snapshot.parentSnapshotID;
        // A snapshot that names itself or an unknown parent goes to the top, so it isn't lost.
        const bool isChild = parent && *parent != snapshot.id && known.contains(*parent);
        (isChild ? forest.children[*parent] : top).append(&snapshot);
    }
    // With A and B as each other's parent nothing is at the top, so the older becomes the root and
    // the other its child.
    if (top.isEmpty() && !snapshots.isEmpty()) top.append(&snapshots.first());
    forest.place(top);

    // What is left names its parents in a circle.
    QList<const VMSnapshot*> circular;
    for (const VMSnapshot& snapshot : snapshots)
        if (!forest.placed.contains(snapshot.id)) circular.append(&snapshot);
    forest.place(circular);
    return forest.rows;
}
