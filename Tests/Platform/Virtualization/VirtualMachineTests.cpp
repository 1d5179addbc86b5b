/*
 * Boots small Linux guests in QEMU and judges them from outside: by what they print on their
 * serial console, by the web page they serve, by their screen and clipboard, and by what a saved
 * memory file makes of them. A configuration is tied to a console, a VirtualMachine is made from
 * it and started, and the console must show that the guest is ready before commands are typed into
 * it. Two guests are shared by the tests of one fixture, which have to leave them running; other
 * tests make machines of their own. Many tests of saved memory start nothing and compare
 * SavedState and MachineArguments directly. Tests that alter mounts, the network or permitted
 * system calls first run themselves again in a separate process.
 */
#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Network/HttpServer.h"
#include "Platform/Virtualization/Firmware.h"
#include "Platform/Virtualization/GuestGround.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Platform/Virtualization/Memory/SavedState.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "Platform/Virtualization/QEMUPackages.h"
#include "Platform/Virtualization/QemuProcess.h"
#include "Platform/Virtualization/Screen/GuestDisplay.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include "Tests/Platform/Virtualization/GuestConsole.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/FirmwareShell.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/SilentDrive.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/Support/TinyGuest.h"
#include "Tests/Support/UserSystemd.h"
#include <QNetworkInterface>
#include <QTemporaryDir>
#include <csignal>
#include <linux/filter.h>
#include <linux/input-event-codes.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

using namespace Platform;
using namespace Qt::StringLiterals;

namespace {

// Each call makes a new identifier, so two configurations from here never pass for the same
// machine. The identifier is repeated in the network card, because the network finds a machine by
// that one; whoever changes one in a copy has to change the other as well. The memory is 512 MiB,
// written in bytes.
MachineConfiguration tinyMachine(const GuestConsole& console, const QString& macAddress) {
    const TinyGuest& guest = TinyGuest::arm64();
    MachineConfiguration machine;
    machine.identifier = QUuid::createUuid();
    machine.memory = 512 << 20;
    machine.kernel = LinuxKernel{guest.kernel, guest.initialRAMDisk, guest.commandLine};
    machine.network = NetworkCard{.macAddress = macAddress, .machine = machine.identifier};
    machine.serialConsole = console.line();
    return machine;
}

// Two guests that run side by side and serve all tests which leave them running.
struct RunningMachines : testing::Test {
    // Members are destroyed in reverse order, so the machine goes first and the console, whose
    // line it was given, outlives it.
    struct Guest {
        GuestConsole console;
        std::unique_ptr<VirtualMachine> machine;
    };
    static inline std::unique_ptr<Guest> first, second;

    // The first guest alone has a screen and a clipboard, so tests of those must use it. Both
    // machines are started before either console is waited for, which lets the guests boot at the
    // same time.
    static void SetUpTestSuite() {
        first = std::make_unique<Guest>();
        second = std::make_unique<Guest>();
        auto one = tinyMachine(first->console, u"52:54:00:aa:00:01"_s);
        one.display = QSize(800, 600);
        one.clipboard = true;
        first->machine = std::make_unique<VirtualMachine>(one);
        second->machine = std::make_unique<VirtualMachine>(tinyMachine(second->console, u"52:54:00:aa:00:02"_s));
        for (Guest* guest : {first.get(), second.get()}) ASSERT_EQ(failureOf(guest->machine->start()), QString());
        for (Guest* guest : {first.get(), second.get()}) ASSERT_TRUE(guest->console.shows("Ready at"));
    }
    static void TearDownTestSuite() {
        first.reset();
        second.reset();
    }
};

// Gives the port on this host that leads to port 80 in the guest. The guest is looked up by the
// identifier in its card and no address is passed, so the answer holds whatever address the guest
// has taken.
quint16 webPort(const VirtualMachine& machine) {
    return await(GuestNetwork::reach(machine.configuration().network->machine, {}, 80)).port;
}
QByteArray pageOf(const VirtualMachine& machine) { return page(webPort(machine)).toUtf8(); }

} // namespace

TEST_F(RunningMachines, answerTypedLines) {
    // The shell has to work out the 42. It does not occur in the typed line, so an echo of that
    // line could not pass for the answer.
    EXPECT_EQ(first->console.run("echo $((6 * 7))"), "42");
    // The pattern takes in the name of every port and cat joins them, so an exact match also says
    // that no second port has a name.
    EXPECT_EQ(first->console.run("cat /sys/class/virtio-ports/vport*/name"), "com.redhat.spice.0");
}

TEST_F(RunningMachines, areReachedByTheirOwnAddresses) {
    // Reads the file anew with each call, because the entry may be written only after the guest is
    // up. A file that cannot be opened counts as no lease yet, and the caller tries again.
    const auto isLeased = [](const QString& lease) {
        QFile file(GuestNetwork::leasesFile());
        return file.open(QFile::ReadOnly) && QString::fromUtf8(file.readAll()).contains(lease);
    };
    QStringList addresses;
    for (const auto& guest : {first.get(), second.get()}) {
        const QString address = QString::fromUtf8(guest->console.run("cat /address"));
        // The line with the address must be directly followed by the one with the card, so the two
        // are known to belong to the same lease and not to two different guests.
        const QString lease =
            u"ip_address=%1\n\thw_address=1,%2\n"_s.arg(address, guest->machine->configuration().network->macAddress);
        EXPECT_TRUE(eventually([&] { return isLeased(lease); })) << lease.toStdString();
        EXPECT_TRUE(pageOf(*guest->machine).endsWith("Tiny guest at " + address.toUtf8() + "\n"));
        addresses << address;
    }
    EXPECT_NE(addresses[0], addresses[1]);
}

// The host's address leads to this computer's loopback, where other machines' ports are too.
TEST_F(RunningMachines, enterNeitherEachOtherNorWhatIsMeantForThisHost) {
    // Sends a bare HTTP request from inside the first guest. The backslashes are doubled so that
    // the guest's printf, not the C++ compiler, turns them into line ends. An empty answer means
    // that nothing came back from that port.
    const auto fromFirst = [](quint16 port) {
        return first->console.run("printf 'GET / HTTP/1.0\\r\\n\\r\\n' | nc 192.168.64.1 " + QByteArray::number(port));
    };
    EXPECT_EQ(fromFirst(webPort(*second->machine)), "");
    // Shows that the port does answer when this host asks. Without this, the empty answer above
    // could simply come from a page that is not served.
    EXPECT_TRUE(pageOf(*second->machine).contains("Tiny guest"));

    const auto greet = [](Http::ServerRequest) -> QCoro::Task<Http::Reply> {
        co_return Http::Reply::text(200, u"Hello"_s);
    };
    // Each server must answer this host, whatever it accepts, which proves that it runs. From the
    // guest the greeting may come in the last case alone: being open to everyone does not yet
    // include guests.
    for (const Accept accept : {Accept::thisHost, Accept::everyone, Accept::everyoneAndGuests}) {
        const Http::Server server(greet, {.accept = accept});
        EXPECT_TRUE(page(server.port()).contains("Hello"));
        EXPECT_EQ(fromFirst(server.port()).contains("Hello"), accept == Accept::everyoneAndGuests);
    }
}

// Each connection of a guest's takes one of this host's ports, and there are some 28,000 for everybody.
TEST_F(RunningMachines, cannotTakeAllPortsOfThisHost) {
    const QString self = QString::number(QCoreApplication::applicationPid());
    // Asks for children of this process only, so that QEMU processes of other programs do not
    // count. Two entries also mean that the output ends without a line break, since split would
    // otherwise add an empty third one.
    const QStringList machines = runCommand(u"pgrep"_s, {u"-P"_s, self, u"qemu"_s}).output.split(u'\n');
    EXPECT_EQ(machines.size(), 2);
    for (const QString& machine : machines) {
        rlimit files{};
        // With a null pointer for the new limit, prlimit only reads. The hard limit is what
        // counts, since a process may raise its soft limit up to it by itself. A connection needs
        // a file descriptor, so two guests at 4,096 each stay at 8,192 or less, well below the
        // 28,000 ports.
        EXPECT_EQ(::prlimit(machine.toInt(), RLIMIT_NOFILE, nullptr, &files), 0);
        EXPECT_LE(files.rlim_max, 4096u);
    }
}

