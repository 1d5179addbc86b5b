/*
 * Runs one QEMU process as a guest machine and tracks its life as a state that callbacks report.
 * Starting goes through boot(), which lets launch() create the process, reports the new state and
 * leaves watch() waiting for the process to end. Every wait may let a stop or an exit come in
 * between, so methods hold their own pointer to the process and compare it with m_process, or look
 * at the state again, before they change what others share. Plugging devices takes turns through
 * m_turns; watch() and stop() take one from m_commits before they drop the process.
 */
#include "Platform/Virtualization/VirtualMachine.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/MachineProcess.h"
#include "Platform/Virtualization/Memory/SavedState.h"
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include <QCoroTimer>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

VirtualMachine::VirtualMachine(MachineConfiguration configuration)
    : m_configuration(std::move(configuration))
    , m_files(std::make_shared<SharedFileSystem>()) {}

VirtualMachine::~VirtualMachine() {
    // The callbacks cleared below capture this object, while the process may outlive it, so they
    // must go before it is stopped.
    if (!m_process) return;
    // Tasks hold the process until it has ended.
    m_process->onPause = nullptr;
    m_process->onReset = nullptr;
    if (m_process->network()) m_process->network()->onAddress = nullptr;
    m_process->stop();
}

void VirtualMachine::setState(State next) {
    // The new state is in place before any callback runs, so a callback that asks for it, or
    // changes it again, finds it settled.
    const State before = std::exchange(m_state, next);
    if (before == next) return;
    // A restored guest gets 1970 as the start of its pause, so resume() counts the pause as long
    // however soon it comes.
    if (next == State::paused) // a saved guest may have slept for months
        m_pausedSince = before == State::restoring ? QDateTime::fromSecsSinceEpoch(0) : QDateTime::currentDateTimeUtc();
    // Calls a copy, since the callback may replace or clear the member while it runs.
    if (const auto callback = onStateChange) callback(next);
    // The exchange clears the flag, so the loss is reported once, on the first change to running,
    // and not after each later pause.
    if (next != State::running || !std::exchange(m_hasLostMounts, false)) return;
    if (const auto callback = onMountsLost) callback();
}

// Despite its name this accepts a paused, pausing or saving machine too; it refuses only one
// without a process or one that is still booting.
VirtualMachine::Process VirtualMachine::running() const {
    if (!m_process || m_state == State::starting || m_state == State::restoring)
        throw VirtualMachineError(translated("The virtual machine is not running."));
    return m_process;
}

std::optional<QString> VirtualMachine::driveError() const { return m_process ? m_process->driveError() : std::nullopt; }

QCoro::Task<VirtualMachine::Losses> VirtualMachine::start() {
    return boot(State::starting, [this] { return bootAfresh(); });
}

// Shared frame for ways to boot: it moves from stopped to the given state, runs the way, and ends
// in running after a fresh start or in paused otherwise. On failure it waits for the process to
// end before it reports stopped, so the next boot can't meet the old one.
QCoro::Task<VirtualMachine::Losses> VirtualMachine::boot(State during, std::function<QCoro::Task<Losses>()> way) {
    if (m_state != State::stopped) throw VirtualMachineError(translated("The virtual machine is running already."));
    m_stop = {};
    setState(during);
    std::exception_ptr failure;
    try {
        const Losses losses = co_await way();
        // Taken before setState(), whose callback might already change m_process.
        const Process process = m_process;
        setState(during == State::starting ? State::running : State::paused);
        spawn(watch(process)); // which may have ended by now
        co_return losses;
    } catch (const VirtualMachineError&) {
        // Kept for later, because a coroutine can't wait inside a catch block, and the process
        // must end first.
        failure = std::current_exception();
    } catch (const std::exception& error) {
        failure = std::make_exception_ptr(VirtualMachineError(errorText(error)));
    }
    if (const Process process = m_process) {
        process->stop();
        co_await process->exit();
        m_process.reset();
    }
    setState(State::stopped);
    std::rethrow_exception(failure);
}

