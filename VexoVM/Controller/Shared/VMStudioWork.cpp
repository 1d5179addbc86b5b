/*
 * Holds what the operations on machines' files have in common: lines of news while they run, turns
 * for several machines, questions about files, and an inventory that agrees with the disk. What is
 * made enters the machine list first, then stored() waits until that is written and lifts the
 * marks from the new files. What is to go takes the path through discard(), once its record no
 * longer names it. Slow looks at the disk go through Platform::inBackground, and whatever a
 * coroutine read before a co_await may have changed when it goes on.
 */
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/FindNamed.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/RecordedFiles.h"
#include "VexoVMCore/Disks/Snapshots.h"
#include "VexoVMCore/Disks/StorageFolder.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QCoroTimer>
#include <QDir>
#include <QRegularExpression>

// Who quits over an export may count on a backup that was never made.
void VMStudioWork::beginQuitting() {
    // Read before the stop is requested: that runs the stop callbacks at once, and work that ends
    // takes its line out of the news.
    const QString work = inProgress().join(u' ');
    // request_stop() is true for the first call alone, so quitting that is begun twice tells of
    // one loss. It stands before the && because the stop is needed even when nothing is in
    // progress.
    if (m_quitting.request_stop() && !work.isEmpty())
        lose(vexoText("Quit before this was finished: {0}", "Şu işlem bitmeden çıkıldı: {0}", {work}));
}

// A topic of its own: nothing that is told later pushes it out of the list.
static VMNews newsOf(const QString& loss) { return {.kind = VMNews::problem, .text = loss, .topic = loss}; }

// m_losses comes before persist(), so that what is saved can already include this loss.
void VMStudioWork::lose(const QString& loss) {
    m_losses.append(loss);
    m_studio.news.add(newsOf(loss));
    m_studio.logger.error(loss, "studio");
    m_studio.desktop.notify("VexoVM", loss); // the window is about to close, and this may go with the session
    m_studio.persist();
}

void VMStudioWork::recall(const QStringList& losses) {
    m_losses = losses;
    for (const QString& loss : losses) m_studio.news.add(newsOf(loss));
    // The lines must be in the news before this looks at them, or each recalled loss would count
    // as closed. It reads news.all(), so a change there brings it back: a loss whose text no line
    // bears any more is dropped, and the shorter list saved.
    m_closing.emplace([this] {
        const auto isClosed = [told = m_studio.news.all()](const QString& loss) {
            return std::ranges::find(told, loss, &VMNews::text) == told.end();
        };
        if (m_losses.removeIf(isClosed)) m_studio.persist();
    });
}

// A program that is killed, or loses its power, can't write that down any more.
QStringList VMStudioWork::losses() const {
    // Works on a copy: the sentence about running machines is made anew for each call and never
    // enters m_losses, so it is gone once they are at rest.
    QStringList names, losses = m_losses;
    for (const VMMachineSpec& machine : *m_studio.machines) {
        const VMRuntimeStatus run = m_studio.runStates.reported(machine.id);
        // A burner session leaves the disk as it is, so its end costs nothing that was to be kept.
        if (facts(run.state).isActive && !run.isBurnerSession) names.append(machine.name);
    }
    const QString list = names.join(", ");
    if (!names.isEmpty())
        losses << vexoText("VexoVM was ended before these had been hibernated or shut down: {0}",
                           "VexoVM, şunlar hazırda bekletilmeden veya kapatılmadan sonlandırıldı: {0}", {list});
    // The sentence may have been recalled from an earlier launch while the same machines run
    // again.
    losses.removeDuplicates();
    return losses;
}

QStringList VMStudioWork::inProgress() const {
    QStringList texts;
    for (const VMNews& news : m_studio.news.all())
        if (news.kind == VMNews::work) texts.append(news.text);
    return texts;
}

// One line that can go on by itself is enough. If the only work is one line that waits for a guest
// and one whose machine is paused, this is false, though inProgress() names both.
bool VMStudioWork::getsOn() const {
    const auto standsStill = [this](const QUuid& id) { return m_studio.status(id).state == VMRunState::paused; };
    return std::ranges::any_of(m_studio.news.all(), [&](const VMNews& news) {
        return news.kind == VMNews::work && !news.waitsForGuest && !standsStill(news.machine);
    });
}