TEST_F(RunningMachines, areFollowedToAnotherAddressEvenWhenItIsTaken) {
    QString known;
    second->machine->onAddress = [&](const QString& address) { known = address; };
    const auto moveTo = [&](const QByteArray& address) {
        known.clear();
        second->console.run("ip address flush dev eth0; ip address add " + address + "/24 dev eth0");
        return eventually([&] {
            second->console.run("nc " + address.left(address.lastIndexOf('.')) + ".1 1 </dev/null");
            return !known.isEmpty();
        });
    };
    // The page goes on naming the address in this file after the guest has moved, as the checks
    // below show. That makes it a mark by which to tell which of the two guests has answered.
    const QByteArray own = second->console.run("cat /address"), others = first->console.run("cat /address");
    const quint16 port = webPort(*second->machine);
    ASSERT_TRUE(moveTo("192.168.64.251"));
    EXPECT_EQ(known, u"192.168.64.251"_s);
    EXPECT_TRUE(pageOf(*second->machine).endsWith("Tiny guest at " + own + "\n"));
    EXPECT_EQ(webPort(*second->machine), port) << "programs remember it";

    // Now both guests use one address. The second must be reported under a different one, and each
    // port must still lead to its own guest, which the two pages prove.
    ASSERT_TRUE(moveTo(others));
    EXPECT_NE(known.toUtf8(), others);
    EXPECT_TRUE(pageOf(*second->machine).endsWith("Tiny guest at " + own + "\n"));
    EXPECT_TRUE(pageOf(*first->machine).endsWith("Tiny guest at " + others + "\n"));

    // The address of a bridged machine, which gets what is meant for it all the same.
    ASSERT_TRUE(moveTo("10.77.0.5"));
    EXPECT_TRUE(known.startsWith("192.168.64.")) << known.toStdString();
    // The new identifier belongs to no running machine, so the address alone can decide. It must
    // come back unchanged with port 22, although the second guest uses the same address at this
    // moment and is reached by another.
    const auto bridged = await(GuestNetwork::reach(QUuid::createUuid(), u"10.77.0.5"_s, 22));
    EXPECT_EQ(bridged, (GuestNetwork::Endpoint{u"10.77.0.5"_s, 22}));
    // The machine outlives this test, while the callback refers to a local variable of it.
    second->machine->onAddress = nullptr;
}

// What the studio runs in the guest would run here.
TEST(GuestNetwork, aBridgedGuestCannotTakeThisHostsAddress) {
    GuestNetwork::Member member(GuestArchitecture::aarch64, {.macAddress = u"52:54:00:00:00:09"_s, .bridge = u"br0"_s},
                                {}, {});
    for (const QHostAddress& own : QNetworkInterface::allAddresses()) {
        // An acceptable address is set before each forbidden one. The empty result afterwards then
        // shows that the host's address was refused and has replaced the earlier one, not that
        // there was none from the start.
        member.setAddress(u"10.77.0.5"_s);
        EXPECT_EQ(member.address(), u"10.77.0.5"_s);
        member.setAddress(own.toString());
        EXPECT_EQ(member.address(), QString()) << qPrintable(own.toString());
    }
    const GuestNetwork::Member resumed(GuestArchitecture::aarch64, {.bridge = u"br0"_s}, u"10.7.0.5"_s, {});
    EXPECT_EQ(resumed.networkOptions(), QString()) << "it has no part in the shared network";
}

// By its card a guest is told from a computer that it leads a login on to, and zeros are every computer's loopback.
TEST(GuestNetwork, aStrangersSavedMemoryCannotPassForAnyComputer) {
    EXPECT_NE(NetworkCard{.formerMACAddress = u"00:00:00:00:00:00"_s}.guestsMACAddress(), u"00:00:00:00:00:00"_s);
}

TEST_F(RunningMachines, showTheirScreenAndTakeKeysAndPointer) {
    const auto display = await(first->machine->openDisplay());
    EXPECT_TRUE(eventually([&] { return display->size() == QSize(800, 600); }));
    QRegion damage;
    display->onDamage = [&](const QRegion& region) { damage += region; };
    // The guest's printf turns the escapes into: clear the screen, go to the top left, choose a
    // white background, and erase from there to the end, which fills the screen with that colour.
    first->console.run("printf '\\033[2J\\033[H\\033[47m\\033[J' >/dev/tty1"); // a light screen
    const auto colour = [&](QPoint place) { return QColor(display->copy().pixel(place)).lightness(); };
    // The place is near the bottom right corner of a picture of 800 by 600, so it turns light only
    // when the fill has reached the end. Lightness goes from 0 to 255, and a black console stays
    // well under 100.
    EXPECT_TRUE(eventually([&] { return colour({790, 590}) > 100; }));
    EXPECT_TRUE(damage.contains(QPoint(790, 590)));
    // Looks at the raw bytes, because QImage::pixel reports full opacity for formats without
    // alpha, whatever the fourth byte holds.
    display->draw(
        [](const QImage& picture) { EXPECT_EQ(qAlpha(*reinterpret_cast<const QRgb*>(picture.bits())), 255); });

    // The two quotes inside the word vanish when the shell runs the line. The console's echo of
    // the typed text therefore does not contain the whole word, and finding it means that the
    // command has begun and that read is next. The same trick is used wherever a word is typed and
    // then waited for.
    first->console.type("(echo lis''tening; read typed; echo \"typed $typed\") </dev/tty1");
    ASSERT_TRUE(first->console.shows("listening"));
    // All keys go down before the first is released, so Shift is still held for V and M and the
    // guest reads capitals. Enter on the number pad ends the line that read waits for.
    for (const int code : {KEY_LEFTSHIFT, KEY_V, KEY_M, KEY_KPENTER}) display->key(code, true);
    for (const int code : {KEY_LEFTSHIFT, KEY_V, KEY_M, KEY_KPENTER}) display->key(code, false);
    EXPECT_TRUE(first->console.shows("typed VM"));
    first->console.type("head -c 3 /dev/input/mouse0 >/dev/null && echo mo''ved");
    int x = 0;
    // The place changes with every attempt, 10, 20 and so on up to 790 and then 0, since a pointer
    // that stays where it is gives the guest nothing to read. One attempt might also come before
    // head has opened the device.
    EXPECT_TRUE(eventually([&] {
        display->pointer({x = (x + 10) % 800, 300}, Qt::NoButton);
        return first->console.text.contains("moved");
    }));

    EXPECT_EQ(failureOf(first->machine->resizeDisplay({1024, 768})), QString());
    // The guest is made to ask its connector again, after which the size wanted by the host must
    // head the list of modes.
    EXPECT_EQ(first->console.run("cd /sys/class/drm/card0-Virtual-1; echo detect >status; head -n 1 modes"),
              "1024x768");
}

TEST_F(RunningMachines, shareTheirClipboardBothWays) {
    // The guest's shell plays the SPICE agent.
    enum Kind : quint32 { data = 4, abilities = 6, offer = 7, request = 8 };
    // As numbers the two abilities are 32 and 64, so a host that has both sends a byte of 96. This
    // is the byte looked for in what the guest received.
    constexpr quint32 byDemand = 1 << 5, namesClipboards = 1 << 6, utf8 = 1;
    const auto agentSays = [](Kind kind, const QList<quint32>& words, const QByteArray& text = {}) {
        // The size covers the words and the text, 4 bytes for each word. An offer of one word has
        // size 4; the second number of the head is then 20 + 4 = 24, which counts the five numbers
        // after it and the word. With the first two numbers the message takes 8 words, or 32
        // bytes.
        const quint32 size = 4 * words.size() + text.size();
        const QList<quint32> head = QList<quint32>{1, 20 + size, 1, kind, 0, 0, size} + words;
        // Every byte is written as a backslash and an octal number, so zeros and control
        // characters survive being typed. The byte 10 becomes \12. Short numbers need no padding:
        // the next byte starts with a backslash too, so no digit of it can be read as part of this
        // one.
        QByteArray escaped;
        for (const char byte : QByteArray(reinterpret_cast<const char*>(head.data()), 4 * head.size()) + text)
            escaped += '\\' + QByteArray::number(quint8(byte), 8);
        first->console.run("printf '" + escaped + "' >&3");
    };
    QString copied;
    first->machine->onClipboard = [&](const QString& text) { copied = text; };
    // The device is found through the name of its port. Descriptor 3 stays open in the guest's
    // shell, so that later commands can write to it, while a background cat collects what the host
    // sends in a file that only grows.
    first->console.run("exec 3<>/dev/$(basename $(dirname $(grep -l spice /sys/class/virtio-ports/*/name))); "
                       "(cat <&3 >/tmp/pasted &)");
    // Some name the clipboard that they mean, once the host can do it, too. What is only selected has one of its own.
    EXPECT_TRUE(
        eventually([&] { return first->console.run("cat /tmp/pasted").contains(char(byDemand | namesClipboards)); }));
    // The first round speaks as an agent that does not name clipboards, the second puts the number
    // 0 before each message. Only in the second is text sent under number 1 as well; if the host
    // reported that, the comparison below would find "selected" instead of the copied text.
    for (const QList<quint32>& usual : {QList<quint32>(), {0}}) {
        agentSays(abilities, {1, usual.isEmpty() ? byDemand : byDemand | namesClipboards});
        if (!usual.isEmpty()) agentSays(data, {1, utf8}, "selected");
        agentSays(offer, usual + QList{utf8});
        agentSays(data, usual + QList{utf8}, "çay\nkahve");
        EXPECT_TRUE(eventually([&] { return !copied.isEmpty(); }));
        // Takes the text and leaves the variable empty, so that the next round waits for a report
        // of its own.
        EXPECT_EQ(std::exchange(copied, {}), u"çay\nkahve"_s);

        // The text ends in 0 in the first round and in 1 in the second. The guest's file still
        // holds the earlier text, which would otherwise satisfy the second round at once.
        const QString text = u"from the host %1"_s.arg(usual.size());
        first->machine->setClipboard(text);
        EXPECT_TRUE(eventually([&] {
            agentSays(request, usual + QList{utf8});
            return first->console.run("cat /tmp/pasted").contains(text.toUtf8());
        }));
    }
}