QCoro::Task<VirtualMachine::Losses> VirtualMachine::bootAfresh() {
    const Losses losses = co_await launch(m_configuration, std::nullopt);
    const Process process = m_process;
    // Comes before "cont", while the guest has yet to run its first instruction.
    co_await plugMissing(process);
    co_await process->command(u"cont"_s);
    m_earlyBoot.setRemainingTime(5s);
    co_return losses;
}

namespace {
// What QEMU is to read, where no guest can put something else in its place before QEMU has it open.
struct Images {
    MachineConfiguration configuration; // which names them
    // Must live until QEMU has opened its files, which is why launch() keeps the whole struct to
    // its end.
    std::vector<GuestGround::Found> found;
};
} // namespace

static Images findImages(const MachineConfiguration& configuration) {
    Images images{configuration, {}};
    // Replaces the path in the copied configuration with the one that the found image gives, and
    // keeps that image in the list.
    const auto find = [&](QString& path) { path = images.found.emplace_back(path).path(); };
    for (MachineDisk& disk : images.configuration.disks) {
        if (disk.isRemote() || disk.standIn) continue;
        // Only read-only disks go this way; a writable one keeps its configured path.
        if (disk.readOnly) find(disk.source);
        disk.takesIOUring = MachineLimits::takesIOUring(disk.source);
    }
    if (auto& kernel = images.configuration.kernel) {
        find(kernel->path);
        if (!kernel->initialRAMDisk.isEmpty()) find(kernel->initialRAMDisk);
    }
    return images;
}

// Leaves a process whose guest waits for its first instruction, or for its saved memory.
QCoro::Task<VirtualMachine::Losses> VirtualMachine::launch(MachineConfiguration configuration,
                                                           std::optional<SavedState> saved) {
    // Describes the configuration as it was given, not the copy with replaced paths that QEMU
    // gets.
    m_description = std::make_unique<SavedState>(co_await inBackground([configuration, files = m_files] {
        if (configuration.share) files->setFolders(configuration.share->folders);
        if (!configuration.kernel && !configuration.hasBIOS)
            Firmware::makeVariables(configuration.firmwareVariables, configuration.architecture);
        return SavedState::describe(configuration);
    }));
    const Images images = co_await inBackground(findImages, configuration);
    // Nothing waits between this check and setting m_process. So a stop() either is noticed here
    // or finds a process that it can end.
    if (m_stop.stop_requested())
        throw VirtualMachineError(translated("The virtual machine was stopped while it started."));

    const Process process =
        std::make_shared<MachineProcess>(images.configuration, saved ? saved->guestAddress : QString());
    m_process = process;
    m_images.clear();
    // Both flags become true only for a saved guest that had its shares mounted; a fresh start
    // clears them.
    m_hasLostMounts = m_description->hadSharesMounted = saved && saved->hadSharesMounted;
    m_hasShare = !saved && configuration.share && !configuration.share->folders.isEmpty();
    // Only a pause that comes while running counts here. During pausing, change() sets the state
    // itself once the command is answered.
    process->onPause = [this](bool paused) {
        if (paused && m_state == State::running) setState(State::paused);
    };
    // A guest that starts over has no mounts left to lose, so neither this run nor a later save
    // should speak of them.
    process->onReset = [this] {
        m_hasLostMounts = m_description->hadSharesMounted = false;
        if (const auto callback = onReset) callback();
    };
    if (NetworkLink* network = process->network())
        network->onAddress = [this](const QString& address) {
            if (const auto callback = onAddress) callback(address);
        };
    if (const Failure failure =
            co_await Failure::of(process->launch(saved.has_value(), m_hasShare ? m_files : nullptr))) {
        // QEMU's complaint may name the replaced paths, so each image gets to reword it. If none
        // did, the original error goes on with its own type.
        QString complaint = failure.text();
        for (const GuestGround::Found& image : images.found) complaint = image.explained(complaint);
        if (complaint == failure.text()) failure.rethrow();
        throw VirtualMachineError(complaint);
    }
    // Asked only now, since the process must have launched before it can tell.
    m_description->hardware = process->hardware();
    m_description->hasSocketDevice = process->hasSocketDevice();
    m_description->qemu = co_await process->version();
    co_return Losses{.disks = co_await process->addRemoteDisks(configuration.disks, MachineArguments::remoteSlot)};
}

