/*
 * Draws a machine's snapshots as an indented tree and runs what the buttons of a row start. The
 * snapshots become nodes with a depth, and a lazy column turns each node into a row: guide lines
 * behind, facts and buttons in front. A click hands a fresh operation to the studio, which asks
 * the person first where that is needed and then calls the studio's snapshot controller. The
 * operations hold the snapshot and the machine's id by value, because the row may be gone before
 * an answer comes.
 */
#include "VexoVM/Snapshots/VMSnapshotTreeView.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Disks/VMSnapshotTreeBuilder.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

Operation askAndRestore(VMStudioViewModel& studio, VMSnapshot snapshot, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    // Fetched before the question, since its text becomes part of it. An empty text adds nothing;
    // another one follows the warning as a paragraph of its own.
    const QString loss = co_await studio.snapshots().whyMemoryStaysAway(snapshot.id, id);
    // The state is read after the wait above, so a machine that started meanwhile counts as active
    // and goes straight to restoreSnapshot. No result of confirmLoss is looked at here: a no can
    // keep the restore from running only by leaving as an exception.
    if (!facts(studio.status(id).state).isActive) // else the studio says why not
        co_await studio.confirmLoss(
            vexoText("Roll '{0}' back to '{1}'?", "'{0}' makinesi '{1}' snapshot'ına döndürülsün mü?",
                     {name, snapshot.name}),
            vexoText("Everything on its main disk and in its saved memory that no snapshot holds is lost. This can't "
                     "be undone.",
                     "Ana diskinde ve kayıtlı belleğinde olup hiçbir snapshot'ta bulunmayan her şey kaybolur. Bu işlem "
                     "geri alınamaz.") +
                (loss.isEmpty() ? loss : "\n\n" + loss),
            vexoText("Roll Back", "Geri Dön"), {.machine = id, .holds = whileAtRest(studio, id)});
    co_return co_await studio.snapshots().restoreSnapshot(snapshot.id, id);
}

Operation askAndDeleteSnapshot(VMStudioViewModel& studio, VMSnapshot snapshot, QUuid id) {
    co_await studio.confirmLoss(
        vexoText("Delete the snapshot '{0}'?", "'{0}' snapshot'ı silinsin mi?", {snapshot.name}),
        vexoText("The machine can't go back to it any more. Its other snapshots stay.",
                 "Makine artık bu noktaya dönemez. Diğer snapshot'ları kalır."),
        vexoText("Delete Snapshot", "Snapshot'ı Sil"), {.machine = id});
    co_return co_await studio.snapshots().deleteSnapshot(snapshot.id, id);
}

