/*
 * Turns an action kind into behaviour and words through two lookups: rowOf gives the condition,
 * the operation and an optional engine ability, and wordsOf gives the symbol and title. The
 * methods at the end do a fresh lookup on each call and read the machine's status then, so nothing
 * here goes stale when the state changes. Where an action can lose something, a coroutine puts a
 * question before the studio call that does the work. A new kind needs a case in both switches,
 * since neither has a fallback.
 */
#include "VexoVM/Controller/Machines/VMMachineAction.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Machines/MemoryLoss.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Shared/OpenFolder.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

using Studio = VMStudioViewModel;
using Guests = VMStudioGuests;
using Machine = const VMMachineSpec&;
using Status = const VMRuntimeStatus&;

// The conditions share one signature, unused parameters included, so that rowOf can store them as
// plain function pointers in ActionRow::isAvailable.
bool always(Machine, Status) { return true; }
bool isAtRest(Machine, Status status) { return !facts(status.state).isActive; }
bool isActive(Machine, Status status) { return facts(status.state).isActive; }
bool isLive(Machine, Status status) { return status.isLive(); }
bool isHibernated(Machine, Status status) { return status.state == VMRunState::hibernated; }
bool isRunning(Machine, Status status) { return status.state == VMRunState::running; }
bool isStopping(Machine, Status status) { return status.state == VMRunState::stopping; }
// A burner session runs on a copy and leaves the machine's saved memory alone, so its RAM isn't
// offered for hibernating.
bool isWorthSaving(Machine, Status status) { return status.isLive() && !status.isBurnerSession; }
bool isUp(Machine, Status status) { return facts(status.state).isUp; }
// Looks at the address, not the state. VMRunStates::engineReported carries a known address over
// when an active machine's next report lacks one, so this doesn't flicker between reports.
bool hasAddress(Machine, Status status) { return status.guestIPAddress.has_value(); }
// The fold compares the guest with each listed system: runs<macOS, linux, bsd> is true if one of
// the three matches. The status is ignored, so a row that uses this alone is available in whatever
// state the machine is.
template<VMGuestOS... systems> bool runs(Machine machine, Status) { return ((machine.guestOS == systems) || ...); }
bool takesEditor(Machine machine, Status status) {
    return hasAddress(machine, status) && runs<VMGuestOS::macOS, VMGuestOS::linux, VMGuestOS::bsd>(machine, status);
}

// Makes a plain function of a studio method, with the signature ActionRow::run wants. It fits only
// methods whose whole parameter list is one QUuid: default arguments aren't part of a method
// pointer's type, so methods with further parameters need a lambda in rowOf.
template<Operation (Studio::*operation)(QUuid)> Operation call(Studio& studio, QUuid id) {
    return (studio.*operation)(id);
}
// Like call, but for the guests' methods, with trailing arguments fixed at compile time:
// inGuest<&Guests::openInVSCode, true> becomes a function that calls openInVSCode(id, true).
template<auto operation, auto... arguments> Operation inGuest(Studio& studio, QUuid id) {
    return (studio.guests().*operation)(id, arguments...);
}

// The number is the size of the whole snapshot list plus one, whatever the stem: with two
// snapshots there, the next is "Quick Snapshot 3" or "Snapshot 3".
QString nextSnapshotName(const Studio& studio, QUuid id, const QString& stem) {
    return stem + u' ' + QString::number(studio.requireMachine(id).snapshots.size() + 1);
}
// As in the other coroutines here, the frame holds its own copy of id but only a reference to the
// studio, which must therefore outlive the operation.
Operation takeQuickSnapshot(Studio& studio, QUuid id) {
    co_return co_await studio.snapshots().createSnapshot(id, nextSnapshotName(studio, id, "Quick Snapshot"), {});
}
Operation takeLiveSnapshot(Studio& studio, QUuid id) {
    co_return co_await studio.snapshots().captureLiveRAMAndDiskSnapshot(id, nextSnapshotName(studio, id, "Snapshot"));
}

