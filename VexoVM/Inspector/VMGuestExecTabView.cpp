/*
 * Runs shell commands in the guest over SSH and lists their results. A recipe or the typed line
 * goes through one `run` handler to `runGuestSSHCommand`; results come back through the guest
 * controller's `guestExecLogs`, which the output card reads by machine id. The controller's
 * running count locks the recipes and turns the Execute button busy. Each result is shown with its
 * ending and its combined output, long output in a window of its own. The page's scroller is
 * shared with the output card, so that a new result can be brought into view.
 */
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/SerialLogView.h"
#include "VexoVMCore/Guests/SSHCommand.h"
#include "VexoVMCore/Machines/VMGuestRecipe.h"
#include <QRegularExpression>

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Draft of the command field, kept under the machine's id. Recipes write into it too, so it holds
// the last command started or typed.
struct VMGuestExecUIState {
    Published<QString> customCommand{"uname -a && free -h && df -h /"};
};

View sshAliasCard(const InspectedMachine& shown) {
    VMStudioViewModel& studio = shown.studio;
    // Built once and used for the label, the clipboard and the message, so what is copied is what
    // is shown.
    const QString command = SSHCommand::shell(studio.guests().sshAlias(shown.machine.id));
    const auto copy = [&studio, command] {
        studio.desktop.setClipboardText(command);
        studio.tell(vexoText("Copied {0}", "{0} kopyalandı", {command}));
    };
    const View words =
        Column(3, Leading,
               {Text(vexoText("Zero-IP SSH Alias (`~/.ssh/config` Auto-Sync)",
                              "IP'siz SSH Takma Adı (`~/.ssh/config` Oto-Senkron)"))
                    .font(TextStyle::Headline),
                VexoCode(command + "   ·   VS Code Remote-SSH / Cursor Ready").foreground(VMVisualStyle::accent())});
    return VexoCard({VexoSpread(
        Row(12, {VexoTile("key.horizontal.fill", success, 40), words}),
        Group({VexoButton(vexoText("Copy", "Kopyala"), "doc.on.doc", copy),
               VexoPrimaryButton(vexoText("Sync ~/.ssh/config", "SSH Config Senkronla"), "arrow.triangle.2.circlepath",
                                 [&studio] { studio.request(studio.guests().syncSSHConfig()); })}))});
}

// The user and address appear once the status has a guest address; until then a waiting text takes
// the same place in the card's title.
View sshTargetText(const InspectedMachine& shown) {
    const auto& address = shown.status.guestIPAddress;
    if (address) return VexoCode(shown.machine.sshUsername + u'@' + *address).foreground(success);
    return VexoCaption(vexoText("Waiting for Guest IP…", "Misafir IP bekleniyor…"))
        .monospaced()
        .foreground(textSecondary);
}

View recipeGrid(const InspectedMachine& shown, const std::function<void(const QString&)>& run) {
    QList<VMGuestRecipe> recipes = VMGuestRecipe::recipes(shown.machine.guestOS);
    // Drops recipes that cannot work here: the Rosetta check without Rosetta for Linux on the
    // host, and mounting the share when the machine has no live shares. The match is by id, so
    // renaming a recipe's id would quietly bring it back. The list is a local copy.
    recipes.removeIf([&](const VMGuestRecipe& recipe) {
        return (recipe.id == "rosetta-check" && !shown.studio.hostCapabilities->rosettaLinuxAvailable) ||
               (recipe.id == "mount-share" && !shown.abilities().liveShares);
    });
    // The card copies `run` and the command text, because the click comes after this function and
    // its list are gone.
    const auto button = [&](const VMGuestRecipe& recipe) {
        return VexoSelectableCard(
            {.padding = 9}, [run, command = recipe.command] { run(command); },
            Row(6, {Symbol(recipe.symbolName).foreground(VMVisualStyle::accent()),
                    Text(vexoText(recipe.titleEN, recipe.titleTR)).lineLimit(1)})
                .font(11.5, QFont::DemiBold));
    };
    return VexoCardGrid(each(recipes, &VMGuestRecipe::id, button), 280, 8);
}