// Turns a failure into text, so that one machine's trouble doesn't end the turns of the others:
// empty when the step went well, else the name and the reason, as in "A: Cancelled." where the
// failure brings no words.
static QCoro::Task<QString> problemOf(QString machine, Operation step) {
    const auto failure = co_await Platform::Failure::of(std::move(step));
    if (!failure) co_return {};
    co_return machine + ": " + (failure.text().isEmpty() ? vexoText("Cancelled.", "İptal edildi.") : failure.text());
}

QCoro::Task<QStringList> VMStudioWork::inTurn(QList<VMMachineSpec> machines, std::function<Operation(QUuid)> step,
                                              Turns turns) {
    std::vector<QCoro::Task<QString>> steps;
    for (const VMMachineSpec& machine : machines) {
        if (!steps.empty() && turns.pause.count() > 0) co_await QCoro::sleepFor(turns.pause);
        // Looked at after the pause, since either stop may come during it. Three machines have two
        // pauses, none before the first.
        if (m_quitting.stop_requested() || turns.givenUp.stop_requested()) throw Declined();
        // A QCoro task runs from its call on, so this starts the step. The wait below only decides
        // when the next one may begin.
        steps.push_back(problemOf(machine.name, step(machine.id)));
        co_await Platform::until(*this, turns.patience, [&] { return steps.back().isReady(); });
    }
    const auto countOver = [&] { return std::ranges::count_if(steps, &QCoro::Task<QString>::isReady); };
    // Most are over in a moment, and then one message tells of all.
    co_await Platform::until(*this, std::chrono::seconds(3), [&] { return countOver() == machines.size(); });
    // A step that went well gets an entry too, because the size of this map tells how many results
    // were collected. Of three steps, when the first and the last are over, the size goes from 0
    // to 2, and the next wait ends when the count reaches 3.
    QMap<qsizetype, QString> problems; // in the machines' order; empty where there was none
    while (problems.size() < machines.size()) {
        co_await Platform::until(*this, Platform::withoutLimit, [&] { return countOver() > problems.size(); });
        // Settled once for the whole pass. While one of three still runs, the problems of the two
        // others are warned of now and returned at the end as well. When all are over, they are
        // only returned.
        const bool isOneLate = countOver() < machines.size();
        for (qsizetype i = 0; i < machines.size(); ++i) {
            if (!steps[i].isReady() || problems.contains(i)) continue;
            problems[i] = co_await steps[i];
            // Who is late may be so for hours, and people must know at once which of the others isn't at rest.
            if (isOneLate && !problems[i].isEmpty()) m_studio.warn(problems[i], machines[i].id);
        }
    }
    QStringList told = problems.values();
    told.removeAll(QString());
    co_return told;
}

// The callback gets a copy of m_stop, which shares its stop state, so m_stop has to be declared
// before m_quits. If the studio is quitting already, the callback runs within this constructor and
// the work starts out stopped.
VMStudioWork::Progress::Progress(VMStudioWork& work, const QString& text, const QUuid& machine)
    : m_news(work.m_studio.news)
    , m_hasStudio(work.lifetime())
    , m_quits(work.quitting(), [stop = m_stop]() mutable { stop.request_stop(); }) {
    if (!text.isEmpty()) m_line = m_news.add({.kind = VMNews::work, .text = text, .machine = machine});
}

// From here on getsOn() no longer counts this line.
void VMStudioWork::Progress::leaveToGuest(const QString& text) const {
    m_news.change(m_line, [&](VMNews& news) {
        news.text = text;
        news.waitsForGuest = true;
    });
}