Operation askAndDiscardMemory(Studio& studio, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    // The answer isn't read here: the discard below is reached only if this co_await comes back
    // without throwing. The holds condition goes along because the machine's state can change
    // while the question is open.
    co_await studio.confirmLoss(
        vexoText("Discard the saved RAM state of '{0}'?", "'{0}' kayıtlı RAM durumu silinsin mi?", {name}),
        memoryLossWarning(), vexoText("Discard", "Sil"), {.machine = id, .holds = whileAtRest(studio, id)});
    co_return co_await studio.snapshots().discardHibernatedState(id);
}

Operation askAndDelete(Studio& studio, QUuid id) {
    const QString name = studio.requireMachine(id).name;
    // One that runs isn't deleted: the studio says so itself.
    if (!facts(studio.status(id).state).isActive)
        co_await studio.confirmLoss(
            vexoText("Delete '{0}'?", "'{0}' silinsin mi?", {name}),
            vexoText("Its disks, snapshots and saved memory are erased. This can't be undone.",
                     "Diskleri, snapshot'ları ve kayıtlı belleği silinir. Bu işlem geri alınamaz."),
            vexoText("Delete VM", "VM'i Sil"), {.machine = id, .holds = whileAtRest(studio, id)});
    // Reached in two ways: after the confirmation, or directly for an active machine, without a
    // question. Turning down an active one is therefore up to deleteMachine, and nothing here
    // stands in for that check.
    co_return co_await studio.deleteMachine(id);
}

Operation askAndForceOff(Studio& studio, QUuid id) {
    // A machine that is already shutting down takes the same path as giveUpShutdown. Without this
    // early return it would get the general question below instead.
    if (studio.status(id).state == VMRunState::stopping) co_return co_await studio.offerToForceOff(id);
    const QString name = studio.requireMachine(id).name;
    // The holds lambda reads the status anew each time it is called, so it notices when the
    // machine goes off by itself while the question is open. It captures id by value and the
    // studio by reference.
    co_await studio.confirmLoss(
        vexoText("Force '{0}' off?", "'{0}' zorla kapatılsın mı?", {name}),
        vexoText("Forcing it off is like pulling the plug: what the guest hasn't saved is lost.",
                 "Zorla kapatmak fişi çekmek gibidir: misafirin kaydetmediği her şey kaybolur."),
        vexoText("Force Off", "Zorla Kapat"),
        {.machine = id, .holds = [&studio, id] { return facts(studio.status(id).state).isActive; }});
    co_return co_await studio.forceStop(id);
}

Operation openBundleFolder(Studio& studio, QUuid id) {
    // openFolder is called without co_await, and its result becomes the operation's outcome.
    co_return openFolder(studio.desktop, studio.requireMachine(id).bundlePath);
}

// Plain function pointers, so a row holds no state of its own. Lambdas used in rowOf must stay
// free of captures, or they no longer convert.
struct ActionRow {
    bool (*isAvailable)(Machine, Status);
    Operation (*run)(Studio&, QUuid);
    // Null, as in rows that leave it out, means that no engine ability is required. Otherwise it
    // names the VMAbilities flag that isAvailable reads while the machine is active.
    bool VMAbilities::*needs = nullptr; // of the engine that runs it
};