// Follows `typedCommands`, not the count behind the busy state, so the card can say Running
// without offering Stop. The id is copied into the handler, as the parameter is just a reference.
View stopCommandButton(VMStudioGuests& guests, const QUuid& id) {
    if (guests.typedCommands.value(id).isEmpty()) return {};
    return VexoButton(vexoText("Stop", "Durdur"), "stop.fill", [&guests, id] { guests.stopTypedCommands(id); })
        .fixedSize();
}

View commandRunnerCard(const InspectedMachine& shown) {
    return Drafting<VMGuestExecUIState>(shown.machine.id, [shown](VMGuestExecUIState& ui) {
        // A count, not a flag: the card stays busy until the last of several commands has ended.
        const bool running = shown.studio.guests().runningCommands.value(shown.machine.id) > 0;
        // Puts the command into the field before starting it, so a recipe's text stays there to be
        // changed and run again.
        const auto run = [&studio = shown.studio, id = shown.machine.id, &ui](const QString& command) {
            ui.customCommand = command;
            studio.request(studio.guests().runGuestSSHCommand(id, command));
        };
        // Serves both Enter and the Execute button, and reads the field at that moment.
        const auto runTyped = [run, &ui] { run(*ui.customCommand); };
        return VexoTitledCard(
            {.title = vexoText("Live Guest Command Runner (SSH Exec)", "Canlı Misafir Komut Koşucusu (SSH Exec)"),
             .symbol = "terminal.fill",
             .trailing = sshTargetText(shown)},
            {recipeGrid(shown, run).disabled(running),
             Row(8, {TextField(vexoText("Enter shell command to execute inside guest…",
                                        "Misafir VM içinde çalıştırılacak shell komutu…"),
                               ui.customCommand, {.onSubmit = runTyped})
                         .font(12.5)
                         .monospaced(),
                     stopCommandButton(shown.studio.guests(), shown.machine.id),
                     VexoBusyButton(running ? vexoText("Running…", "Çalışıyor…") : vexoText("Execute", "Çalıştır"),
                                    "play.circle.fill", {.busy = running, .primary = true}, runTyped)
                         .fixedSize()})});
    });
}

// Pages of text, or a word that is longer than a line, get a window of their own: it lays out only the lines in sight,
// and breaks them anywhere.
View commandOutput(const QString& text) {
    constexpr qsizetype shortLine = 90, manyLines = 300, mostLines = 10000;
    // Finds 90 characters in a row without a space. Static, so the pattern is compiled once and
    // not for each result.
    static const QRegularExpression longWord(QString("\\S{%1}").arg(shortLine));
    // Estimates the lines after wrapping: line breaks, plus one for every 90 characters, plus one.
    // 1800 characters with 20 breaks count as 41. It may come out too high for many short lines,
    // which merely brings the window sooner.
    const qsizetype lines = text.count(u'\n') + text.size() / shortLine + 1;
    if (lines <= manyLines && !text.contains(longWord))
        return VexoWell(VexoCode(text).foreground("#C8F5E0").mirrored(false), {.dark = true});
    // The note names both limits: the controller's cap on kept output, in KB, and the line limit
    // applied below.
    const auto cap = [] {
        const QString size = QString::number(VMGuestSSHExecEngine::keptOutput / 1024),
                      count = QString::number(mostLines);
        return VexoCaption(vexoText("At most the last {0} KB and {1} lines of an output are shown.",
                                    "Bir çıktının en fazla son {0} KB'ı ve {1} satırı gösterilir.", {size, count}));
    };
    qsizetype start = text.size();
    // Steps back from the end, one line break at a time. With a limit of 2, "a\nb\nc" stops at the
    // break after "a" and leaves "b\nc". If no break is left, `start` becomes -1 and `start + 1`
    // takes the text from its beginning. The test for `start > 0` matters, since `lastIndexOf`
    // would read a position of -1 as the last character and search from the end again.
    for (qsizetype line = 0; line < mostLines && start > 0; ++line) start = text.lastIndexOf(u'\n', start - 1);
    // The window gets its own copy of the tail. Its height grows with the estimate, 178 for 10
    // lines, and stops at 360 from 23 lines on. Text that came here just for a long word gets no
    // note about limits.
    return Group({SerialLogWell([end = text.mid(start + 1)] { return end; }, [] { return QString(); })
                      .height(qMin(360, 28 + 15 * lines)),
                  when(lines > manyLines, cap)});
}

