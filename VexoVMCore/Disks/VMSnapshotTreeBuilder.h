#pragma once
#include "VexoVMCore/Machines/VMSnapshot.h"
#include <QList>

// One row of the tree of snapshots, with what it takes to draw the lines to its left.
struct VMSnapshotTreeNode {
    // More than a screen shows. Without a limit a chain would take memory by the square of its length.
    static constexpr qsizetype mostGuides = 256;

    VMSnapshot snapshot;
    int depth = 0;
    bool isLastSibling = false;
    QList<bool> ancestorHasMoreSiblings; // from depth 1 down to the parent
    int childrenCount = 0;
    bool isActiveBranchTip = false; // the machine's present state descends from it
    bool operator==(const VMSnapshotTreeNode&) const = default;
};

namespace VMSnapshotTreeBuilder {
// One row a snapshot, each followed by its children, the older first.
QList<VMSnapshotTreeNode> buildTree(QList<VMSnapshot> snapshots, std::optional<QUuid> activeSnapshotID);
} // namespace VMSnapshotTreeBuilder