ActionRow rowOf(VMMachineAction::Kind kind) {
    using enum VMMachineAction::Kind;
    // Without a default, the compiler can warn when a new kind has no case.
    switch (kind) {
    case start: return {isAtRest, [](Studio& s, QUuid id) { return s.startAndShow(id, {}); }};
    case startHeadless: return {isAtRest, [](Studio& s, QUuid id) { return s.startAndShow(id, {.headless = true}); }};
    case startBurner: return {isAtRest, [](Studio& s, QUuid id) { return s.startAndShow(id, {.burner = true}); }};
    case openConsole: return {isUp, call<&Studio::openConsole>, &VMAbilities::consoleWindow};
    case togglePause: return {isLive, call<&Studio::togglePause>};
    case hibernate:
        return {isWorthSaving, [](Studio& s, QUuid id) { return s.hibernateMachine(id); }, &VMAbilities::hibernate};
    case shutDown: return {isUp, call<&Studio::gracefulShutdown>};
    case close: return {isLive, call<&Studio::requestInteractiveClose>};
    case forceStop: return {isActive, askAndForceOff};
    case giveUpShutdown: return {isStopping, [](Studio& s, QUuid id) { return s.offerToForceOff(id); }};
    case quickSnapshot: return {isAtRest, takeQuickSnapshot};
    // Shares the hibernate ability, as it captures RAM too. At rest that ability isn't looked up,
    // so the action is then available whatever the engine can do.
    case liveSnapshot: return {always, takeLiveSnapshot, &VMAbilities::hibernate};
    case discardMemory: return {isHibernated, askAndDiscardMemory};
    case mountISO: return {always, call<&Studio::pickISOForMachine>};
    // Narrower than isLive: a paused machine doesn't match, as the state must be exactly running.
    case hotPlugISO: return {isRunning, call<&Studio::hotPlugISOPanel>, &VMAbilities::hotPlug};
    case sendFiles: return {isLive, inGuest<&Guests::sendFilesPanel>};
    case copyDropPortal: return {isLive, inGuest<&Guests::copyGuestDropPortalURL>};
    case openReceivedFiles: return {always, inGuest<&Guests::revealGuestDownloadsFolder>};
    case installGuestTools: return {always, inGuest<&Guests::mountWindowsGuestToolsISO>};
    case openSSH: return {hasAddress, inGuest<&Guests::openSSHInSuiteTerminal>};
    case openSFTP: return {hasAddress, inGuest<&Guests::openSFTPInSuiteFileTransfer>};
    // Both editors go through openInVSCode; the flag is false here and true for Cursor.
    case openVSCode: return {takesEditor, inGuest<&Guests::openInVSCode, false>};
    case openCursor: return {takesEditor, inGuest<&Guests::openInVSCode, true>};
    case openRemoteDesktop: return {runs<VMGuestOS::windows>, inGuest<&Guests::launchWindowsRDP>};
    case connectADB: return {runs<VMGuestOS::android>, inGuest<&Guests::connectAndroidADB>};
    case rename: return {always, call<&Studio::promptRenameMachine>};
    case clone: return {always, call<&Studio::cloneMachine>};
    case revealBundle: return {always, openBundleFolder};
    case remove: return {always, askAndDelete};
    }
    // Tells the compiler that the switch has returned by now. Getting here, as with a kind that
    // has no case, is undefined behaviour, not an empty row.
    Q_UNREACHABLE();
}

struct ActionWords {
    // Points to a string literal, which lives as long as the program, so nobody owns or frees it.
    const char* symbol;
    QString title;
};