TEST_F(RunningMachines, takeImagesAndGiveMemoryBack) {
    QTemporaryFile image;
    ASSERT_TRUE(image.open());
    // These are the 21 bytes that the guest reads back below. The file is then enlarged to 1 MiB,
    // and flushed because the machine opens it by name and would not see what is still in this
    // object's buffer.
    image.write("a stick's first words");
    image.resize(1 << 20);
    image.flush();
    const QString name = await(first->machine->attachImage({.source = image.fileName()}));
    // The guest learns of a stick or of its removal some time after the host's call has returned,
    // so it waits for the device to come, and below for it to go.
    EXPECT_EQ(first->console.run("until [ -e /dev/sda ]; do :; done; head -c 21 /dev/sda"), "a stick's first words");
    EXPECT_EQ(failureOf(first->machine->detachImage(name)), QString());
    EXPECT_EQ(first->console.run("while [ -e /dev/sda ]; do :; done; echo gone"), "gone");
    EXPECT_NE(failureOf(first->machine->attachImage({.source = u"/nowhere"_s})), QString());

    // What was a disc in a shared folder leads to a secret now, or is a pipe whose other end nobody opens.
    const QTemporaryDir shared;
    const QString link = shared.filePath(u"link.iso"_s), pipe = shared.filePath(u"pipe.iso"_s);
    QFile::link(image.fileName(), link);
    ASSERT_EQ(::mkfifo(qPrintable(pipe), 0600), 0);
    // Both ways to bring in a disc are tried with each path, into the running machine and at the
    // start of a new one. An error that begins with the path shows that this very disc was turned
    // down. The setting belongs to no single machine, so it is emptied again afterwards.
    GuestGround::set({shared.path()});
    for (const QString& disc : {link, pipe}) {
        EXPECT_TRUE(failureOf(first->machine->attachImage({.source = disc})).startsWith(disc));
        MachineConfiguration withDisc = first->machine->configuration();
        withDisc.disks = {{.source = disc, .bus = MachineDisk::Bus::usb, .readOnly = true}};
        EXPECT_TRUE(failureOf(VirtualMachine(withDisc).start()).startsWith(disc));
    }
    GuestGround::set({});

    // The target is 256 MiB in bytes, while the guest reports in kB: 200 << 10 is 204,800 kB, or
    // 200 MiB. A guest that had kept its 512 MiB and does next to nothing would have more than
    // that free.
    EXPECT_EQ(failureOf(first->machine->setMemoryTarget(256 << 20)), QString());
    EXPECT_TRUE(eventually([&] {
        return first->console.run("sed -n 's/MemFree: *\\([0-9]*\\) kB/\\1/p' /proc/meminfo").toInt() < 200 << 10;
    }));
}

// One guest is saved and its machine ended. A machine with other hardware must refuse the file,
// one with more processors and memory must take it, and a twin then takes the same file while that
// one still runs. Restoring must therefore leave the file usable.
TEST(SavedMachine, goesOnWhereItWas) {
    QTemporaryDir folder;
    const QString state = folder.filePath(u"memory"_s);
    GuestConsole console;
    MachineConfiguration configuration = tinyMachine(console, u"52:54:00:aa:00:03"_s);
    configuration.clipboard = true;
    configuration.share = FolderShare{u"Share"_s, {{u"folder"_s, folder.path()}}};
    QByteArray address, greeting;
    int count = 0;
    {
        VirtualMachine machine(configuration);
        ASSERT_EQ(failureOf(machine.start()), QString());
        ASSERT_TRUE(console.shows("Ready at"));
        address = console.run("cat /address");
        // Adds lines for as long as the guest lives. Their number later tells a guest that went on
        // from one that booted anew, which would not have the file.
        console.run("(while true; do echo; sleep 0; done >>/tmp/lines) & true");
        // Collects what the host sends to the agent. Should the port be closed, cat ends and a
        // second file appears; the listing near the end must not show it.
        console.run("(cat /dev/$(basename $(dirname $(grep -l spice /sys/class/virtio-ports/*/name))) >/tmp/agent; "
                    "echo >/tmp/agent-ended) & true");

        // /dev/full is a device and not a folder, so no file can be made beneath it. The guest
        // must go on running after this failure.
        EXPECT_NE(failureOf(machine.saveState(u"/dev/full/memory"_s)), QString());
        EXPECT_EQ(machine.state(), VirtualMachine::State::running);

        // Its folders are taken from it while it runs, and only then does the file turn out to have no place.
        ASSERT_TRUE(QDir().mkpath(state + u"/in the way"_s));
        ASSERT_EQ(failureOf(machine.pause()), QString());
        EXPECT_NE(failureOf(machine.saveState(state)), QString());
        EXPECT_EQ(machine.state(), VirtualMachine::State::paused);
        console.type("echo aw''ake");
        // The line is typed while the guest stands still, so nothing may come back during the
        // whole wait. It is not typed again: once the machine is resumed, the same line is carried
        // out.
        EXPECT_FALSE(eventually([&] { return console.text.contains("awake"); }, 2));
        ASSERT_EQ(failureOf(machine.resume()), QString());
        EXPECT_TRUE(console.shows("awake"));
        QDir(state).removeRecursively();

        count = console.run("until [ -s /tmp/lines ]; do sleep 0; done; wc -l </tmp/lines").toInt();
        EXPECT_GT(count, 0);
        greeting = console.run("until [ -s /tmp/agent ]; do sleep 0; done; wc -c </tmp/agent");
        ASSERT_EQ(failureOf(machine.saveState(state)).toStdString(), "");
        EXPECT_EQ(machine.state(), VirtualMachine::State::paused);
        // The saved file must be the only one in the folder, so neither the failed attempts nor
        // the successful one may leave a half-written file behind.
        EXPECT_EQ(QDir(folder.path()).entryList(QDir::Files), QStringList{u"memory"_s});
        ASSERT_EQ(failureOf(machine.stop()), QString());
    }
    {
        // Adding a display gives the machine a device that the saved guest does not know. The
        // refusal must leave the machine stopped, and the file as it was for the next one.
        auto other = configuration;
        other.display = QSize(800, 600);
        VirtualMachine machine(other);
        EXPECT_EQ(failureOf(machine.restoreState(state)), u"The saved memory belongs to other hardware."_s);
        EXPECT_EQ(machine.state(), VirtualMachine::State::stopped);
    }
    configuration.processors += 2; // as on a computer with more, or fewer
    configuration.memory *= 2;
    VirtualMachine machine(configuration);
    ASSERT_EQ(failureOf(machine.restoreState(state)), QString());
    EXPECT_EQ(machine.state(), VirtualMachine::State::paused);
    ASSERT_EQ(failureOf(machine.resume()), QString());
    const QByteArray later = console.run("wc -l </tmp/lines");
    // At least as many lines as before show that the memory is the saved one. The next check needs
    // one line more than now, which shows that the loop in the guest is running again.
    EXPECT_GE(later.toInt(), count);
    EXPECT_EQ(console.run("until [ $(wc -l </tmp/lines) -gt " + later + " ]; do sleep 0; done; echo goes on"),
              "goes on");
    EXPECT_TRUE(pageOf(machine).endsWith("Tiny guest at " + address + "\n"));
    EXPECT_EQ(console.run("until [ $(wc -c </tmp/agent) -gt " + greeting + " ]; do sleep 0; done; ls /tmp/agent*"),
              "/tmp/agent")
        << "the clipboard's agent is greeted anew, or would give up";
    {
        // A machine made from it goes on beside it, and is told apart though its guest keeps the address.
        GuestConsole twinConsole;
        // The copy needs an identifier of its own, in the network card as well, or the network
        // would take it for the first machine. Its console is separate too, so that the two guests
        // do not write into one text.
        auto copy = configuration;
        copy.identifier = QUuid::createUuid();
        copy.network->macAddress = u"52:54:00:aa:00:13"_s;
        copy.network->machine = copy.identifier;
        copy.serialConsole = twinConsole.line();
        VirtualMachine twin(copy);
        QString known;
        twin.onAddress = [&](const QString& now) { known = now; };
        ASSERT_EQ(failureOf(twin.restoreState(state)), QString());
        ASSERT_EQ(failureOf(twin.resume()), QString());
        ASSERT_TRUE(eventually([&] { return !known.isEmpty(); }));
        // The guest in the twin still believes in the saved address, which the first machine is
        // using. The host must know the twin by another one, though its page goes on naming the
        // old.
        EXPECT_NE(known.toUtf8(), address);
        EXPECT_TRUE(pageOf(twin).endsWith("Tiny guest at " + address + "\n"));
    }
    // Starts with a text, so that only a stop reported without a reason can empty it. No report at
    // all, or one with an error, leaves it filled and the wait fails.
    std::optional<QString> error = u"not stopped"_s;
    machine.onStop = [&](std::optional<QString> reason) { error = reason; };
    console.type("poweroff -f");
    EXPECT_TRUE(eventually([&] { return !error; }));
    EXPECT_EQ(machine.state(), VirtualMachine::State::stopped);
}