View commandResult(const VMGuestExecResult& result) {
    // Output comes before errors, whatever order the guest wrote them in. Streams that are blank
    // after trimming are dropped, so they add no empty line, and no output box appears when both
    // are.
    QStringList streams{result.standardOutput.trimmed(), result.standardError.trimmed()};
    streams.removeAll(QString());
    // Reads like "exit 0 · 1.25s"; a stopped command shows that word in place of an exit code.
    const QString ending =
        QString("%1 · %2s")
            .arg(result.wasStopped ? vexoText("stopped", "durduruldu") : "exit " + QString::number(result.exitCode))
            .arg(result.durationSeconds, 0, 'f', 2);
    // Without a terminal the guest's server sends no signal: only the next write fails.
    const auto stopped = [] {
        return VexoCaption(
            vexoText("The connection was closed. In the guest the command goes on until it next writes something.",
                     "Bağlantı kapatıldı. Komut, misafirde bir sonraki çıktısına kadar çalışmayı sürdürür."));
    };
    return VexoWell(Column(
        6, Leading,
        {Row(7, {result.succeeded() ? Symbol("checkmark.circle.fill").foreground(success)
                                    : Symbol("xmark.octagon.fill").foreground(danger),
                 Text("$ " + result.command).font(11, QFont::DemiBold).monospaced().lineLimit(1).fillWidth(Leading),
                 VexoCaption(ending).monospaced().foreground(textSecondary).fixedSize()}),
         when(!streams.isEmpty(), [&] { return commandOutput(SerialLogView::readable(streams.join(u'\n'))); }),
         when(result.wasStopped, stopped)}));
}

View commandOutputCard(VMStudioGuests& guests, const QUuid& id, Scroller& page) {
    return Component([&guests, id, &page] {
        // The newest result is expected first: the change handler below watches the id at index 0
        // and scrolls the page to the row with that key. On an empty list `value(0)` gives a
        // default result, so there is no index to guard.
        const QList<VMGuestExecResult> log = guests.guestExecLogs.value(id);
        const QString count = QString::number(log.size());
        // Empties the log of this machine alone. The button is left out when there is nothing to
        // clear.
        const auto clear = [&] {
            return VexoButton(vexoText("Clear", "Temizle"), {}, [&guests, id] { guests.guestExecLogs.set(id, {}); });
        };
        const QString hint =
            vexoText("Run any 1-click recipe or custom shell command above. Tip: You can also drag & drop files from "
                     "your file manager "
                     "directly onto the VM Console window to transfer them into VexoShare/VexoVM-Inbox or ~/Downloads.",
                     "Yukarıdan tek tık bir reçete veya özel komut çalıştırın. İpucu: Dosya yöneticisinden dosya "
                     "sürükleyip çalışan VM "
                     "Konsol penceresine bırakarak doğrudan VM içine aktarabilirsiniz.");
        return VexoTitledCard({.title = vexoText("Execution Output ({0})", "Komut Çıktıları ({0})", {count}),
                               .trailing = when(!log.isEmpty(), clear)},
                              {log.isEmpty() ? VexoCaption(hint)
                                             : LazyColumn(8, Leading, log, &VMGuestExecResult::id, commandResult)})
            .onChange(log.value(0).id, [&page](const QUuid& newest) { page.toRow(keyText(newest)); });
    });
}

} // namespace

// The same scroller has to reach both the page and the output card; with separate ones, a new
// result would not move this page.
View VMGuestExecTabView(const InspectedMachine& shown) {
    return Component([shown](Scroller& page) {
        return VexoPage({sshAliasCard(shown), commandRunnerCard(shown),
                         commandOutputCard(shown.studio.guests(), shown.machine.id, page)},
                        &page);
    });
}