VMDiskWork VMStudioWork::Progress::diskWork() const {
    const auto cancel = [stop = m_stop]() mutable { stop.request_stop(); };
    // The action holds the stop state and not `this`, so it can still be run when this Progress is
    // gone.
    m_news.change(m_line, [&](VMNews& news) { news.action = {vexoText("Cancel", "Vazgeç"), cancel}; });
    VMDiskWork work{.stop = m_stop.get_token()};
    // Reports come from the background and are carried to the main thread, where this Progress may
    // have ended meanwhile. Hence isShown is tested first: m_hasStudio, which guards the news, is
    // itself a member.
    work.progress = [this, isShown = m_lifetime.token()](qint64 done, qint64 total) {
        // This also keeps the division below from a total of 0.
        if (done >= total) return; // what was done will be said
        // Rounded down: 3 of 8 gives 300 / 8 = 37, and the line never gets beyond 99.
        Platform::onMainThread([this, isShown, percent = int(done * 100 / total)] {
            if (isShown && m_hasStudio) m_news.change(m_line, [percent](VMNews& news) { news.percent = percent; });
        });
    };
    return work;
}

QCoro::Task<QString> VMStudioWork::chooseFile(Platform::OpenPanel panel) {
    const QStringList chosen = co_await attended(m_studio.desktop.chooseFiles(panel));
    if (chosen.isEmpty()) throw Declined();
    co_return chosen.first();
}

QCoro::Task<QString> VMStudioWork::chooseTarget(Platform::SavePanel panel, QUuid machine) {
    const std::optional<QString> target = co_await attended(m_studio.desktop.chooseTarget(panel));
    if (!target) throw Declined();
    // Takes a copy of the path, as it runs off the main thread. This method itself removes
    // nothing: a yes only lets the path be returned, and replacing the file is up to the caller.
    const auto isTaken = [path = *target] { return Platform::isThere(path); };
    if (const QString file = QFileInfo(*target).fileName(); co_await Platform::inBackground(isTaken))
        co_await m_studio.confirmLoss(vexoText("Replace '{0}'?", "'{0}' değiştirilsin mi?", {file}),
                                      vexoText("What it holds now is erased. This can't be undone.",
                                               "Şu an içindekiler silinir. Bu işlem geri alınamaz."),
                                      vexoText("Replace", "Değiştir"), {.machine = machine});
    co_return *target;
}

// What a copy lacks, nobody misses until they need it.
static bool needsWholeMachine(VMMachineClaim::Use use) {
    using enum VMMachineClaim::Use;
    // Without a default, the compiler can point to a use that was added later and isn't sorted in
    // here.
    switch (use) {
    case snapshot:
    case exporting: return true;
    case running: // a start sees to it first
    case cloning: // the clone knows what it lacks
    case importing:
    case growing:
    case compacting:
    case deleting: return false;
    }
    Q_UNREACHABLE();
}

// workOnFiles() calls this before it shows itself busy or claims the files, so a refusal leaves
// neither behind.
void VMStudioWork::mustBeReadyFor(VMMachineClaim::Use use, const QUuid& id) const {
    if (needsWholeMachine(use)) m_studio.requireSetUp(id);
}

// The machine list must name the new files before this is called, or their marks would be lifted
// without a record. With no files it only waits for the inventory, as discard() needs it.
QCoro::Task<> VMStudioWork::stored(QStringList newFiles) {
    const bool isWritten = co_await m_studio.store.written();
    // Also when it isn't: the user sees and uses what was made, and no later launch may remove that.
    if (!newFiles.isEmpty()) co_await Platform::inBackground(Unrecorded::forget, newFiles);
    if (!isWritten) throw Platform::Error(inventoryIsUnsaved());
}

// The record goes first, then the files: whenever the studio ends, what they belong to is there whole or not at all.
// Where the inventory can't be written the files go all the same. On a full disk, people delete to make room for it.
QCoro::Task<QStringList> VMStudioWork::discard(QStringList paths, std::function<void(const QStringList&)> remove) {
    // Also when removing fails, since part of the files may be gone by then.
    const auto measured = atExit([this] { m_studio.refreshDiskAndHibernationCache(); });
    co_await m_studio.store.written();
    // Asked after the wait, during which somebody may have begun to read. Such paths are put aside
    // until a guard from reading() ends and discards them anew. If another reader is left, they
    // are put aside once more.
    const auto isRead = [this](const QString& path) { return m_beingRead.contains(path); };
    std::ranges::copy_if(paths, std::back_inserter(m_discardedMeanwhile), isRead);
    paths.removeIf(isRead);
    // The list is copied, as it may change while this runs elsewhere. Given a and b, where a
    // second record names b too, the mark of b is lifted, only a is removed, and b is returned.
    const auto removeUnnamed = [paths, remove, machines = *m_studio.machines] {
        const QStringList kept = namedByAny(machines, paths);
        Unrecorded::forget(kept);
        QStringList others = paths;
        others.removeIf([&](const QString& path) { return kept.contains(path); });
        if (!others.isEmpty()) remove(others);
        return kept;
    };
    const QStringList kept = co_await Platform::inBackground(removeUnnamed);
    // The files that went may have made the room that the first write lacked. Unlike there, a
    // failure is thrown here.
    co_await stored();
    co_return kept;
}