TEST(SavedMachine, goesOnOnlyWhereItsProcessorIs) {
    // The binary numbers are sets of features, and each feature of the saved processor must exist
    // here. The saved 0b11 is contained in 0b111 of the newer one, but 0b1 of the older lacks a
    // bit. The Intel one has every bit and still does not suit, because its maker differs. The
    // unknown one has no features on record, so nothing is held against it.
    const HostProcessor amd{u"AuthenticAMD"_s, u"Ryzen 9"_s, {0b1111, 0b11}}, unknown{amd.maker, amd.model, {}},
        older{amd.maker, u"Ryzen 3"_s, {0b1111, 0b1}}, newer{amd.maker, u"Ryzen 10"_s, {0b1111, 0b111}},
        intel{u"GenuineIntel"_s, u"Core i9"_s, {0b1111, 0b111}}, pi4{u"0x41 0xd08"_s, u"arm64 0xd08"_s, {0b1, 0b1}},
        pi5{u"0x41 0xd0b"_s, u"arm64 0xd0b"_s, {0b11, 0b1}}, unnamedARM{u"0x41"_s, u"arm64"_s, {0b1, 0b1}};
    // The accelerator stands in the machine option for ARM and in one of its own for PCs. The
    // nesting PC has a second processor option in front that does not switch vmx and svm off; this
    // first one has to decide, as the cases below differ by whether the host can nest.
    const QStringList arm{u"-machine"_s, u"virt-7.2,accel=tcg"_s},
        pc{u"-accel"_s, u"tcg"_s, u"-machine"_s, u"pc-q35"_s},
        fastPC{u"-accel"_s, u"kvm"_s, u"-cpu"_s, u"host,-vmx,-svm"_s, u"-machine"_s, u"pc-q35"_s},
        nestingPC = QStringList{u"-cpu"_s, u"host,hv-relaxed"_s} + fastPC,
        fastARM{u"-machine"_s, u"virt-7.2,accel=kvm"_s};
    enum Answer { goesOn, never, later };
    // An emulated PC goes on with the same or a later QEMU: from 7.2.22 to 10.0.2, but not back.
    // The last number does not matter, so 10.0.2 to 10.0.0 is fine. Emulated ARM is stricter: what
    // 7.2 wrote suits 7.2.9 and not 10.0.2, nor does a file without a version, while 10.0.2 to
    // 10.1.0 goes on.
    const struct {
        QStringList hardware;
        QString writer;
        std::optional<HostProcessor> saved;
        GuestHost here;
        Answer answer;
    } cases[] = {
        {fastPC, u"7.2.22"_s, amd, {Acceleration::available, false, newer, {10, 0, 2}}, goesOn},
        {fastPC, u"7.2.22"_s, amd, {Acceleration::available, false, older, {7, 2, 22}}, never},
        {fastPC, u"7.2.22"_s, amd, {Acceleration::available, false, intel, {7, 2, 22}}, never},
        {fastPC, u"7.2.22"_s, unknown, {Acceleration::available, false, older, {7, 2, 22}}, goesOn}, // an old file
        {fastPC, u"7.2.22"_s, amd, {Acceleration::busy, false, amd, {7, 2, 22}}, later},
        {fastPC, u"7.2.22"_s, amd, {Acceleration::none, false, intel, {7, 2, 22}}, never}, // with KVM too
        {nestingPC, u"7.2.22"_s, amd, {Acceleration::available, false, amd, {7, 2, 22}}, never},
        {nestingPC, u"7.2.22"_s, amd, {Acceleration::available, true, amd, {7, 2, 22}}, goesOn},
        {fastARM, u"10.0.2"_s, pi4, {Acceleration::available, false, pi5, {10, 0, 2}}, never},
        {fastARM, u"10.0.2"_s, unnamedARM, {Acceleration::available, false, pi5, {10, 0, 2}}, goesOn}, // an old file
        {fastPC,
         {},
         {},
         {Acceleration::available, false, older, {10, 0, 2}},
         goesOn}, // an old file: nothing speaks against it
        {pc, u"7.2.22"_s, {}, {Acceleration::available, false, amd, {10, 0, 2}}, goesOn},
        {pc, u"10.0.2"_s, {}, {Acceleration::none, false, {}, {10, 0, 0}}, goesOn},
        {pc, u"10.0.2"_s, {}, {Acceleration::none, false, {}, {7, 2, 22}}, never}, // which emulates less
        {arm, u"7.2.22"_s, {}, {Acceleration::none, false, {}, {7, 2, 9}}, goesOn},
        {arm, u"7.2.22"_s, {}, {Acceleration::none, false, {}, {10, 0, 2}}, never},
        {arm, {}, {}, {Acceleration::none, false, {}, {10, 0, 2}}, never},
        {arm, u"10.0.2"_s, {}, {Acceleration::none, false, {}, {10, 1, 0}}, goesOn},
    };
    for (const auto& test : cases) {
        SavedState state;
        state.hardware = test.hardware;
        state.qemu = test.writer;
        state.processor = test.saved;
        const auto obstacle = state.obstacle(test.here, {});
        // Only a lasting obstacle may say that the file suits other computers. One that may pass,
        // such as KVM being busy, must not, since the file can still be used here.
        EXPECT_EQ(obstacle && obstacle->suitsOthers, test.answer == never);
        EXPECT_EQ(obstacle ? obstacle->mayPass ? later : never : goesOn, test.answer)
            << qPrintable(test.hardware.last() + u' ' + test.writer + u" on "_s + test.here.qemu.toString());
    }
}

// A test that changes this computer begins with this: another process runs it, with mounts and a network of its own.
static bool wasRunApart() {
    // The variable is set in the second process alone, where the answer is false and the test's
    // body runs. The first process starts that one for the current test only and returns true,
    // upon which the caller must return at once, before it changes anything.
    if (qEnvironmentVariableIsSet("VEXO_IS_APART")) return false;
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    const QString filter =
        u"--gtest_filter=%1.%2"_s.arg(QLatin1StringView(test->test_suite_name()), QLatin1StringView(test->name()));
    const CommandResult inside = runCommand(u"unshare"_s, {u"-m"_s, u"-n"_s, u"env"_s, u"VEXO_IS_APART=1"_s,
                                                           QCoreApplication::applicationFilePath(), filter});
    // A filter that matches nothing also ends with success, so the output has to say that one test
    // was run.
    EXPECT_TRUE(inside.ok && inside.output.contains("1 test from")) << qPrintable(inside.output + u'\n' + inside.error);
    return true;
}

// As in containers.
TEST(Machine, startsWhereIOUringIsForbidden) {
    if (wasRunApart()) return;
    // Loads the number of the system call and compares it. If it is io_uring_setup, the next rule
    // answers with EPERM; otherwise one rule is skipped and the call goes through.
    sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_io_uring_setup, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{.len = std::size(rules), .filter = rules};
    // The kernel takes a filter from a process without privileges only after this promise, so it
    // comes first. A filter cannot be removed again and is inherited by child processes, which is
    // how it reaches QEMU, and why this test needs a process of its own.
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
    const QTemporaryDir folder;
    Files::replace(folder.filePath(u"disk"_s), QByteArray(4096, 'x'));
    GuestConsole console;
    MachineConfiguration configuration = tinyMachine(console, u"52:54:00:aa:00:07"_s);
    configuration.disks = {{.source = folder.filePath(u"disk"_s)}};
    VirtualMachine machine(configuration);
    EXPECT_EQ(failureOf(machine.start()), QString());
}

