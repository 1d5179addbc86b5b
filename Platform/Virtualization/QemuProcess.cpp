#include "Platform/Virtualization/QemuProcess.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/HostMemory.h"
#include "Platform/Foundation/UserUnits.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/Network/GuestWall.h"
#include "Platform/Virtualization/SocketPair.h"
#include <QDeadlineTimer>
#include <csignal>
#include <fcntl.h>
#include <mutex>
#include <sys/resource.h>
#include <unistd.h>

namespace Platform {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

// Filled from the process's own thread.
struct QemuProcess::Complaints {
    std::mutex lock;
    QByteArray text;
    QFile console;

    void add(const QByteArray& bytes) {
        if (console.isOpen()) console.write(bytes);
        const std::lock_guard guard(lock);
        text = (text + bytes).right(4096);
    }
};

QemuProcess::QemuProcess() : m_complaints(std::make_shared<Complaints>()) {}
QemuProcess::~QemuProcess() = default;

int QemuProcess::inherit(int descriptor) {
    m_descriptors.append(descriptor);
    return int(m_descriptors.size()) + 2;
}

NetworkLink& QemuProcess::joinNetwork(NetworkLink::Options options) {
    m_network = std::make_unique<NetworkLink>(*this, std::move(options));
    return *m_network;
}

// Killed for want of memory, it takes nobody with it from a unit of its own.
// Where the studio isn't in such a unit, it has to stay: the user's systemd ends all of its units at their last logout.
static void moveToOwnUnit(qint64 process) {
    if (!UserUnits::ofThisProgram().isEmpty()) UserUnits::make(u"app-qemu-%1.scope"_s.arg(process), process);
}

QCoro::Task<> QemuProcess::launch(Launch launch) {
    ChildProcess::Options options{.program = launch.program,
                                  .arguments = launch.arguments << u"-S"_s,
                                  .signalWhenApplicationEnds = SIGKILL,
                                  .endsOnlyByUs = true}; // or a reboot of the host would cut the guest's power
    // A window of QEMU's own would insist on X11.
    if (qEnvironmentVariableIsEmpty("DISPLAY")) options.environment.insert(u"SDL_VIDEODRIVER"_s, u"wayland"_s);
    if (m_network) options.arguments << m_network->watchArguments();
    options.environment.insert(
        GuestWall::environment(inherit(GuestWall::library()), m_network ? m_network->origin() : QString()));
    std::optional<SocketPair> monitor;
    if (launch.monitorSocket.isEmpty())
        options.arguments << u"-chardev"_s << u"socket,id=monitor,fd=%1"_s.arg(inherit(monitor.emplace().theirs.get()))
                          << u"-mon"_s << u"chardev=monitor,mode=control"_s;
    if (launch.console) {
        options.input = launch.console->input;
        options.output.descriptor = launch.console->output;
        if (launch.complainsOnConsole)
            m_complaints->console.open(::fcntl(launch.console->output, F_DUPFD_CLOEXEC, 0),
                                       QFile::WriteOnly | QFile::Unbuffered, QFile::AutoCloseHandle);
    }
    options.error.handler = [complaints = m_complaints](const QByteArray& bytes) { complaints->add(bytes); };
    options.descriptors = m_descriptors;
    m_killedBefore = HostMemory::processesKilled();
    m_process = std::make_unique<ChildProcess>(options);
    inBackground(moveToOwnUnit, m_process->pid());
    // Each of a guest's connections takes a port and memory of this host, which others need too. Newer QEMUs would
    // raise a limit that is only the usual one.
    const rlimit files{.rlim_cur = 4096, .rlim_max = 4096};
    ::prlimit(pid_t(m_process->pid()), RLIMIT_NOFILE, &files, nullptr);
    m_arguments = options.arguments;

    if (monitor) {
        m_monitor = std::make_unique<MonitorConnection>(monitor->ours.release());
        monitor.reset(); // or the connection would outlive the process
    } else {
        co_await connect(launch.monitorSocket);
    }
    m_monitor->onEvent = [this](const QString& event, const QJsonObject& data) { hear(event, data); };
    co_await command(u"query-status"_s);
    if (!m_network || m_network->isWalled()) co_return;
    stop();
    co_await exit();
    throw VirtualMachineError(translated("This QEMU can't wall its guest off. Install your distribution's package."));
}

QCoro::Task<> QemuProcess::connect(QString socket) {
    for (const QDeadlineTimer limit(60s); isRunning() && !limit.hasExpired();) {
        try {
            m_monitor = co_await MonitorConnection::open(socket, 500ms);
            co_return;
        } catch (const MonitorError&) {
            // Not yet, or never: the process tells which.
        }
    }
    stop();
    co_await exit();
    throw VirtualMachineError(errorText());
}

void QemuProcess::hear(const QString& event, const QJsonObject& data) {
    // Or its drive fails, or was pulled: for the guest that is the same.
    if (event == "BLOCK_IO_ERROR"_L1 && data["action"_L1] == "stop"_L1)
        m_driveError = systemError(data["reason"_L1].toString());
    if (event == "RESUME"_L1) m_driveError.reset();
    if (const auto callback = onReset; callback && event == "RESET"_L1) callback();
    if (event != "STOP"_L1 && event != "RESUME"_L1) return;
    if (const auto callback = onPause) callback(event == "STOP"_L1);
}

QCoro::Task<> QemuProcess::haltFor(QString driveError) {
    if (!(co_await command(u"query-status"_s))["running"_L1].toBool()) co_return;
    m_driveError = driveError;
    co_await command(u"stop"_s);
}

QCoro::Task<ChildProcess::Exit> QemuProcess::exit() const {
    co_return m_process ? co_await m_process->exit() : ChildProcess::Exit();
}

void QemuProcess::stop() {
    m_isStopped |= isRunning();
    if (m_process) m_process->stop();
}

// A complaint about the command line begins with the argument that it is about, which tells a person nothing.
static void dropArgument(QString& complaint, const QStringList& arguments) {
    for (qsizetype i = 1; i < arguments.size(); ++i)
        if (const QString place = arguments[i - 1] + u' ' + arguments[i] + u": "_s; complaint.startsWith(place))
            return void(complaint.remove(0, place.size()));
}

bool QemuProcess::wasKilled() const {
    return m_process && !isRunning() && !m_isStopped && m_process->exit().result().signal == SIGKILL;
}

bool QemuProcess::wasKilledForMemory() const { return wasKilled() && HostMemory::processesKilled() > m_killedBefore; }

QString QemuProcess::errorText() const {
    if (wasKilledForMemory())
        return translated("This computer ran out of memory, and the system ended the virtual machine.");
    const std::lock_guard guard(m_complaints->lock);
    // One that a signal has ended, as a crash does, had no time to say anything: what stands there is old. Only abort()
    // follows a complaint. One that we stopped names our signal.
    const int signal = m_process && !isRunning() ? m_process->exit().result().signal : 0;
    QString text;
    if (!m_isStopped && (signal == 0 || signal == SIGABRT))
        text = QString::fromUtf8(m_complaints->text).trimmed().section(u'\n', -1);
    // It asks that, and the disk stands between brackets.
    if (text.startsWith(u"Is another process using the image ["_s))
        return translated("Another program uses this disk: %1").arg(text.section(u'[', 1).section(u']', 0, -2));
    const qsizetype colon = text.indexOf(u": "_s);
    if ((text.startsWith(u"qemu-system-"_s) || text.startsWith(u"qemu: "_s)) && colon > 0) text.remove(0, colon + 2);
    dropArgument(text, m_arguments);
    return text.isEmpty() ? translated("The virtual machine's process has ended.") : text;
}

QCoro::Task<QJsonValue> QemuProcess::command(QString name, QJsonObject arguments) {
    if (!m_monitor) throw VirtualMachineError(translated("The virtual machine is not running."));
    try {
        co_return co_await m_monitor->execute(name, arguments);
    } catch (const MonitorError& error) {
        if (error.kind != "closed"_L1) throw VirtualMachineError(error.text());
    }
    co_await exit(); // its last words have arrived by then
    throw VirtualMachineError(errorText());
}

QCoro::Task<QString> QemuProcess::version() {
    const QJsonValue version = (co_await command(u"query-version"_s))["qemu"_L1];
    co_return u"%1.%2.%3"_s.arg(version["major"_L1].toInt())
        .arg(version["minor"_L1].toInt())
        .arg(version["micro"_L1].toInt());
}

QCoro::Task<> QemuProcess::pass(QString name, int descriptor) {
    try {
        co_await m_monitor->passDescriptor(name, descriptor);
    } catch (const MonitorError& error) {
        throw VirtualMachineError(error.text());
    }
}

QCoro::Task<bool> QemuProcess::wake() {
    const QJsonValue status = co_await command(u"query-status"_s);
    if (status["status"_L1] != "suspended"_L1) co_return false;
    co_await command(u"system_wakeup"_s);
    co_return true;
}

QCoro::Task<> QemuProcess::pressPowerButton() {
    co_await wake();
    co_await command(u"system_powerdown"_s);
}

// The host's certificate authorities, in the form in which QEMU reads them.
static QJsonObject authorities() {
    const QString folder = Files::temporary() + u"/authorities"_s;
    Files::makePrivateFolder(folder);
    QFile::link(u"/etc/ssl/certs/ca-certificates.crt"_s, folder + u"/ca-cert.pem"_s);
    return {{"qom-type", "tls-creds-x509"}, {"id", "authorities"}, {"endpoint", "client"}, {"dir", folder}};
}

QCoro::Task<> QemuProcess::addRemoteNode(MachineDisk disk, QString name) {
    if (disk.overlay.isEmpty()) {
        co_await command(u"blockdev-add"_s, MachineArguments::blockNode(disk, name));
        co_return;
    }
    const QString original = name + u"-original"_s, file = name + u"-file"_s, job = name + u"-overlay"_s;
    disk.readOnly = true;
    co_await command(u"blockdev-add"_s, MachineArguments::blockNode(disk, original));
    qint64 size = 0;
    const QJsonArray nodes = (co_await command(u"query-named-block-nodes"_s, {{"flat", true}})).toArray();
    for (const QJsonValue node : nodes)
        if (node["node-name"_L1] == original) size = node["image"_L1]["virtual-size"_L1].toInteger();

    co_await inBackground([path = disk.overlay] { Files::replace(path, {}); });
    co_await command(u"blockdev-add"_s, {{"driver", "file"}, {"node-name", file}, {"filename", disk.overlay}});
    const QJsonObject image{{"driver", "qcow2"}, {"file", file}, {"size", size}};
    co_await command(u"blockdev-create"_s, {{"job-id", job}, {"options", image}});
    for (QJsonValue state; state["status"_L1] != "concluded"_L1;
         co_await QCoro::sleepFor(std::chrono::milliseconds(5))) {
        const QJsonArray jobs = (co_await command(u"query-jobs"_s)).toArray();
        for (const QJsonValue candidate : jobs)
            if (candidate["id"_L1] == job) state = candidate;
        if (state["error"_L1].isString()) throw VirtualMachineError(state["error"_L1].toString());
    }
    co_await command(u"job-dismiss"_s, {{"id", job}});
    co_await command(u"blockdev-add"_s, {{"driver", "qcow2"},
                                         {"node-name", name},
                                         {"file", file},
                                         {"backing", original},
                                         {"discard", "unmap"},
                                         {"cache", QJsonObject{{"no-flush", true}}}});
}

QCoro::Task<QStringList> QemuProcess::addRemoteDisks(QList<MachineDisk> disks, std::function<QString(qsizetype)> bus) {
    QStringList leftOut;
    bool hasAuthorities = false;
    for (qsizetype i = 0; i < disks.size(); ++i) {
        if (!disks[i].isRemote()) continue;
        const QString name = u"remote%1"_s.arg(i);
        try {
            if (disks[i].source.startsWith("nbds"_L1, Qt::CaseInsensitive) && !hasAuthorities) {
                co_await command(u"object-add"_s, co_await inBackground(authorities));
                hasAuthorities = true;
            }
            co_await addRemoteNode(disks[i], name);
            co_await command(
                u"device_add"_s,
                {{"driver", "virtio-blk-pci"}, {"id", name + "-device"}, {"bus", bus(i)}, {"drive", name}});
        } catch (const VirtualMachineError& error) {
            if (!isRunning()) throw;
            qWarning("A disk in the network is left out: %s", error.what());
            leftOut << disks[i].source + u" (%1)"_s.arg(error.text());
        }
    }
    co_return leftOut;
}

} // namespace Platform