QCoro::Task<> VirtualMachine::watch(Process process) {
    const ChildProcess::Exit exit = co_await process->exit();
    // The turn is given back at once; waiting for it only lets whoever holds it finish before the
    // exit is handled.
    if (m_state == State::saving) co_await m_turns.next(); // it may have given all of its memory by now
    const auto turn = co_await m_commits.next();
    if (m_process != process) co_return; // stop() was faster, and the machine may have started again
    m_process.reset();
    setState(State::stopped);
    // Stays silent after a requested stop. A clean exit passes no text, any other passes the
    // process's error.
    if (const auto callback = onStop; callback && !m_stop.stop_requested())
        callback(exit.ok() ? std::nullopt : std::optional(process->errorText()));
}

QCoro::Task<> VirtualMachine::change(State from, State during, State to, QString command) {
    if (m_state != from) throw VirtualMachineError(translated("The virtual machine can't do that now."));
    const Process process = m_process;
    setState(during);
    const Failure failure = co_await Failure::of(process->command(command));
    // Moves on only if nothing else has changed the state meanwhile. A pause that fails returns to
    // running, but one overtaken by stop() leaves stopping alone.
    if (m_process == process && m_state == during) setState(failure ? from : to);
    if (failure) failure.rethrow();
}

QCoro::Task<> VirtualMachine::pause() { return change(State::running, State::pausing, State::paused, u"stop"_s); }

QCoro::Task<> VirtualMachine::resume() {
    const Process process = running();
    constexpr qint64 longPause = 600; // seconds, in which its host may have been carried elsewhere
    // Measured before the state changes: 600 seconds is still short, 601 is long.
    const bool wasLong = m_pausedSince.secsTo(QDateTime::currentDateTimeUtc()) > longPause;
    co_await change(State::paused, State::resuming, State::running, u"cont"_s);
    // A disk that is still full halts it again, maybe before QEMU's answer was read.
    if (m_state == State::running && process->driveError()) setState(State::paused);
    co_await plugWhatRuns();
    if (process->network()) spawn(process->network()->reconnect(wasLong));
}

QCoro::Task<> VirtualMachine::requestStop() {
    const Process process = running();
    co_await process->pressPowerButton();
}

QCoro::Task<> VirtualMachine::answer() {
    // Unlike other commands this may go to a machine that is still booting; running() is called
    // here only to throw when there is no process.
    const Process process = m_process ? m_process : running();
    co_await process->command(u"query-status"_s);
}

QCoro::Task<> VirtualMachine::stop() {
    // Comes first, because launch() looks at it before it makes a process, and watch() to keep
    // onStop quiet.
    m_stop.request_stop();
    // One that is just starting has no process yet, and gives up before it gets one.
    while (!m_process && m_state != State::stopped) co_await QCoro::sleepFor(5ms);
    const Process process = m_process;
    if (!process) co_return;
    // Remembered before the state is overwritten with stopping.
    const bool isBooting = m_state == State::starting || m_state == State::restoring;
    setState(State::stopping);
    process->stop();
    co_await process->exit();
    // A boot that gave up only after the next one had begun would take that one's process with it.
    while (isBooting && m_state == State::stopping) co_await QCoro::sleepFor(5ms);
    const auto turn = co_await m_commits.next();
    // While this waited for its turn, watch() may have dropped the process and another boot may
    // have set a new one, which must be left alone.
    if (m_process == process) m_process.reset();
    if (!m_process) setState(State::stopped);
}