// An update of QEMU leaves the running one as it is, until the restart that follows hibernates all guests.
TEST(SavedMachine, isNotMadeForAnUpdateThatCannotReadIt) {
    if (wasRunApart()) return;
    GuestConsole console;
    VirtualMachine machine(tinyMachine(console, u"52:54:00:aa:00:04"_s));
    ASSERT_EQ(failureOf(machine.start()), QString());
    const QTemporaryDir folder;
    const QString memory = folder.filePath(u"memory"_s), update = folder.filePath(u"qemu"_s);
    // With the installed QEMU the promise is given. The second one, further down, asks the same of
    // the same running machine, so the replaced program is the only difference.
    EXPECT_EQ(failureOf(machine.promiseRoom(memory)), QString());

    QFile file(update);
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("#!/bin/sh\necho QEMU emulator version 5.2.0\n") > 0);
    file.setPermissions(QFile::ReadOwner | QFile::ExeOwner);
    // Closing writes out the script and is needed before it can be run, as Linux refuses to
    // execute a file that is open for writing.
    file.close();
    // The script is laid over QEMU's program in this process's own view of the mounts, so the
    // installed one stays untouched. It ignores its arguments and answers each question with its
    // version.
    ASSERT_TRUE(runCommand(u"mount"_s, {u"--bind"_s, update, QEMUPackages::program(GuestArchitecture::aarch64)}).ok);
    EXPECT_TRUE(failureOf(machine.promiseRoom(memory)).contains("5.2.0"_L1));
}

// An update of QEMU may take its right to use bridges away, and a laptop leaves them.
TEST(SavedMachine, goesOnOnceItsBridgeIsBack) {
    if (wasRunApart()) return;
    const QString bridge = u"ip link add br0 type bridge && ip link set br0 up && mkdir -p /etc/qemu && "
                           "mount -t tmpfs none /etc/qemu && echo allow br0 >/etc/qemu/bridge.conf"_s;
    ASSERT_TRUE(runCommand(u"sh"_s, {u"-c"_s, bridge}).ok);
    GuestConsole console;
    const MachineConfiguration without = tinyMachine(console, u"52:54:00:aa:00:05"_s);
    MachineConfiguration with = without;
    with.network->bridge = u"br0"_s;
    const QTemporaryDir folder;
    const QString memory = folder.filePath(u"memory"_s);
    // The first round starts a guest, since there is no file yet, and saves it without the bridge.
    // The second restores it onto the bridge, and the third restores what was saved there. Each
    // round leaves a file for the next.
    for (const auto& configuration : {without, with, with}) { // first it started without
        VirtualMachine machine(configuration);
        ASSERT_EQ(failureOf(QFile::exists(memory) ? machine.restoreState(memory) : machine.start()), QString());
        ASSERT_EQ(failureOf(machine.saveState(memory)), QString());
        await(machine.stop());
    }
    // The file now comes from a machine on the bridge, and this one has none. The error must name
    // the bridge and be of the kind that does not declare the memory unfit, so that the guest can
    // go on later.
    VirtualMachine machine(without);
    const Failure failure = await(Failure::of(machine.restoreState(memory)));
    EXPECT_TRUE(failure.text().contains("bridge"_L1)) << qPrintable(failure.text());
    const auto isGivenUp = [&] {
        try {
            failure.rethrow();
        } catch (const MemoryDoesNotFit&) {
            return true;
        } catch (const VirtualMachineError&) {
            return false;
        }
    };
    EXPECT_FALSE(isGivenUp());
}

TEST(SavedMachine, waitsForTheSocketDeviceThatItsGuestKnows) {
    SavedState state;
    const GuestHost lacking{.whyNoSockets = u"/dev/vhost-vsock: Permission denied"_s};
    EXPECT_FALSE(state.obstacle(lacking, {}));
    // Neither the device nor the host's lack of sockets is an obstacle alone; it takes both. The
    // reason may pass, for instance when the permission is granted, so the guest has to wait and
    // is not given up.
    state.hasSocketDevice = true;
    EXPECT_FALSE(state.obstacle({}, {}));
    ASSERT_TRUE(state.obstacle(lacking, {}));
    EXPECT_TRUE(state.obstacle(lacking, {})->mayPass);
}

TEST(HostBridges, areFoundWhereFedoraHasQEMUsHelper) {
    if (wasRunApart()) return;
    // The new sysfs lists the interfaces of this process's own network, where the bridge is made.
    // The helper has to be copied before an empty file system covers the folder it comes from;
    // afterwards it can be found under /usr/libexec alone.
    const QString fedora = u"mount -t sysfs none /sys && ip link add br0 type bridge && mkdir -p /etc/qemu && mount -t "
                           u"tmpfs none /etc/qemu && "
                           "echo allow br0 >/etc/qemu/bridge.conf && mount -t tmpfs none /usr/libexec && "
                           "cp /usr/lib/qemu/qemu-bridge-helper /usr/libexec && mount -t tmpfs none /usr/lib/qemu"_s;
    ASSERT_TRUE(runCommand(u"sh"_s, {u"-c"_s, fedora}).ok);
    EXPECT_EQ(HostBridges::available(), QStringList{u"br0"_s});
}

// To make room for it, the kernel would end the person's other programs.
TEST(SavedMachine, asksBeforeItTakesMoreMemoryThanIsLeft) {
    SavedState state;
    // The size is 12 GiB, which an int cannot hold. An unknown amount of free memory is no
    // obstacle, and neither is exactly 12 GiB; with 8 GiB left there is one.
    state.size = qint64(12) << 30;
    const auto obstacle = [&](std::optional<qint64> left) {
        return state.obstacle({.qemu = {7, 2, 22}, .memoryLeft = left}, {});
    };
    EXPECT_FALSE(obstacle({}));
    EXPECT_FALSE(obstacle(state.size));
    ASSERT_TRUE(obstacle(qint64(8) << 30));
    EXPECT_TRUE(obstacle(qint64(8) << 30)->exhaustsHost);
}

// rsync, scp, tar and exFAT write holes as zeros. Loading leaves them out again.
TEST(SavedMachine, needsNoMoreMemoryOnceItsFileHasLostItsHoles) {
    const QTemporaryDir folder;
    const QString memory = folder.filePath(u"memory"_s);
    // A saved file starts with a line that names the format and a line of JSON, and the memory
    // follows. Here that is 64 MiB of zeros, really written, while the host has 32 MiB left.
    // Judged by its size the file would not fit, so its contents have to be looked at.
    Files::replace(memory, "machine memory 1\n{\"hardware\":[],\"diskSizes\":[]}\n" + QByteArray(64 << 20, '\0'));
    Descriptor file;
    const SavedState saved = SavedState::read(memory, file);
    const GuestHost host{.qemu = {7, 2}, .memoryLeft = 32 << 20};
    ASSERT_GT(saved.size, *host.memoryLeft);
    EXPECT_FALSE(saved.obstacle(host, {}));
}

