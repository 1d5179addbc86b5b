#include "Platform/Virtualization/VirtualMachine.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/GuestDisplay.h"
#include "Platform/Virtualization/MachineProcess.h"
#include <QCoroFuture>
#include <QCoroTimer>
#include <QDeadlineTimer>
#include <QFileInfo>
#include <sys/socket.h>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// What the machine consists of. Tasks hold it, so it outlives the VirtualMachine while they end.
class VirtualMachine::Machine : public std::enable_shared_from_this<Machine> {
public:
    explicit Machine(MachineConfiguration configuration) : configuration(std::move(configuration)) {}

    MachineConfiguration configuration;
    VirtualMachine* owner = nullptr;
    State state = State::stopped;
    std::shared_ptr<MachineProcess> process; // from launch until it has ended
    bool stopAsked = false;
    QMap<QString, QString> images; // plugged in, by name
    int lastImage = 0;
    const std::shared_ptr<SharedFileSystem> files = std::make_shared<SharedFileSystem>();
    QStringList missing; // unplugged parts, since QEMU can't save them: the share, the clipboard, images by name

    void setState(State next) {
        if (std::exchange(state, next) == next || !owner) return;
        if (const auto callback = owner->onStateChange) callback(next);
    }
    std::shared_ptr<MachineProcess> running() const {
        if (!process || state == State::starting || state == State::restoring)
            throw VirtualMachineError(u"The virtual machine is not running."_s);
        return process;
    }

    QCoro::Task<> boot(State during, QString savedState);
    QCoro::Task<> launch(QString savedState);
    static QCoro::Task<> watch(std::shared_ptr<Machine> self, std::shared_ptr<MachineProcess> process);
    QCoro::Task<> change(State from, State during, State to, QString command);
    QCoro::Task<> save(QString file);
    QCoro::Task<> write(QString file);
    QCoro::Task<> migrated(std::shared_ptr<MachineProcess> process);
    QCoro::Task<> stop();
    QCoro::Task<> strip();
    QCoro::Task<> complete();
    QCoro::Task<std::unique_ptr<GuestDisplay>> openDisplay();
};

static QList<qint64> sizes(const QList<MachineDisk>& disks) {
    QList<qint64> sizes;
    for (const MachineDisk& disk : disks) sizes.append(disk.isRemote() ? 0 : QFileInfo(disk.source).size());
    return sizes;
}

// Runs a step that may fail, and returns why it did: where a failure is caught, nothing can be awaited.
static QCoro::Task<std::optional<QString>> attempt(QCoro::Task<> step) {
    try {
        co_await step;
    } catch (const std::exception& error) {
        co_return errorText(error);
    }
    co_return std::nullopt;
}

QCoro::Task<> VirtualMachine::Machine::boot(State during, QString savedState) {
    const auto self = shared_from_this();
    if (state != State::stopped) throw VirtualMachineError(u"The virtual machine is running already."_s);
    stopAsked = false;
    setState(during);
    const std::optional<QString> failure = co_await attempt(launch(savedState));
    if (!failure) co_return;
    if (process) {
        process->stop();
        co_await process->exit();
        process.reset();
    }
    setState(State::stopped);
    throw VirtualMachineError(*failure);
}