// For callers that can't pass a failure on: the guard from reading() spawns this, and
// addSnapshot() has more to do after it.
QCoro::Task<> VMStudioWork::discardOrWarn(QStringList paths) {
    if (paths.isEmpty()) co_return;
    if (const auto failure = co_await Platform::Failure::of(discard(paths))) m_studio.warn(failure.text());
}

QCoro::Task<> VMStudioWork::addSnapshot(QUuid id, VMSnapshot snapshot,
                                        std::function<QList<VMSnapshot>(VMMachineSpec&)> retain) {
    using DiskAndAPFSSnapshotEngine::snapshotFiles;
    QStringList made, old;
    m_studio.updateMachine(id, [&](VMMachineSpec& machine) {
        snapshot.parentSnapshotID = machine.activeSnapshotID; // the one from before may have been deleted meanwhile
        // Put in before `retain` looks, so the new one counts as well: with three allowed and
        // three there, the oldest goes.
        machine.snapshots.prepend(snapshot);
        made = snapshotFiles(snapshot, machine);
        for (const VMSnapshot& surplus : retain(machine)) old += snapshotFiles(surplus, machine);
    });
    const auto mark = [](QStringList old) -> QCoro::Task<> { co_await Platform::inBackground(Unrecorded::mark, old); };
    // Marked before the inventory is stored without them. If the studio ended in between, nothing
    // else would name these files any more.
    co_await Platform::Failure::of(mark(old)); // what is wrong with the drive, their removal tells
    // Held back until the surplus files are gone and the disk is measured, then thrown at the end.
    const auto unsaved = co_await Platform::Failure::of(stored(made));
    co_await discardOrWarn(old); // the new one is there all the same
    m_studio.refreshDiskAndHibernationCache();
    if (unsaved) unsaved.rethrow();
}

QString VMStudioWork::freeName(const QString& wanted, const QUuid& own) const {
    return freeNameAmong(*m_studio.machines, wanted, own);
}

QCoro::Task<QString> VMStudioWork::storageRoot() {
    const QString chosen = QDir::cleanPath(m_studio.settings->vmStorageRootPath),
                  usual = VexoVMSettings::defaultStorageRoot();
    if (chosen == usual) co_return usual;
    QStringList machines;
    // Only bundles that lie directly in the chosen folder count, not those further below.
    for (const VMMachineSpec& machine : *m_studio.machines)
        if (QFileInfo(QDir::cleanPath(machine.bundlePath)).path() == chosen) machines << machine.bundlePath;
    const QString mountPoint = co_await Platform::inBackground(StorageFolder::mountPoint, chosen,
                                                               m_studio.settings->storageMountPoint, machines);
    // The setting stays as it is, so the chosen folder is used again once it is back.
    if (mountPoint.isEmpty()) co_return usual;
    m_studio.updateSettings([&](VexoVMSettings& settings) {
        // Another folder may have been chosen during the look, and this mount point doesn't belong
        // to that one.
        if (QDir::cleanPath(settings.vmStorageRootPath) == chosen) settings.storageMountPoint = mountPoint;
    });
    co_return chosen;
}