// Copies keep less of a disk's time than it had: exFAT hundredths, a cloud folder milliseconds.
TEST(SavedMachine, knowsItsDiskByWhatACopyKeepsOfItsTime) {
    const QTemporaryDir folder;
    const QString memory = folder.filePath(u"memory"_s), disk = folder.filePath(u"disk"_s);
    Files::replace(memory, "machine memory 1\n{\"hardware\":[],\"diskSizes\":[]}\n");
    Files::replace(disk, "disk");
    const auto setTime = [&](long nanoseconds) {
        const timespec time{1'766'999'999, nanoseconds}, both[] = {time, time};
        ASSERT_EQ(::utimensat(AT_FDCWD, QFile::encodeName(disk).constData(), both, 0), 0);
    };
    setTime(123'456'789);
    const MachineConfiguration machine{.disks = {{.source = disk}}};
    // Notes the full time, with 123,456,789 nanoseconds, in the saved file. The loop then sets the
    // disk back to what copies would keep: whole seconds, hundredths (120,000,000), milliseconds
    // (123,000,000) and everything. Each is the time cut off, not rounded, and none may count as a
    // change.
    SavedState::addDiskTimes(memory, machine);
    for (const long rest : {0L, 120'000'000L, 123'000'000L, 123'456'789L}) {
        setTime(rest);
        Descriptor file;
        const auto changed = SavedState::read(memory, file).changedDisks(SavedState::Machine::of(machine));
        EXPECT_TRUE(changed.isEmpty()) << rest;
    }
}

// A guest may have switched Secure Boot off since, and the host may have got KVM, or learnt to nest. The person may
// have taken the network away, also from a machine that was made elsewhere.
TEST(SavedMachine, getsTheHardwareThatItHadWhateverHasChangedSince) {
    QTemporaryDir folder;
    for (const auto architecture : {GuestArchitecture::aarch64, GuestArchitecture::x86_64})
        for (const bool secureBoot : {false, architecture == GuestArchitecture::x86_64}) {
            // Each round begins with new variables, so nothing that an earlier one stored in them
            // has a say. Secure Boot is tried with x86_64 only, as both values of the loop are
            // false for aarch64.
            QFile::remove(folder.filePath(u"variables"_s));
            Firmware::makeVariables(folder.filePath(u"variables"_s), architecture);
            for (const auto acceleration : {Acceleration::none, Acceleration::available})
                for (const bool nests : {false, true}) {
                    MachineConfiguration before{.architecture = architecture};
                    before.firmwareVariables = folder.filePath(u"variables"_s);
                    before.memory = 1 << 30;
                    before.secureBoot = secureBoot;
                    before.acceleration = acceleration;
                    before.nestedVirtualization = nests;
                    before.network = NetworkCard{.macAddress = u"52:54:00:aa:00:06"_s,
                                                 .isBehindBridge = nests,
                                                 .formerPacketSize = secureBoot ? u"16384"_s : QString()};
                    if (acceleration == Acceleration::available && nests)
                        before.windowsFeatures = u",hv-relaxed,hv-time,-arch-capabilities"_s;
                    SavedState saved = SavedState::describe(before);
                    saved.hardware = MachineArguments(before, {}).hardware();
                    // Everything that the person or the host may have changed is set differently
                    // here, and nesting is turned round. From the saved description, asSaved must
                    // bring back the very same arguments, the network card included, though it is
                    // gone from this configuration.
                    MachineConfiguration now = before;
                    now.secureBoot = false;
                    now.acceleration = Acceleration::available;
                    now.nestedVirtualization = !nests;
                    now.windowsFeatures = nests ? QString() : u",hv-relaxed"_s;
                    now.network.reset();
                    EXPECT_EQ(MachineArguments(saved.asSaved(now), {}).hardware(), saved.hardware);
                }
        }
}

// What earlier versions of this program wrote, of machines that were hibernated before an update. Never change it.
TEST(SavedMachine, goesOnAfterAnUpdate) {
    const std::pair<GuestArchitecture, QString> saved[] = {
        {GuestArchitecture::aarch64,
         u"-nodefaults -no-user-config -cpu cortex-a76 -smp 1 -m 1024M "
         "-machine virt-7.2,gic-version=3,accel=tcg,memory-backend=memory -uuid c263d3e3-3020-42a1-9202-b8bba016b878 "
         "-device qemu-xhci,id=usb,p2=8,p3=8,addr=3 -device virtio-rng-pci,addr=4 "
         "-device virtio-balloon-pci,id=balloon,deflate-on-oom=on,free-page-reporting=on,addr=5 "
         "-device virtio-serial-pci,id=ports,addr=6 -device virtconsole,chardev=console "
         "-device virtio-gpu-pci,id=display,xres=1920,yres=1200,addr=1 -device usb-kbd,bus=usb.0 "
         "-device usb-tablet,bus=usb.0 "
         "-device virtio-net-pci,id=card,netdev=network,romfile=,addr=2,mac=52:54:8a:2c:53:d5 "
         "-device pcie-root-port,id=share-slot,chassis=1,addr=9 "
         "-device virtio-blk-pci,multifunction=on,addr=0x10.0,drive=disk0,bootindex=0,write-cache=on"_s},
        {GuestArchitecture::x86_64,
         u"-nodefaults -no-user-config -accel tcg,thread=multi -cpu max -smp 1 -m 1024M "
         "-machine pc-q35-7.2,memory-backend=memory -global ICH9-LPC.acpi-pci-hotplug-with-bridge-support=off "
         "-uuid c263d3e3-3020-42a1-9202-b8bba016b878 -device qemu-xhci,id=usb,p2=8,p3=8,addr=2 "
         "-device virtio-rng-pci,addr=4 "
         "-device virtio-balloon-pci,id=balloon,deflate-on-oom=on,free-page-reporting=on,addr=5 "
         "-device virtio-serial-pci,id=ports,addr=6 -device isa-serial,chardev=console "
         "-device virtio-vga,id=display,xres=1920,yres=1200,addr=1 -device usb-tablet,bus=usb.0 "
         "-device virtio-net-pci,id=card,netdev=network,romfile=,addr=3,mac=52:54:8a:2c:53:d5 "
         "-device pcie-root-port,id=share-slot,chassis=1,addr=9 "
         "-device virtio-blk-pci,multifunction=on,addr=0x10.0,drive=disk0,bootindex=1,write-cache=on"_s}};
    for (const auto& [architecture, hardware] : saved) {
        const MachineConfiguration now{.architecture = architecture,
                                       .identifier = QUuid(u"c263d3e3-3020-42a1-9202-b8bba016b878"_s),
                                       .kernel = LinuxKernel(),
                                       .disks = {{.source = u"disk.img"_s}},
                                       .network = NetworkCard{.macAddress = u"52:54:8a:2c:53:d5"_s},
                                       .display = QSize(1920, 1200),
                                       .share = FolderShare(),
                                       .serialConsole = SerialConsole(),
                                       .windowsFeatures = u",hv-relaxed"_s};
        // Both descriptions start out equal and differ only in their hardware: one gets the old
        // text, split at its spaces, the other what is built today from the configuration made to
        // match it. They have to fit, which need not mean that every word is the same.
        SavedState before = SavedState::describe(now), after = before;
        before.hardware = hardware.split(u' ');
        after.hardware = MachineArguments(before.asSaved(now), {}).hardware();
        EXPECT_TRUE(before.fits(after)) << qPrintable(after.hardware.join(u' '));
    }
}

TEST(SavedMachine, bringsNoAddressThatAGuestCannotHave) {
    // Puts the text between the quotes of the JSON as it stands and returns what the reader makes
    // of it. The last forged address thus ends in a JSON escape, which is a line break once read.
    // Flushing matters, because the file is read by its name.
    const auto addressRead = [](const QByteArray& written) {
        QTemporaryFile file;
        EXPECT_TRUE(file.open());
        file.write("machine memory 1\n{\"hardware\":[],\"diskSizes\":[],\"guestAddress\":\"" + written + "\"}\n");
        file.flush();
        Descriptor opened;
        return SavedState::read(file.fileName(), opened).guestAddress.toUtf8();
    };
    for (const char* own : {"192.168.64.77", "10.1.2.3"}) EXPECT_EQ(addressRead(own), own);
    for (const char* forged : {"127.0.0.1", "0.0.0.0", "::1", "stranger.example", "-oProxyCommand=id", "10.1.2.3\\n"})
        EXPECT_EQ(addressRead(forged), "") << forged;
}

// Taken for an old disk, or a small one, it would cost the guest its memory.
TEST(SavedMachine, isKeptWhereTheDriveCantTellOfItsDisk) {
    const QTemporaryDir folder;
    const QString memory = folder.filePath(u"memory"_s), disk = folder.filePath(u"disk"_s);
    Files::replace(memory, "machine memory 1\n{\"hardware\":[],\"diskSizes\":[1]}\n");
    Files::replace(disk, "x");
    const MachineConfiguration machine{.disks = {{.source = disk}}};
    SavedState::addDiskTimes(memory, machine);
    Descriptor file;
    const SavedState saved = SavedState::read(memory, file);
    const GuestHost here{.qemu = {7, 2, 22}};
    EXPECT_FALSE(saved.obstacle(here, SavedState::Machine::of(machine)));
    // A link to itself exists but cannot be followed, so asking about the disk fails without
    // saying that it is missing. This has to come out as an error and not as an obstacle, nor may
    // the disk be described or its time noted. Before this, the one byte of the disk agreed with
    // the saved size of 1.
    ASSERT_TRUE(QFile::remove(disk) && QFile::link(disk, disk));
    EXPECT_THROW(saved.obstacle(here, SavedState::Machine::of(machine)), Files::Error);
    EXPECT_THROW(SavedState::describe(machine), Files::Error);
    EXPECT_THROW(SavedState::addDiskTimes(memory, machine), Files::Error);
}

TEST(SavedMachine, getsTheDisplayAndTheImagesThatItHad) {
    QTemporaryDir folder;
    // Each image begins with its own name and has a size of its own, so the guest can read which
    // one it was given and the saved state can tell them apart.
    const auto image = [&](const QString& name, qint64 size, MachineDisk::Bus bus) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QFile::WriteOnly) && file.write(name.toLatin1()) && file.resize(size));
        return MachineDisk{.source = file.fileName(), .bus = bus, .readOnly = true};
    };
    using Bus = MachineDisk::Bus;
    const QString state = folder.filePath(u"memory"_s);
    GuestConsole console;
    MachineConfiguration configuration = tinyMachine(console, u"52:54:00:aa:00:05"_s);
    configuration.display = QSize(1600, 1200);
    configuration.share = FolderShare{u"Share"_s, {}};
    configuration.disks = {image(u"installer"_s, 1 << 20, Bus::usb), image(u"lost"_s, 2 << 20, Bus::virtio)};
    const QSize window(820, 540);
    {
        VirtualMachine machine(configuration);
        ASSERT_EQ(failureOf(machine.start()), QString());
        const auto display = await(machine.openDisplay());
        display->requestSize(window); // as a console window does
        ASSERT_TRUE(console.shows("Ready at"));
        ASSERT_TRUE(eventually([&] { return display->size() == window; }));
        console.run("until grep -q sysrq /proc/bus/input/devices; do :; done"); // its keyboard comes by USB
        // Waits for one key, then reads on until three seconds pass without another. While a key
        // is held, the guest repeats it, so the last word can appear only after the key has been
        // released.
        console.type("(echo list''ens; read -n 1 a; echo he''ld; while read -n 1 -t 3 a; do :; done; echo sil''ence) "
                     "</dev/tty1");
        EXPECT_TRUE(console.shows("listens"));
        // Not released on purpose, since the machine is saved while the key is down.
        display->key(KEY_A, true);
        EXPECT_TRUE(console.shows("held"));
        QFile::rename(folder.filePath(u"installer"_s), folder.filePath(u"moved"_s));
        ASSERT_EQ(failureOf(machine.saveState(state)).toStdString(), "");
        ASSERT_EQ(failureOf(machine.stop()), QString());
    }
    configuration.display = QSize(1024, 768);
    // The stick is the same file under its new name and must be accepted. In place of the other
    // disk there is one of 3 MiB instead of 2, so the restore has to report "lost" as missing.
    configuration.disks[0].source = folder.filePath(u"moved"_s);
    configuration.disks[1] = image(u"seed"_s, 3 << 20, Bus::virtio);
    const SilentDrive drive; // the guest has its kernel in its memory
    if (drive) configuration.kernel->path = drive.path() + u"/kernel"_s;
    VirtualMachine machine(configuration);
    EXPECT_EQ(await(machine.restoreState(state)).disks, QStringList{u"lost"_s});
    ASSERT_EQ(failureOf(machine.resume()), QString());
    EXPECT_TRUE(console.shows("silence")) << "a key that was down while its memory was saved would repeat for ever";
    EXPECT_EQ(console.run("until [ -e /dev/sda ]; do :; done; head -c 9 /dev/sda"), "installer");

    const auto display = await(machine.openDisplay());
    console.run("printf '\\033[2J\\033[H\\033[47m\\033[J' >/dev/tty1"); // a light screen
    // The place lies near the corner of the window's 820 by 540. The size is compared first in the
    // condition below, so no pixel is read from a picture that is too small for it.
    const auto isLight = [&] { return QColor(display->copy().pixel(805, 520)).lightness() > 100; };
    EXPECT_TRUE(eventually([&] { return display->size() == window && isLight(); }))
        << display->size().width() << " x " << display->size().height();
}

