/*
 * Runs avahi-daemon in namespaces of its own and follows two announcements through its life. The
 * first one exists before the daemon does, so it must go from unavailable to announced by itself.
 * The second takes the same name and type, so only the port tells the two apart in the browse
 * output. Ending the first must remove its entry, and ending the daemon must be noticed by the
 * second.
 */
#include "Platform/Network/ServiceAnnouncement.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/PrivateBus.h"

using Platform::ServiceAnnouncement;

TEST(ServiceAnnouncement, FollowsTheDaemonAndGivesWayToANameInUse) {
    if (!runCommand("unshare", {"-nm", "true"}).ok) GTEST_SKIP() << "the daemon needs a network of its own";
    const PrivateBus bus;
    const auto reaches = [](const ServiceAnnouncement& announcement, ServiceAnnouncement::State state) {
        return eventually([&] { return announcement.state() == state; });
    };
    const auto found = [] { return runCommand("avahi-browse", {"-rtp", "_trial._tcp"}).output; };
    std::optional<ServiceAnnouncement> first(std::in_place, ServiceAnnouncement::Service{"Studio", "_trial._tcp", 4711},
                                             [] {});
    ASSERT_TRUE(reaches(*first, ServiceAnnouncement::State::unavailable));

    QProcess daemon;
    // The tmpfs gives the daemon an empty /run, apart from the host's, and a new network namespace
    // starts with its loopback down.
    daemon.start("unshare", {"-nm", "sh", "-c",
                             "mount -t tmpfs none /run && ip link set lo up && "
                             "exec /usr/sbin/avahi-daemon -f /dev/null --no-drop-root --no-chroot --no-rlimits"});
    ASSERT_TRUE(reaches(*first, ServiceAnnouncement::State::announced)) << daemon.readAllStandardError().data();
    const ServiceAnnouncement second({"Studio", "_trial._tcp", 4712}, [] {});
    ASSERT_TRUE(reaches(second, ServiceAnnouncement::State::announced));
    EXPECT_TRUE(eventually([&] { return found().contains(";4711;") && found().contains(";4712;"); }));
    first.reset();
    EXPECT_TRUE(eventually([&] { return !found().contains(";4711;"); }));

    daemon.terminate();
    daemon.waitForFinished();
    EXPECT_TRUE(reaches(second, ServiceAnnouncement::State::unavailable));
}