QCoro::Task<> VMStudioWork::addMachine(VMMachineSpec machine) {
    // Cleaned first, as two names that differ only in such signs become the same, and freeName()
    // must see the result.
    machine.name = freeName(plainName(machine.name));
    m_studio.machines = QList{machine} + *m_studio.machines;
    if (!*m_studio.selectedMachineID) m_studio.selectedMachineID = machine.id; // or the next one would take its page
    m_studio.persist();
    m_studio.refreshDiskAndHibernationCache();
    m_studio.publishTelemetry();
    m_studio.events.machineAdded.post(machine);
    const QString wanted = QDir::cleanPath(m_studio.settings->vmStorageRootPath),
                  folder = QFileInfo(machine.bundlePath).path();
    const auto isThere = [wanted] { return Platform::isThere(wanted); };
    // A machine already in the wanted folder needs no look. Otherwise storageRoot() gives another
    // folder when the chosen one is away, but returns the usual one without a check, which is why
    // that is looked for here. A machine that lies elsewhere while the folder can be reached
    // brings no warning.
    if (folder != wanted && (co_await storageRoot() != wanted || !co_await Platform::inBackground(isThere)))
        m_studio.warn({.text = liesElsewhere(wanted, machine.name, folder),
                       .holds = [this, id = machine.id] { return m_studio.machine(id).has_value(); }}); // also started
    // If this throws, the machine stays in the list and its files stay too.
    co_await stored({machine.bundlePath});
}

QCoro::Task<VMMachineSpec> VMStudioWork::importMachine(std::function<VMMachineSpec(QString, VMDiskWork)> make,
                                                       QString progressText) {
    // Taken before the first wait, so that leadTo() compares with what was shown when the import
    // was asked for.
    const Whereabouts asked(m_studio);
    const auto busy = beBusy();
    const auto progress = showProgress(progressText);
    const VMMachineSpec machine = co_await Platform::inBackground(make, co_await storageRoot(), progress.diskWork());
    co_await addMachine(machine);
    asked.leadTo(machine.id);
    // Looked up anew, because addMachine() got a copy and may have given the record another name.
    co_return m_studio.requireMachine(machine.id);
}

QString plainName(QString name) {
    // The signs that turn text are format characters, not in Cc, so they need an expression of
    // their own.
    static const QRegularExpression breaks(R"([\p{Cc}\p{Zl}\p{Zp}]+)"),
        turns(R"([\x{202A}-\x{202E}\x{2066}-\x{2069}])");
    // Cut first, so that the rest has little to go through. A run of breaks becomes one space,
    // "a\r\n\tb" turning into "a b", and trimming comes last to take those left at the ends. A
    // name of breaks alone comes out empty.
    return Platform::withFewMarksInARow(name.left(200).replace(breaks, " ").remove(turns)).trimmed();
}

QString inventoryIsUnsaved() {
    return vexoText("The list of machines can't be saved: the last changes are lost when VexoVM ends.",
                    "Makine listesi kaydedilemiyor: VexoVM kapanınca son değişiklikler kaybolur.");
}

QString liesElsewhere(const QString& wanted, const QString& name, const QString& folder) {
    return vexoText("The storage folder {0} can't be reached: '{1}' lies in {2}",
                    "{0} depolama klasörüne ulaşılamıyor: '{1}' şurada: {2}", {wanted, name, folder});
}

Declined stillSettingUp(const QString& name) {
    return Declined(vexoText("'{0}' is still being set up.", "'{0}' hâlâ hazırlanıyor.", {name}));
}

QString forwardsRemark(const QList<VMPortForwardRule>& imported) {
    // Also true for an empty list. The texts begin with a space because they follow another
    // sentence.
    if (std::ranges::none_of(imported, &VMPortForwardRule::enabled)) return {};
    return vexoText(" Its port forwards listen on this computer only.",
                    " Port yönlendirmeleri yalnızca bu bilgisayarda dinler.");
}

void setDiskSize(VMMachineSpec& machine, qint64 sizeGB) {
    machine.diskSizeGB = sizeGB;
    machine.diskBytes.remove(machine.placeInBundle(machine.diskImagePath())); // it may be another disk
    // The limit never lies below the size: 80 GB raises a limit of 64 to 80 and leaves one of 128
    // alone.
    machine.maxAutoExpandDiskGB = qMax(machine.maxAutoExpandDiskGB, sizeGB);
}