QCoro::Task<> VirtualMachine::Machine::launch(QString savedState) {
    const auto self = shared_from_this();
    SavedState saved;
    std::shared_ptr<Descriptor> savedFile;
    if (!savedState.isEmpty()) {
        savedFile = std::make_shared<Descriptor>();
        auto reading = inBackground([savedState, savedFile] { return SavedState::read(savedState, *savedFile); });
        saved = co_await reading;
    }
    auto preparing = inBackground([configuration = configuration, files = files] {
        if (configuration.share) files->setFolders(configuration.share->folders);
        if (!configuration.kernel) Firmware::makeVariables(configuration.firmwareVariables, configuration.architecture);
        return sizes(configuration.disks);
    });
    const QList<qint64> diskSizes = co_await preparing;
    if (stopAsked) throw VirtualMachineError(u"The virtual machine was stopped while it started."_s);

    images.clear();
    missing.clear();
    if (configuration.share && savedFile) missing << u"share"_s;
    if (configuration.clipboard) missing << u"clipboard"_s;
    const auto launched = std::make_shared<MachineProcess>(configuration, saved, savedFile != nullptr, files);
    process = launched;
    process->onEvent = [machine = weak_from_this()](const QString& event) {
        // QEMU halts a guest by itself when the host's disk is full.
        const auto self = machine.lock();
        if (self && event == "STOP"_L1 && self->state == State::running) self->setState(State::paused);
    };
    launched->onAddress = [machine = weak_from_this()](const QString& address) {
        const auto self = machine.lock();
        if (!self || !self->owner) return;
        if (const auto callback = self->owner->onAddress) callback(address);
    };
    co_await launched->addRemoteDisks(configuration.disks);
    if (savedFile) {
        if (!saved.fits({.hardware = launched->hardware(), .diskSizes = diskSizes}))
            throw VirtualMachineError(u"The saved memory belongs to other hardware."_s);
        auto loading =
            inBackground([savedFile, memory = launched->memory()] { SavedState::load(savedFile->get(), *memory); });
        co_await loading;
        co_await launched->leaveMemoryAlone();
        co_await launched->pass(u"devices"_s, savedFile->get());
        const QJsonObject source{{u"uri"_s, u"fd:devices"_s}};
        co_await launched->command(u"migrate-incoming"_s, source);
        co_await migrated(launched);
        co_await launched->continueNetwork(saved);
    }
    co_await complete();
    if (!savedFile) co_await launched->command(u"cont"_s);
    spawn(watch(self, launched));
    setState(savedFile ? State::paused : State::running);
}

QCoro::Task<> VirtualMachine::Machine::watch(std::shared_ptr<Machine> self, std::shared_ptr<MachineProcess> process) {
    const ChildProcess::Exit exit = co_await process->exit();
    if (self->process != process) co_return; // stop() was faster, and the machine may have started again
    self->process.reset();
    self->setState(State::stopped);
    if (self->stopAsked || !self->owner) co_return;
    if (const auto callback = self->owner->onStop)
        callback(exit.ok() ? std::nullopt : std::optional(process->errorText()));
}

// Waits for the end of a transfer of memory, either way.
QCoro::Task<> VirtualMachine::Machine::migrated(std::shared_ptr<MachineProcess> process) {
    for (;; co_await QCoro::sleepFor(10ms)) {
        const QJsonValue progress = co_await process->command(u"query-migrate"_s);
        const QString status = progress.toObject().value("status"_L1).toString();
        if (status == "completed"_L1) co_return;
        if (status != "failed"_L1 && status != "cancelled"_L1) continue;
        const QString reason = progress.toObject().value("error-desc"_L1).toString();
        throw VirtualMachineError(reason.isEmpty() ? u"The memory could not be transferred."_s : reason);
    }
}

QCoro::Task<> VirtualMachine::Machine::change(State from, State during, State to, QString command) {
    const auto self = shared_from_this();
    if (state != from) throw VirtualMachineError(u"The virtual machine can't do that now."_s);
    const auto process = this->process;
    setState(during);
    const std::optional<QString> failure = co_await attempt(
        [](auto process, QString command) -> QCoro::Task<> { co_await process->command(command); }(process, command));
    if (this->process == process && state == during) setState(failure ? from : to);
    if (failure) throw VirtualMachineError(*failure);
}