// The caller must keep the returned turn until its plugging is done, as letting go of it admits
// the next. State and process are checked again after the wait, since both may have changed in it.
QCoro::Task<std::shared_ptr<void>> VirtualMachine::turnToPlug(Process process) {
    const auto mustNotBeSaving = [this] {
        if (m_state == State::saving)
            throw VirtualMachineError(translated("The virtual machine's memory is being saved."));
    };
    mustNotBeSaving(); // else it would answer only after that
    const auto turn = co_await m_turns.next();
    mustNotBeSaving();
    if (m_process != process) throw VirtualMachineError(translated("The virtual machine is not running."));
    co_return turn;
}

// Whoever saves a machine unplugs these, and plugs them in again if that fails.
QCoro::Task<> VirtualMachine::plugWhatRuns() {
    const auto turn = co_await m_turns.next();
    // A machine that isn't running is passed over without an error; resume() comes here again.
    if (m_state == State::running) co_await plugMissing(m_process);
}

QCoro::Task<QString> VirtualMachine::attachImage(MachineDisk image) {
    image.readOnly = true;
    const Process process = running();
    const auto turn = co_await turnToPlug(process);
    // The counter isn't reset between boots, so after image1 and image2 the next is image3, even
    // if the first two are gone.
    const QString name = u"image%1"_s.arg(++m_lastImage);
    co_await process->plugImage(name, image);
    // Recorded only once plugging has worked, so a failure leaves no entry behind.
    m_images.insert(name, {image});
    co_return name;
}

QCoro::Task<> VirtualMachine::detachImage(QString name) {
    const Process process = running();
    const auto turn = co_await turnToPlug(process);
    // If unplugging throws, the entry stays and the caller can try again.
    if (m_images.value(name).isPlugged) co_await process->unplugImage(name);
    m_images.remove(name);
}

QCoro::Task<> VirtualMachine::copyDisk(QString disk, QString target) {
    const Process process = running();
    // Takes no turn, so it is checked only at the beginning of the copy.
    if (m_state == State::saving) throw VirtualMachineError(translated("The virtual machine's memory is being saved."));
    co_await process->copyDisk(disk, target);
}

QCoro::Task<> VirtualMachine::setMemoryTarget(qint64 bytes) {
    const Process process = running();
    co_await process->command(u"balloon"_s, {{"value", bytes}});
}

QCoro::Task<> VirtualMachine::setSharedFolders(QList<SharedFolder> folders) {
    if (!m_configuration.share) throw VirtualMachineError(translated("The virtual machine has no device for folders."));
    // Stored first, so that later boots use the new list even if no machine runs now.
    m_configuration.share->folders = folders;
    co_await inBackground([files = m_files, folders] { files->setFolders(folders); });
    co_await plugWhatRuns(); // else when it runs again
}

QCoro::Task<std::unique_ptr<GuestDisplay>> VirtualMachine::openDisplay() {
    const Process process = running();
    if (!m_configuration.display) throw VirtualMachineError(translated("The virtual machine has no display."));
    co_return std::make_unique<GuestDisplay>(co_await process->screen());
}

void VirtualMachine::setClipboard(const QString& text) {
    // Without a process or a clipboard the text is dropped, not kept for later.
    if (m_process && m_process->clipboard()) m_process->clipboard()->offer(text);
}

QCoro::Task<QSize> VirtualMachine::resizeDisplay(QSize pixels) {
    const std::unique_ptr<GuestDisplay> display = co_await openDisplay();
    display->requestSize(pixels);
    co_await until(*this, 5s, [&] { return display->size() == pixels; });
    // This is the size that the display has, which may differ from the one requested, so callers
    // should use the result.
    co_return display->size();
}

} // namespace Platform
