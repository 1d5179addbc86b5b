/*
 * Checks that a guest keeps its address when it can't be written down, where a bridged guest may
 * lead, and which sender others see when a process connects with the wall's library loaded. The
 * first test changes TMPDIR for a while. The other two need network namespaces and are skipped
 * where these can't be made: one moves the test's own thread into a new network and has to bring
 * it back, the other leaves that to a child process, whose printed lines it compares.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "Platform/Virtualization/Network/GuestWall.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/Eventually.h"
#include <QDir>
#include <fcntl.h>
#include <gtest/gtest-spi.h>
#include <gtest/gtest.h>
#include <sched.h>

using namespace Platform;

namespace {

// Whatever notices the address can't do anything about a full drive.
TEST(GuestNetwork, AGuestGetsItsAddressWhileThereIsNoRoomForTemporaryFiles) {
    eventually([] { return false; }, 2); // earlier guests' addresses are still being written
    ASSERT_TRUE(eventually([] { return QDir(Files::temporary()).removeRecursively(); }));
    const QByteArray usual = qgetenv("TMPDIR");
    qputenv("TMPDIR", "/proc"); // where nobody can make a folder
    GuestNetwork::Member member(GuestArchitecture::aarch64, {}, {},
                                [](quint16) -> QCoro::Task<quint16> { co_return quint16(0); });
    // The macro wants exactly one failure, with this text in it, so the test passes only if the
    // problem is reported.
    EXPECT_NONFATAL_FAILURE(member.setAddress(QStringLiteral("192.168.64.20")), "/proc"); // it is told
    EXPECT_EQ(member.address(), QStringLiteral("192.168.64.20"));
    EXPECT_EQ(GuestNetwork::leasesFile(), QString());
    qputenv("TMPDIR", usual);
    // setAddress() isn't called again: the address from before has to reach the new file by
    // itself.
    EXPECT_TRUE(eventually([] {
        QFile leases(GuestNetwork::leasesFile());
        return leases.open(QFile::ReadOnly) && leases.readAll().contains("192.168.64.20");
    }));
}

// Its forwards and the gateway would lead everybody there.
TEST(GuestNetwork, ABridgedGuestLeadsIntoNoOtherNetworkOfThisHost) {
    // unshare() moves only the calling thread, so it is this thread's network that is kept open to
    // return to.
    const Descriptor usual(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    if (::unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "Only root can make a network.";
    // Declared after usual, so it runs while that descriptor is still open.
    const auto back = qScopeGuard([&] { ::setns(usual.get(), CLONE_NEWNET); });
    const QString script =
        QStringLiteral("real=$(ls -d /sys/class/net/*/device | head -n 1 | cut -d/ -f5); "
                       "for card in br0:10.7.0.1 wifi:10.7.0.2 vpn:10.66.0.1 ${real:-cable}:10.8.0.1; do "
                       "ip link add ${card%:*} type bridge && ip link set ${card%:*} up && "
                       "ip address add ${card#*:}/24 dev ${card%:*} || exit; done; "
                       "ip route add 10.7.0.8 dev wifi; ip route add default via 10.7.0.254 dev br0");
    ASSERT_TRUE(runCommand(QStringLiteral("sh"), {QStringLiteral("-c"), script}).ok);

    const QUuid machine = QUuid::createUuid();
    const GuestNetwork::Member member(GuestArchitecture::aarch64, {.bridge = QStringLiteral("br0"), .machine = machine},
                                      {}, {});
    const auto isReached = [&](const char* address) {
        return failureOf(GuestNetwork::reach(machine, QString::fromLatin1(address), 80)).isEmpty();
    };
    EXPECT_TRUE(isReached("10.7.0.9"));
    EXPECT_TRUE(isReached("10.7.0.8")) << "by another way into the same network";
    EXPECT_TRUE(isReached("10.99.0.5")) << "behind a router there";
    EXPECT_FALSE(isReached("10.8.0.5")) << "where the bridge has a network of its own";
    // The way there is through vpn, which shares no network with br0.
    EXPECT_FALSE(isReached("10.66.0.5"));
    // With its address br0 also loses the routes that depend on it. A bridge without a network to
    // compare with mustn't open the way into the vpn.
    ASSERT_TRUE(runCommand(QStringLiteral("sh"), {QStringLiteral("-c"), QStringLiteral("ip address flush br0")}).ok);
    EXPECT_FALSE(isReached("10.66.0.5"));
}