// Boots by UEFI from a disk, whose script copies a file out of the shared folder and starts Linux.
TEST(FirmwareMachine, findsItsDiskAndSharedFolders) {
    QTemporaryDir folder;
    const TinyGuest& guest = TinyGuest::arm64();
    const auto write = [&](const QString& name, const QByteArray& text) {
        QFile file(folder.filePath(name));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(text);
    };
    const auto run = [](const QString& program, const QStringList& arguments) {
        QProcess process;
        process.start(program, arguments);
        process.waitForFinished();
        EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
        return process.readAllStandardOutput();
    };
    const QString disk = folder.filePath(u"disk"_s);
    QDir(folder.path()).mkdir(u"Documents"_s);
    write(u"Documents/letter"_s, "Dear guest");
    // The firmware's shell runs this script by itself. The number of the shared folder's drive is
    // not certain, so four are searched for the letter. It is copied to the disk and from there
    // back into the folder as a reply, which tests reading and writing on both.
    write(u"startup.nsh"_s, "@echo -off\r\n"
                            "connect -r\r\n"
                            "map -r\r\n"
                            "for %d in 0 1 2 3\r\n"
                            "  if exist FS%d:\\Documents\\letter then\r\n"
                            "    cp FS%d:\\Documents\\letter FS0:\\copied\r\n"
                            "    cp FS0:\\copied FS%d:\\Documents\\reply\r\n"
                            "  endif\r\n"
                            "endfor\r\n"
                            "FS0:\r\n"
                            "linux.efi initrd=initrd " +
                                guest.commandLine.toUtf8() + "\r\n");
    write(u"disk"_s, {});
    // Makes the empty file 100 MiB long before mformat puts a FAT file system on it, into which
    // the mcopy calls then place the files.
    QFile::resize(disk, 100 << 20);
    run(u"mformat"_s, {u"-i"_s, disk, u"-F"_s, u"::"_s});
    run(u"mcopy"_s, {u"-i"_s, disk, folder.filePath(u"startup.nsh"_s), u"::startup.nsh"_s});
    run(u"mcopy"_s, {u"-i"_s, disk, guest.kernel, u"::linux.efi"_s});
    run(u"mcopy"_s, {u"-i"_s, disk, guest.initialRAMDisk, u"::initrd"_s});
    addFirmwareShell(disk);

    GuestConsole console;
    MachineConfiguration configuration = tinyMachine(console, u"52:54:00:aa:00:04"_s);
    // Without a kernel of its own the machine has to start from the disk through its firmware.
    configuration.kernel.reset();
    configuration.firmwareVariables = folder.filePath(u"variables"_s);
    configuration.disks = {{.source = disk}};
    configuration.display = QSize(800, 600);
    configuration.share = FolderShare{u"Share"_s, {{u"Documents"_s, folder.filePath(u"Documents"_s), false}}};
    VirtualMachine machine(configuration);
    ASSERT_EQ(failureOf(machine.start()).toStdString(), "");
    ASSERT_TRUE(console.shows("Ready at"));
    // The machine is stopped before mtype reads the disk, so that nobody else is writing to the
    // file.
    ASSERT_EQ(failureOf(machine.stop()).toStdString(), "");
    EXPECT_EQ(run(u"mtype"_s, {u"-i"_s, disk, u"::copied"_s}), "Dear guest");
    QFile reply(folder.filePath(u"Documents/reply"_s));
    EXPECT_TRUE(reply.open(QFile::ReadOnly));
    EXPECT_EQ(reply.readAll(), "Dear guest");
}

// The application of the test below: owns a machine until it is killed.
TEST(KilledApplication, DISABLED_ownsAMachine) {
    GuestConsole console;
    VirtualMachine machine(tinyMachine(console, {}));
    ASSERT_EQ(failureOf(machine.start()), QString());
    // The text goes into a pipe to the other test, where output is held back until a buffer is
    // full, hence the flush. It is printed only once the machine runs, so the other test does not
    // kill this process too early.
    puts("owns a machine");
    fflush(stdout);
    eventually([] { return false; });
}

TEST(KilledApplication, takesItsMachinesAlong) {
    QProcess application;
    application.start(QCoreApplication::applicationFilePath(),
                      {u"--gtest_also_run_disabled_tests"_s, u"--gtest_filter=*ownsAMachine"_s});
    QByteArray output;
    while (!output.contains("owns a machine") && application.waitForReadyRead(60000)) output += application.readAll();
    // Finds the child processes of the application through /proc. The line break belongs to the
    // text looked for, so that parent 123 is not found in 1234. The text is made once, while the
    // application still has a process id.
    const auto machines = [owner = "PPid:\t" + QByteArray::number(application.processId()) + '\n'] {
        QStringList found;
        for (const QString& pid : QDir(u"/proc"_s).entryList(QDir::Dirs)) {
            QFile status(u"/proc/%1/status"_s.arg(pid));
            if (status.open(QFile::ReadOnly) && status.readAll().contains(owner)) found << pid;
        }
        return found;
    };
    const QStringList running = machines();
    ASSERT_EQ(running.size(), 1);
    ::kill(pid_t(application.processId()), SIGKILL);
    application.waitForFinished();
    // The process id was noted before the kill, since an orphan gets another parent. A process
    // that has ended but was not yet collected keeps its entry in /proc, with a program link that
    // leads nowhere, and counts as ended too.
    EXPECT_TRUE(eventually([&] {
        return !QFile::exists(u"/proc/%1/exe"_s.arg(running[0])) ||
               QFile::symLinkTarget(u"/proc/%1/exe"_s.arg(running[0])).isEmpty();
    }));
}