QCoro::Task<> VirtualMachine::Machine::strip() {
    const auto self = shared_from_this();
    const auto process = running();
    QStringList parts = images.keys();
    if (configuration.share) parts.prepend(u"share"_s); // first, for the guest may refuse
    if (configuration.clipboard) parts << u"clipboard"_s;
    for (const QString& part : parts) {
        if (missing.contains(part)) continue;
        if (part == "share"_L1)
            co_await process->unplugShare();
        else if (part == "clipboard"_L1)
            co_await process->unplugClipboard();
        else
            co_await process->unplugImage(part);
        missing << part;
    }
}

QCoro::Task<> VirtualMachine::Machine::complete() {
    const auto self = shared_from_this();
    const auto process = this->process;
    while (process && !missing.isEmpty()) {
        const QString part = missing.takeFirst();
        if (part == "share"_L1)
            co_await process->plugShare(configuration.share->tag, files);
        else if (part == "clipboard"_L1)
            co_await process->plugClipboard();
        else
            co_await process->plugImage(part, images.value(part));
    }
}

QCoro::Task<> VirtualMachine::Machine::save(QString file) {
    const auto self = shared_from_this();
    const State before = state;
    if (before != State::running && before != State::paused)
        throw VirtualMachineError(u"The virtual machine can't be saved now."_s);
    const auto process = this->process;
    setState(State::saving);
    const std::optional<QString> failure = co_await attempt(write(file));
    if (this->process != process) throw VirtualMachineError(failure.value_or(process->errorText()));
    if (!failure) {
        setState(State::paused);
        co_return;
    }
    // The guest goes on as if nothing had been tried.
    co_await attempt(complete());
    if (before == State::running)
        co_await attempt([](auto process) -> QCoro::Task<> { co_await process->command(u"cont"_s); }(process));
    if (this->process == process) setState(before);
    throw VirtualMachineError(*failure);
}

QCoro::Task<> VirtualMachine::Machine::write(QString file) {
    const auto self = shared_from_this();
    const auto process = this->process;
    SavedState saved{.hardware = process->hardware()};
    if (const auto* network = process->network()) saved.guestAddress = network->address();
    auto beginning = inBackground([file, saved, disks = configuration.disks, memory = process->memory()]() mutable {
        saved.diskSizes = sizes(disks);
        return std::make_shared<SavedState::Writer>(file, saved, memory);
    });
    const std::shared_ptr<SavedState::Writer> writer = co_await beginning;
    std::stop_source ahead;
    const auto stopAhead = qScopeGuard([&] { ahead.request_stop(); });
    auto writing = inBackground([writer, stop = ahead.get_token()] { writer->writeAhead(stop); });
    // A guest that is to let go of its shared folders has to run for it, and takes its time.
    if (configuration.share) co_await process->command(u"cont"_s);
    co_await strip();
    ahead.request_stop();
    co_await writing;
    co_await process->command(u"stop"_s);
    const QJsonObject speed{{u"max-bandwidth"_s, qint64(1) << 40}};
    co_await process->command(u"migrate-set-parameters"_s, speed);
    co_await process->leaveMemoryAlone();
    co_await process->pass(u"devices"_s, writer->devices());
    const QJsonObject target{{u"uri"_s, u"fd:devices"_s}};
    co_await process->command(u"migrate"_s, target);
    co_await migrated(process);
    auto finishing = inBackground([writer] { writer->commit(); });
    co_await finishing;
}

QCoro::Task<> VirtualMachine::Machine::stop() {
    const auto self = shared_from_this();
    stopAsked = true;
    // One that is just starting has no process yet, and gives up before it gets one.
    while (!this->process && state != State::stopped) co_await QCoro::sleepFor(5ms);
    const auto process = this->process;
    if (!process) co_return;
    setState(State::stopping);
    process->stop();
    co_await process->exit();
    if (this->process == process) this->process.reset();
    if (!this->process) setState(State::stopped);
}