// A computer with another one beside it. What connects stands for a guest's QEMU.
constexpr auto neighbours = R"py(
import os, resource, socket, subprocess, sys, threading, time

def serve(address, port):
    server = socket.create_server((address, port), family=socket.AF_INET6 if ":" in address else socket.AF_INET)
    while True:
        client, peer = server.accept()
        client.sendall(peer[0].encode())
        client.close()

def shell(line):
    subprocess.run(line, shell=True, check=True)

me = [sys.executable, "-c", os.environ["SCRIPT"]]
def guest(address, port, descriptors=9):
    environment = os.environ | {"LD_PRELOAD": os.environ["WALL"]}
    subprocess.run(me + [address, str(port), str(descriptors)], env=environment, pass_fds=[3])

if len(sys.argv) == 2:
    shell("until ip address add 10.7.0.9/24 dev there; do sleep 0.1; done 2>/dev/null; ip link set there up")
    serve("10.7.0.9", 80)
if len(sys.argv) == 4:
    client = socket.socket(socket.AF_INET6 if ":" in sys.argv[1] else socket.AF_INET)
    client.settimeout(5)
    resource.setrlimit(resource.RLIMIT_NOFILE, [client.fileno() + 1 + int(sys.argv[3])] * 2)
    problem = client.connect_ex((sys.argv[1], int(sys.argv[2])))
    print(sys.argv[1], "sees", problem or client.recv(99).decode(), flush=True)
    sys.exit()

shell("ip link set lo up; ip link add here type veth peer there; ip address add 10.7.0.2/24 dev here; ip link set here up")
other = subprocess.Popen(["unshare", "-n"] + me + ["other"])
time.sleep(0.5)
shell("ip link set there netns %d" % other.pid)
for place in ("0.0.0.0", 80), ("::1", 80), ("127.0.0.1", 81):
    threading.Thread(target=serve, args=place, daemon=True).start()
silent = socket.create_server(("10.7.0.2", 81), backlog=0)  # as a port that leads to a container
waiting = socket.create_connection(("10.7.0.2", 81))
time.sleep(1)
guest("10.7.0.2", 80)
guest("10.7.0.2", 81)
guest("::1", 80, 0)
for setting in "conf/all/route_localnet", "ip_nonlocal_bind":
    shell("echo 1 > /proc/sys/net/ipv4/" + setting)
    guest("10.7.0.9", 80)
    shell("echo 0 > /proc/sys/net/ipv4/" + setting)
other.kill()
)py";

TEST(GuestWall, AGuestIsKnownToThisHostAndReachesOthersHoweverItIsSetUp) {
    // A trial run, as the script below can do nothing without a network of its own.
    if (!runCommand(QStringLiteral("unshare"), {QStringLiteral("-n"), QStringLiteral("true")}).ok)
        GTEST_SKIP() << "Only root can make a network.";
    auto environment = GuestWall::environment(3, QStringLiteral("127.64.0.9"));
    // Under its real name the variable would load the library into the computer's own Python too.
    // The script gives it back its name only for guests.
    environment[QStringLiteral("WALL")] = environment.take(QStringLiteral("LD_PRELOAD"));
    // The script starts itself again for the other parts and finds its own text here.
    environment[QStringLiteral("SCRIPT")] = QString::fromLatin1(neighbours);
    // The handler below writes to this, so it has to outlive the child.
    QByteArray said;
    const ChildProcess computer({.program = QStringLiteral("/usr/bin/unshare"),
                                 .arguments = {QStringLiteral("-n"), QStringLiteral("python3"), QStringLiteral("-c"),
                                               QString::fromLatin1(neighbours)},
                                 .environment = environment,
                                 .output = {.handler = [&](const QByteArray& bytes) { said += bytes; }},
                                 .descriptors = {GuestWall::library()}});
    computer.exit().waitForFinished();
    EXPECT_EQ(said, "10.7.0.2 sees 127.64.0.9\n10.7.0.2 sees 127.64.0.9\n::1 sees 127.64.0.9\n"
                    "10.7.0.9 sees 10.7.0.2\n10.7.0.9 sees 10.7.0.2\n");
}

} // namespace