// Every kind of device at once, on both architectures: QEMU accepts them, and an unreachable disk is no obstacle.
TEST(EquippedMachine, starts) {
    QTemporaryDir folder;
    const QString remoteDisk = folder.filePath(u"remote"_s), image = folder.filePath(u"image"_s);
    for (const QString& path : {remoteDisk, image, folder.filePath(u"disk"_s)}) {
        QFile file(path);
        ASSERT_TRUE(file.open(QFile::WriteOnly) && file.resize(1 << 20));
        if (path == image) file.seek(32768), file.write("\1CD001\1");
    }
    const NetworkDisk remote;
    for (const auto architecture : {GuestArchitecture::aarch64, GuestArchitecture::x86_64}) {
        MachineConfiguration machine;
        machine.architecture = architecture;
        machine.identifier = QUuid::createUuid();
        machine.processors = 2;
        machine.memory = 256 << 20;
        machine.nestedVirtualization = true;
        // The file is named after the architecture, so that each has variables of its own for its
        // firmware.
        machine.firmwareVariables = folder.filePath(rawValue(architecture));
        machine.disks = {
            {.source = folder.filePath(u"disk"_s),
             .bus = MachineDisk::Bus::nvme,
             .caching = MachineDisk::Caching::writeThrough},
            {.source = image, .bus = MachineDisk::Bus::usb, .readOnly = true},
            {.source = folder.filePath(u"remote, \"odd\" name"_s), .caching = MachineDisk::Caching::unsafe},
            {.source = remote.url, .readOnly = true}};
        // The name has a comma and quotes, which QEMU's options would take for separators if they
        // were passed on as they are. QFile::copy does not overwrite, so in the second round it
        // fails and the file from the first is used.
        ASSERT_TRUE(QFile::copy(remoteDisk, machine.disks[2].source) || QFile::exists(machine.disks[2].source));
        machine.network = NetworkCard{};
        machine.display = QSize(1024, 768);
        machine.share = FolderShare{u"A, share"_s, {{u"folder"_s, folder.path(), true}}};
        machine.soundDriver = HostSound::driver();
        machine.clipboard = machine.socketDevice = true;
        VirtualMachine running(machine);
        ASSERT_EQ(failureOf(running.start()).toStdString(), "");
        EXPECT_EQ(failureOf(running.pause()).toStdString(), "");
        EXPECT_EQ(failureOf(running.resume()).toStdString(), "");
        // An image and a whole folder are each attached to the running machine and taken out again
        // by the name that attaching returned.
        for (const MachineDisk& disk : {MachineDisk{.source = image}, {.source = folder.path(), .isFolder = true}}) {
            const QString name = await(running.attachImage(disk));
            EXPECT_EQ(failureOf(running.detachImage(name)).toStdString(), "");
        }
        EXPECT_EQ(failureOf(running.stop()).toStdString(), "");
    }
}

TEST(EquippedMachine, mayBeStoppedAtAnyMomentAndStartedAgain) {
    GuestConsole console;
    VirtualMachine machine(tinyMachine(console, {}));
    int stops = 0;
    machine.onStop = [&](std::optional<QString>) { ++stops; };
    for (const int delay : {0, 1, 5, 20, 100, 300}) {
        // The start is kept but not awaited, so that the stop arrives while it is under way. The
        // delays, in milliseconds, catch it at different stages; waiting with eventually keeps
        // events going, without which the start would not get on.
        auto start = machine.start();
        QElapsedTimer timer;
        timer.start();
        eventually([&] { return timer.elapsed() >= delay; });
        EXPECT_EQ(failureOf(machine.stop()), QString());
        EXPECT_EQ(machine.state(), VirtualMachine::State::stopped);
    }
    ASSERT_EQ(failureOf(machine.start()), QString());
    eventually([] { return false; }, 1);
    EXPECT_EQ(machine.state(), VirtualMachine::State::running);
    // Six stops were asked for and none may be reported, since the callback is for machines that
    // end by themselves. The ordinary start before this shows that none of the interrupted ones
    // has left anything in its way.
    EXPECT_EQ(stops, 0);
}

// As for a download, or a file to swap to: the guest stood still until somebody came.
TEST(EquippedMachine, runsOnWhenMuchOfItsDriveIsReservedAtOnce) {
    const SmallDrive drive(48'000);
    if (!drive) GTEST_SKIP() << "only root can mount one";
    const QString disk = drive.path() + u"/disk.img"_s;
    // Opening creates the file, and resizing makes it 1 GiB long without writing to it, so it
    // takes up next to no room on the drive.
    ASSERT_TRUE(QFile(disk).open(QFile::WriteOnly) && QFile::resize(disk, qint64(1) << 30));
    const GuestConsole console;
    MachineConfiguration configuration = tinyMachine(console, u"52:54:00:aa:00:04"_s);
    configuration.disks = {{.source = disk, .bus = MachineDisk::Bus::nvme}}; // of the others QEMU says when it is full
    VirtualMachine machine(configuration);
    ASSERT_EQ(failureOf(machine.start()), QString());
    EXPECT_FALSE(eventually([&] { return machine.driveError().has_value(); }, 1));
    // Mounting again with another size changes the free space in one step, though the guest writes
    // nothing. No drive error may be reported during the whole wait that follows.
    ASSERT_EQ(::mount("small", qPrintable(drive.path()), nullptr, MS_REMOUNT, "size=36000m"), 0);
    EXPECT_FALSE(eventually([&] { return machine.driveError().has_value(); }, 2));
}

TEST(EquippedMachine, saysWhyItCannotStart) {
    MachineConfiguration machine;
    machine.kernel = LinuxKernel{u"/no/kernel"_s, {}, {}};
    VirtualMachine running(machine);
    EXPECT_TRUE(failureOf(running.start()).contains(u"/no/kernel"_s));
    EXPECT_EQ(running.state(), VirtualMachine::State::stopped);

    // A file that exists takes the place of the missing kernel, so now the disk is what the start
    // fails on. The message has to be the bare reason, without the program's name in front of it.
    machine.kernel->path = u"/bin/true"_s;
    machine.disks = {{.source = u"/no/disk"_s}};
    EXPECT_EQ(failureOf(VirtualMachine(machine).start()), u"Could not open '/no/disk': No such file or directory"_s);
}

// Whoever believed that looked for the fault in their processor.
TEST(EquippedMachine, thatCrashesIsNotExplainedByAnEarlierWarning) {
    QemuProcess process;
    const QString program = QEMUPackages::program(GuestArchitecture::x86_64);
    const QStringList arguments =
        u"-machine q35,accel=tcg -cpu Skylake-Client -nodefaults -display none"_s.split(u' '); // which lacks features
    ASSERT_EQ(failureOf(process.launch({.program = program, .arguments = arguments})), QString());
    ::kill(pid_t(process.pid()), SIGSEGV);
    await(process.exit());
    // The signal ends the process without any last words, so this general sentence is all that may
    // be said, even though QEMU had complained of missing processor features when it started.
    EXPECT_EQ(process.errorText(), u"The virtual machine's process has ended."_s);
}

TEST(EquippedMachine, hasAUnitOfItsOwnWhereTheStudioHasOne) {
    UserSystemd systemd;
    const QemuProcess::Launch launch{.program = QEMUPackages::program(GuestArchitecture::x86_64),
                                     .arguments = {u"-nodefaults"_s, u"-display"_s, u"none"_s}};
    QemuProcess stays, moves;
    ASSERT_EQ(failureOf(stays.launch(launch)), QString());
    // The first process must have asked before the answer changes, or it might be told of a unit
    // as well.
    ASSERT_TRUE(eventually([&] { return systemd.questions == 1; }));
    systemd.unitOfThisProgram = "studio.service";
    ASSERT_EQ(failureOf(moves.launch(launch)), QString());
    const QString unit = u"app-qemu-%1.scope"_s.arg(moves.pid());
    // The map has to hold exactly one entry, named after the second process. This also proves that
    // the first, launched when this program had no unit, was left where it was.
    EXPECT_TRUE(eventually([&] { return systemd.made == QMap<QString, uint>{{unit, uint(moves.pid())}}; }));
}