// Unlike a restore, this looks at no machine state and asks for a name, so it uses ask and has to
// check the answer itself.
Operation askAndBranch(VMStudioViewModel& studio, VMSnapshot snapshot, QUuid id) {
    const QString loss = co_await studio.snapshots().whyMemoryStaysAway(snapshot.id, id, true);
    const Platform::AlertAnswer answer = co_await studio.ask(
        {.message = vexoText("Branch a New VM from '{0}'", "'{0}' snapshot'ından yeni VM dallandır", {snapshot.name}),
         .information = vexoText("The new machine starts from this snapshot and goes its own way.",
                                 "Yeni makine bu snapshot'tan başlar ve kendi yoluna gider.") +
                        (loss.isEmpty() ? loss : "\n\n" + loss),
         .buttons = {{.title = vexoText("Branch", "Dallandır"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}},
         .field = Platform::Alert::Field{.placeholder = studio.requireMachine(id).name + " [" + snapshot.name + "]"}},
        {.machine = id});
    // The number is the button's place in the list above: 0 is Branch, 1 is Cancel. Reordering the
    // buttons would turn the meaning round. Throwing ends the operation before a machine is made.
    if (answer.button != 0) throw Declined();
    co_return co_await studio.snapshots().branchNewVMFromSnapshot(snapshot.id, id, answer.text);
}

// One level is guideStep wide both in the guides and in the row's padding; the two must agree, or
// the lines miss the row. Half of rowGap goes above a row and half below.
constexpr double guideStep = 16, rowGap = 6;
constexpr int deepestIndent = 8; // deeper ones stand below each other, and say how deep they are

// The lines that lead to a row from its parent, and past it to the siblings of its ancestors.
View treeGuides(const VMSnapshotTreeNode& node) {
    // A root has depth 0, so it gets no columns and a canvas of no width.
    const int levels = std::min(node.depth, deepestIndent);
    return Canvas([node, levels](QPainter& painter, QSizeF size) {
               painter.setPen(QPen(borderStrong, 1.5));
               // Mirroring the painter lets the drawing below count from the leading edge in both
               // directions.
               if (VexoLanguage::current().isRTL()) { // the rows are indented from the right
                   painter.translate(size.width(), 0);
                   painter.scale(-1, 1);
               }
               // At depth 3 the canvas is 48 wide and the columns stand at 8, 24 and 40. The last
               // is the row's own: from it a line runs at half height to 46.
               const double middle = size.height() / 2;
               for (int level = 0; level < levels; ++level) {
                   const double x = (level + 0.5) * guideStep;
                   const bool isOwn = level == levels - 1;
                   // The own column goes on below the middle when a sibling follows. From depth 8
                   // on, the children are indented no further and share this column, so it must go
                   // on for them too. An ancestor's column is drawn at full height or not at all.
                   const bool goesOn =
                       isOwn ? !node.isLastSibling || (node.depth >= deepestIndent && node.childrenCount > 0)
                             : node.ancestorHasMoreSiblings.value(level);
                   if (isOwn || goesOn) painter.drawLine(QLineF(x, 0, x, goesOn ? size.height() : middle));
                   if (isOwn) painter.drawLine(QLineF(x, middle, size.width() - 2, middle));
               }
           })
        .width(levels * guideStep);
}

View snapshotFacts(const VMSnapshotTreeNode& node) {
    const VMSnapshot& snapshot = node.snapshot;
    QStringList details{snapshot.createdAt.toLocalTime().toString("yyyy-MM-dd HH:mm"),
                        VexoByteFormatter::format(snapshot.logicalDiskBytes)};
    // Line breaks in the notes become single spaces, as the details have one line.
    if (!snapshot.notes.isEmpty()) details << snapshot.notes.simplified();
    // Shown from depth 9 on, where the indent no longer tells the level.
    const auto depth = [&] {
        return VexoBadge(vexoText("LEVEL {0}", "DÜZEY {0}", {node.depth}), textSecondary).fixedSize();
    };
    return Column(3, Leading,
                  {Row(6, {Text(snapshot.name).font(12.5, QFont::DemiBold),
                           when(node.isActiveBranchTip,
                                [] { return VexoBadge(vexoText("CURRENT", "GÜNCEL"), success).fixedSize(); }),
                           when(snapshot.includesLiveRAMState(),
                                [] { return VexoBadge("RAM", accentViolet).fixedSize(); }),
                           when(node.depth > deepestIndent, depth)}),
                   VexoCaption(details.join(" · "))})
        .lineLimit(1)
        .fillWidth(Leading);
}

View snapshotRow(VMStudioViewModel& studio, const QUuid& id, const VMSnapshotTreeNode& node) {
    // Makes a click handler from one of the three functions above. It copies the snapshot and the
    // id, as the node is only lent for the drawing, and creates the operation at the click, so
    // each click gets its own.
    const auto asking = [&](auto operation) {
        return [&studio, operation, snapshot = node.snapshot, id] { studio.request(operation(studio, snapshot, id)); };
    };
    const View buttons = Row(
        6,
        {VexoTintedButton(vexoText("Restore", "Geri Yükle"), "arrow.uturn.backward.circle", VMVisualStyle::accent(),
                          asking(askAndRestore))
             .accessible(vexoText("Restore '{0}'", "'{0}' snapshot'ını geri yükle", {node.snapshot.name})),
         VexoTintedButton(vexoText("Branch", "Dallandır"), "arrow.triangle.branch", accentViolet, asking(askAndBranch))
             .accessible(vexoText("Branch '{0}'", "'{0}' snapshot'ından dallandır", {node.snapshot.name})),
         VexoSymbolButton("trash", vexoText("Delete Snapshot", "Snapshot'ı Sil"), danger, asking(askAndDeleteSnapshot))
             .accessible(vexoText("Delete '{0}'", "'{0}' snapshot'ını sil", {node.snapshot.name}))});
    const View well = VexoWell(Row(10, {snapshotFacts(node), buttons.fixedSize()}),
                               {.color = node.isActiveBranchTip ? success : QColor()});
    // Depth 3 is indented by 48, depths 8 and 9 both by 128. The guides lie behind the padding as
    // well, so they cross the gap between rows and meet those of the next one.
    return well.padding({std::min(node.depth, deepestIndent) * guideStep, rowGap / 2, 0, rowGap / 2})
        .background(treeGuides(node), Leading);
}

} // namespace

View VMSnapshotTreeView(VMStudioViewModel& studio, const VMMachineSpec& machine) {
    if (machine.snapshots.isEmpty())
        return VexoCaption(vexoText("No snapshots yet. Take one before you try something risky.",
                                    "Henüz snapshot yok. Riskli bir şey denemeden önce bir tane alın."));
    // Rows are told apart by snapshot id, not by place or name. The column adds no spacing, which
    // would break the guide lines.
    return LazyColumn(
        0, Leading, VMSnapshotTreeBuilder::buildTree(machine.snapshots, machine.activeSnapshotID),
        [](const VMSnapshotTreeNode& node) { return node.snapshot.id; },
        [&studio, id = machine.id](const VMSnapshotTreeNode& node) { return snapshotRow(studio, id, node); });
}
