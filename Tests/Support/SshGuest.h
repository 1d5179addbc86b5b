#pragma once
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/TinyGuest.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QTemporaryDir>

// A real Debian guest with SSH, sudo, python3, curl, iptables and redsocks; Guest/make says what it is made of. The
// first use on a host makes it, which needs the network and a minute: ask for it before entering a namespace.
//
//   light   booted directly; SSH answers after some 6 s. It obeys its power button and has a shell on its console.
//   full    booted by UEFI, with systemd and cloud-init; 45 to 100 s.
//
// From then on every ssh and scp that this process starts is admitted as the user vexo, through an agent.
class SshGuest {
public:
    static const SshGuest& arm64() {
        static const SshGuest guest(VMArchitecture::arm64Native, QStringLiteral("arm64"), QStringLiteral("hvc0"));
        return guest;
    }
    static const SshGuest& amd64() {
        static const SshGuest guest(VMArchitecture::x86_64QEMU, QStringLiteral("amd64"), QStringLiteral("ttyS0"));
        return guest;
    }

    static inline const QString user = QStringLiteral("vexo");

    // These put the guest into a machine whose folder exists: its disk, and the fields of the record that boot it.
    void installLight(VMMachineSpec& machine) const {
        install(machine, VMBootMode::directLinuxKernel);
        machine.linuxKernelPath = file("kernel");
        machine.linuxInitrdPath = file("initrd");
        machine.linuxKernelCmdline = QStringLiteral("console=%1 start=/light ").arg(m_console) + quickStart;
    }
    void installFull(VMMachineSpec& machine) const {
        install(machine, VMBootMode::efi);
        machine.cloudInitSeedISOPath = machine.bundlePath + QStringLiteral("/cidata-seed.iso");
        copy("seed.iso", *machine.cloudInitSeedISOPath);
    }

    QString file(const char* name) const { return m_folder + u'/' + QLatin1StringView(name); } // such as key.pub

    // Runs a shell line in the guest of this running machine.
    CommandResult run(const QUuid& machine, const QString& line) const {
        const auto endpoint = await(Platform::GuestNetwork::reach(machine, {}, 22));
        const QStringList options = QProcess::splitCommand(
            u"-F none -o BatchMode=yes -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -o LogLevel=error "
            u"-o ConnectTimeout=30 -o KexAlgorithms=curve25519-sha256");
        return runCommand(QStringLiteral("ssh"),
                          options + QStringList{QStringLiteral("-p"), QString::number(endpoint.port),
                                                user + u'@' + endpoint.host, line});
    }
    // Waits until it does so.
    bool answers(const QUuid& machine, int seconds = 240) const {
        return eventually([&] { return run(machine, QStringLiteral("true")).ok || (QThread::msleep(300), false); },
                          seconds);
    }

private:
    SshGuest(VMArchitecture architecture, const QString& debianArchitecture, const QString& console)
        : m_architecture(architecture)
        , m_console(console)
        , m_folder(must(inCheckout(QStringLiteral("Tests/Support/Guest/make")), {debianArchitecture})) {
        startAgent();
        must(QStringLiteral("ssh-add"), {file("key")});
    }

    static QString must(const QString& program, const QStringList& arguments) {
        const CommandResult result = runCommand(program, arguments);
        if (!result.ok) qFatal("no guest with SSH: %s", qPrintable(result.error));
        return result.output;
    }

    // ssh looks for keys in the home that the system names, not in the test's.
    static void startAgent() {
        static const QTemporaryDir folder;
        const QString socket = folder.filePath(QStringLiteral("agent"));
        if (QFileInfo::exists(socket)) return;
        // An agent that is given a command ends with it, and this one ends with the test program.
        QProcess::startDetached(QStringLiteral("ssh-agent"),
                                {QStringLiteral("-a"), socket, QStringLiteral("sh"), QStringLiteral("-c"),
                                 QStringLiteral("exec tail --pid=%1 -f /dev/null >/dev/null 2>&1")
                                     .arg(QCoreApplication::applicationPid())});
        if (!eventually([&] { return QFileInfo::exists(socket); })) qFatal("no ssh-agent");
        qputenv("SSH_AUTH_SOCK", QFile::encodeName(socket));
    }

    void copy(const char* name, const QString& destination) const {
        must(QStringLiteral("cp"), {QStringLiteral("--sparse=always"), file(name), destination});
    }

    void install(VMMachineSpec& machine, VMBootMode bootMode) const {
        machine.architecture = m_architecture;
        machine.bootMode = bootMode;
        machine.cpuCount = machine.memoryGB = 1;
        machine.diskSizeGB = 4;
        machine.enableAudio = false;
        machine.sshUsername = user;
        copy("disk.img", machine.diskImagePath());
        QFile::resize(machine.diskImagePath(), machine.diskSizeBytes());
    }

    VMArchitecture m_architecture;
    QString m_console, m_folder;
};