ActionWords wordsOf(VMMachineAction::Kind kind, VMRunState state) {
    using enum VMMachineAction::Kind;
    // Only start and togglePause depend on the state. A hibernated machine's start reads "Instant
    // Resume" instead of "Boot VM" under the same symbol, while a paused one's toggle changes both
    // symbol and title.
    const bool isHibernated = state == VMRunState::hibernated, isPaused = state == VMRunState::paused;
    switch (kind) {
    case start:
        return {"play.fill",
                isHibernated ? vexoText("Instant Resume", "Anında Devam") : vexoText("Boot VM", "VM Başlat")};
    case startHeadless: return {"terminal.fill", vexoText("Headless", "Headless")};
    case startBurner: return {"flame.fill", vexoText("Launch Burner Sandbox", "Burner İzole Başlat")};
    case openConsole: return {"macwindow", vexoText("Open Console Display", "Ekranı Aç")};
    case togglePause:
        return {isPaused ? "play.fill" : "pause.fill",
                isPaused ? vexoText("Resume", "Sürdür") : vexoText("Pause", "Duraklat")};
    case hibernate: return {"moon.zzz.fill", vexoText("Hibernate (Save RAM)", "Hazırda Beklet (RAM Kaydet)")};
    case shutDown: return {"power", vexoText("Shut Down VM", "VM'i Kapat")};
    case close: return {"power", vexoText("Shut Down VM…", "VM'i Kapat…")};
    case forceStop: return {"stop.fill", vexoText("Force Power Off", "Zorla Kapat")};
    case giveUpShutdown: return {"stop.fill", vexoText("Force Off…", "Zorla Kapat…")};
    case quickSnapshot: return {"camera.on.rectangle.fill", vexoText("Take Snapshot", "Snapshot Al")};
    case liveSnapshot:
        return {"camera.fill", vexoText("Capture Live RAM + Disk Snapshot", "Canlı RAM + Disk Snapshot'ı Al")};
    case discardMemory: return {"trash.slash", vexoText("Discard Saved RAM", "Kayıtlı RAM'i Temizle")};
    case mountISO: return {"opticaldisc.fill", vexoText("Attach Boot ISO…", "Boot ISO Bağla…")};
    case hotPlugISO: return {"opticaldisc.fill", vexoText("Hot-Plug USB ISO…", "Çalışırken USB ISO Tak…")};
    case sendFiles:
        return {"tray.and.arrow.down.fill", vexoText("Send Files or Folders…", "Dosya veya Klasör Gönder…")};
    case copyDropPortal:
        return {"globe", vexoText("Copy Browser Drop Portal URL", "Tarayıcı Bırakma Portalı URL'sini Kopyala")};
    case openReceivedFiles: return {"folder", vexoText("Open Received Files Folder", "Alınan Dosyalar Klasörünü Aç")};
    case installGuestTools:
        return {"wrench.and.screwdriver.fill", vexoText("Install / Mount VexoTools", "VexoTools Kur / Tak")};
    case openSSH: return {"terminal.fill", "SSH"};
    case openSFTP: return {"arrow.up.arrow.down.circle", "SFTP"};
    case openVSCode: return {"chevron.left.forwardslash.chevron.right", "VS Code"};
    case openCursor: return {"sparkles", "Cursor"};
    case openRemoteDesktop:
        return {"rectangle.inset.filled.and.person.filled", vexoText("Open Windows RDP", "Windows RDP Bağlan")};
    case connectADB: return {"iphone.radiowaves.left.and.right", "ADB 5555"};
    case rename: return {"pencil", vexoText("Rename VM…", "VM'i Yeniden Adlandır…")};
    case clone: return {"doc.on.doc", vexoText("Clone", "Klonla")};
    case revealBundle:
        return {"folder", vexoText("Reveal VM Bundle in File Manager", "VM Klasörünü Dosya Yöneticisinde Aç")};
    case remove: return {"trash", vexoText("Delete VM", "VM'i Sil")};
    }
    Q_UNREACHABLE();
}

} // namespace

bool VMMachineAction::isAvailable() const {
    const auto machine = m_studio->machine(m_id);
    // An id the studio doesn't know makes the action unavailable, and the lines below may then
    // dereference machine.
    if (!machine) return false;
    const ActionRow row = rowOf(m_kind);
    const VMRuntimeStatus status = m_studio->status(m_id);
    // The order matters: needs is tested first because reading through a null member pointer is
    // undefined. For hibernate on a live machine whose engine lacks that ability, all three parts
    // are true and the answer is false, although isWorthSaving holds. At rest the ability is
    // skipped and the row's condition alone decides.
    const bool isUnable = row.needs && isActive(*machine, status) && !(m_studio->abilities(*machine).*row.needs);
    return !isUnable && row.isAvailable(*machine, status);
}

// Unlike isAvailable, this doesn't check that the machine exists; it uses whatever state the
// studio gives for the id.
QString VMMachineAction::title() const { return wordsOf(m_kind, m_studio->status(m_id).state).title; }
QString VMMachineAction::symbol() const { return wordsOf(m_kind, m_studio->status(m_id).state).symbol; }

// Doesn't ask isAvailable first, so a refusal has to come from the operation itself. The operation
// gets the studio and a copy of the id, not this action, so a temporary action may be gone before
// it ends.
Operation VMMachineAction::run() const { return rowOf(m_kind).run(*m_studio, m_id); }

// Hands the operation to the studio and returns nothing; a caller that needs the outcome awaits
// run() instead.
void VMMachineAction::operator()() const { m_studio->request(run()); }