QCoro::Task<std::unique_ptr<GuestDisplay>> VirtualMachine::Machine::openDisplay() {
    const auto self = shared_from_this();
    const auto process = running();
    if (!configuration.display) throw VirtualMachineError(u"The virtual machine has no display."_s);
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw VirtualMachineError(qt_error_string(errno));
    Descriptor ours(ends[0]);
    const Descriptor theirs(ends[1]);
    const QString name = u"display%1"_s.arg(theirs.get());
    co_await process->pass(name, theirs.get());
    const QJsonObject client{{u"protocol"_s, u"vnc"_s}, {u"fdname"_s, name}, {u"skipauth"_s, true}};
    co_await process->command(u"add_client"_s, client);
    co_return std::make_unique<GuestDisplay>(ours.release());
}

VirtualMachine::VirtualMachine(MachineConfiguration configuration)
    : m(std::make_shared<Machine>(std::move(configuration))) {
    m->owner = this;
}

VirtualMachine::~VirtualMachine() {
    m->owner = nullptr;
    m->stopAsked = true;
    if (m->process) m->process->stop();
}

const MachineConfiguration& VirtualMachine::configuration() const { return m->configuration; }
VirtualMachine::State VirtualMachine::state() const { return m->state; }
bool VirtualMachine::canPause() const { return m->state == State::running; }
bool VirtualMachine::canResume() const { return m->state == State::paused; }
bool VirtualMachine::canRequestStop() const { return m->state == State::running; }
bool VirtualMachine::canStop() const { return m->state != State::stopped; }

QCoro::Task<> VirtualMachine::start() { return m->boot(State::starting, {}); }
QCoro::Task<> VirtualMachine::restoreState(QString file) { return m->boot(State::restoring, file); }
QCoro::Task<> VirtualMachine::saveState(QString file) { return m->save(file); }
QCoro::Task<> VirtualMachine::stop() { return m->stop(); }
QCoro::Task<std::unique_ptr<GuestDisplay>> VirtualMachine::openDisplay() { return m->openDisplay(); }

QCoro::Task<> VirtualMachine::pause() { return m->change(State::running, State::pausing, State::paused, u"stop"_s); }

QCoro::Task<> VirtualMachine::resume() {
    const auto machine = m;
    co_await machine->change(State::paused, State::resuming, State::running, u"cont"_s);
    co_await machine->complete();
    if (machine->process) spawn(machine->process->reconnectNetwork());
}

QCoro::Task<> VirtualMachine::requestStop() {
    const auto process = m->running();
    co_await process->command(u"system_powerdown"_s);
}

QCoro::Task<QString> VirtualMachine::attachImage(QString path) {
    const auto machine = m;
    const auto process = machine->running();
    const QString name = u"image%1"_s.arg(++machine->lastImage);
    co_await process->plugImage(name, path);
    machine->images.insert(name, path);
    co_return name;
}

QCoro::Task<> VirtualMachine::detachImage(QString name) {
    const auto machine = m;
    const auto process = machine->running();
    co_await process->unplugImage(name);
    machine->images.remove(name);
}

QCoro::Task<> VirtualMachine::setMemoryTarget(qint64 bytes) {
    const auto process = m->running();
    const QJsonObject target{{u"value"_s, bytes}};
    co_await process->command(u"balloon"_s, target);
}

QCoro::Task<QSize> VirtualMachine::resizeDisplay(QSize pixels) {
    const std::unique_ptr<GuestDisplay> display = co_await m->openDisplay();
    display->requestSize(pixels);
    for (const QDeadlineTimer deadline(2s); display->size() != pixels && !deadline.hasExpired();)
        co_await QCoro::sleepFor(20ms);
    co_return display->size();
}

QCoro::Task<> VirtualMachine::setSharedFolders(QList<SharedFolder> folders) {
    const auto machine = m;
    if (!machine->configuration.share) throw VirtualMachineError(u"The virtual machine has no device for folders."_s);
    machine->configuration.share->folders = folders;
    auto sharing = inBackground([files = machine->files, folders] { files->setFolders(folders); });
    co_await sharing;
}

} // namespace Platform
