// What is chosen in the inspector, as a real guest finds it.
#include "Tests/Support/GuestPeers.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Inspector/Inspector.h"

using enum VMInspectorTab;

// Takes one machine through an encrypted export, its deletion and the import back, then sets
// processors, memory, kernel and disks by the inspector's controls before the boot. What was
// chosen is afterwards read from inside the guest, so a setting that stops at the record fails
// here.
TEST(InspectedGuest, FindsWhatWasChosenAfterAJourneyThroughAVault) {
    const SshGuest& guest = SshGuest::arm64();
    Inspector inspector({"web"}, [&](auto& state) { guest.installLight(state.machines[0]); });
    Screen& screen = inspector.screen;
    ScriptedDesktop& desktop = inspector.studio.desktop;
    // A copy from before the deletion. Its bundle path tells when the folder is gone, and its
    // kernel, initrd and command line are chosen again for the imported machine.
    const VMMachineSpec original = inspector.machine();

    const QString vault = inspector.studio.folder.filePath("web.vexovm.enc");
    desktop.fieldText = "secret";
    desktop.targets = {vault};
    // One answer for each question, in the order in which they come: export, delete, import.
    desktop.buttons = {"Encrypt & Export", "Delete VM", "Decrypt & Import"};
    ASSERT_TRUE(inspector.answers("Encrypted Vault (.enc)", "Exported encrypted VM vault: web.vexovm.enc"));
    screen.click("Delete VM");
    ASSERT_TRUE(screen.waitFor([&] { return !QFileInfo::exists(original.bundlePath); }));
    ASSERT_TRUE(inspector.studio.request(inspector->disks().importEncryptedVaultArchive(vault)));
    screen.settle();
    // Read after the import, so that what follows addresses the imported record.
    const QUuid id = inspector.studio.id();

    inspector.step("vCPU Cores", Qt::Key_Up);
    inspector.step("RAM", Qt::Key_Up);
    screen.click("Direct Linux Kernel");
    desktop.choices = {{*original.linuxKernelPath}, {*original.linuxInitrdPath}};
    screen.click("Select vmlinuz…");
    screen.click("Select initrd…");
    // The original line stays in front because the guest boots by it. The added word is a mark to
    // look for in /proc/cmdline.
    screen.type("Kernel command line", original.linuxKernelCmdline + " mine=1");
    inspector.open(storageAndDisks);
    ASSERT_TRUE(inspector.answers("+16 GB", "to 20 GB"));
    // Its command would stand among those below.
    inspector->updateMachine(id, [](VMMachineSpec& machine) { machine.pendingAutoGrowPartition = false; });
    ASSERT_TRUE(inspector.answers("Add Disk", "(32 GB)"));
    // Held in an optional so that the server can be taken away while the guest still runs.
    std::optional<NetworkDisk> far(std::in_place);
    screen.type("nbd://host:10809/export", far->url);
    ASSERT_TRUE(inspector.answers("Attach", "Attached remote"));

    desktop.buttons = {"Boot Anyway"}; // on a host that is short of space
    screen.click("Headless");
    ASSERT_TRUE(eventually([&] { return inspector->status(id).guestIPAddress.has_value(); }, 240))
        << (inspector.studio.error() + u'\n' + inspector->serialBuffers.value(id)).toStdString();
    ASSERT_TRUE(guest.answers(id));
    const auto inGuest = [&](const QString& line) { return guest.run(id, line).output.simplified(); };
    // After simplified() the line reads like "MemAvailable: 1843200 kB". Field 1 is 1843200, which
    // divided by 1024 gives 1800 MB.
    const auto availableMB = [&] {
        return inGuest("grep MemAvailable /proc/meminfo").section(u' ', 1, 1).toInt() / 1024;
    };
    EXPECT_EQ(inGuest("nproc"), "2");
    EXPECT_GT(availableMB(), 1500);
    EXPECT_TRUE(inGuest("cat /proc/cmdline").contains("mine=1"));
    // In the order of the device names: the primary disk grown to 20 GB, the added 32 GB disk and
    // the remote one.
    EXPECT_EQ(inGuest("lsblk -dno SIZE /dev/vd?"), "20G 32G 1M");

    // A headless start leads to the serial tab.
    screen.settle();
    const auto send = [&](const QString& line) {
        screen.type("Send shell command to guest serial TTY…", line);
        screen.click("Send");
    };
    const auto hasWritten = [&](const QString& text) {
        return eventually([&] { return inspector->serialBuffers.value(id).contains(text); });
    };
    // The terminal echoes what is typed, with the sum still unsolved, so "asleep2" can come only
    // from the shell that ran it. By exec the sleep takes the place of sh, and Ctrl+C has to end
    // it before "awake3" can appear.
    send("sh -c 'echo asleep$((1+1)); exec sleep 9999'");
    ASSERT_TRUE(hasWritten("asleep2"));
    screen.click("Ctrl+C");
    send("echo awake$((1+2))");
    EXPECT_TRUE(hasWritten("awake3"));

    inspector.open(guestExec);
    screen.click("Verify Nested KVM");
    ASSERT_TRUE(eventually([&] { return !inspector->guests().guestExecLogs.value(id).isEmpty(); }));
    screen.settle();
    EXPECT_TRUE(screen.shows(guest.run(id, inspector->guests().guestExecLogs.value(id).first().command).output));

    screen.type("Enter shell command to execute inside guest…", "while echo tick; do sleep 1; touch ticked; done");
    screen.click("Execute");
    ASSERT_TRUE(eventually([&] { return inGuest("ls ticked") == "ticked"; }));
    screen.click("Stop");
    ASSERT_TRUE(eventually([&] { return inspector->guests().runningCommands.value(id) == 0; }));
    const VMGuestExecResult stopped = inspector->guests().guestExecLogs.value(id).first();
    EXPECT_TRUE(stopped.wasStopped && stopped.standardOutput.startsWith("tick\n"));
    // The brackets keep the search from finding itself: "tic[k]" matches "tick", but not the text
    // "tic[k]" in its own command line.
    EXPECT_TRUE(eventually([&] { return inGuest("pgrep -cf 'echo tic[k]'") == "0"; }));

    guest.run(id, "sudo modprobe virtio_balloon"); // the light guest loads no driver by itself
    inspector.open(computeAndBoot);
    ASSERT_TRUE(inspector.answers("Reclaim 50% RAM to Host", "1024 MB"));
    EXPECT_TRUE(screen.shows("Balloon RAM: 1024 / 2048 MB"));
    EXPECT_TRUE(eventually([&] { return availableMB() < 1024; }));
    const HostUSBDeviceInfo drive{.name = "Stick", .mountedVolumePath = inspector.studio.folder.filePath("App")};
    ASSERT_TRUE(inspector.studio.request(inspector->shareUSBVolumeLive(drive, id)));
    EXPECT_TRUE(inspector.studio.status().contains("live into")) << inspector.studio.status().toStdString();
    // With its server gone the remote disk can't be reached. Hibernation has to be refused by
    // name, and the guest is then forced off.
    far.reset();
    EXPECT_TRUE(inspector.answers("Hibernate", "These disks can't be reached: Remote NBD"));
    EXPECT_TRUE(inspector.studio.request(inspector->forceStop(id)));
}
