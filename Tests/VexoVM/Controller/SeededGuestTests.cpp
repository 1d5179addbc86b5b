/*
 * Boots an arm64 guest with a cloud-init seed attached and checks from inside it that the settings
 * arrived. The seed has to be attached before the start, because the guest reads it while booting.
 * The test then polls for an address, waits until the guest answers, and compares the output of
 * commands run there.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"

TEST(SeededGuest, GetsItsUserKeyAndCommandsFromCloudInit) {
    const SshGuest& guest = SshGuest::arm64();
    const QTemporaryDir shared;
    TestStudio studio({"Cloud"}, [&](VMStore::PersistedState& state) {
        guest.installFull(state.machines[0]);
        state.machines[0].sharedFolders = {{.hostPath = shared.path()}};
    });
    const VMCloudInitConfig config{.hostname = "seeded",
                                   .username = SshGuest::user,
                                   .password = "a password",
                                   .sshAuthorizedKey = QString::fromUtf8(Platform::Files::read(guest.file("key.pub"))),
                                   .autoMountVirtioFS = true,
                                   .customRunCommands = {R"(printf %s 'ş: "a" \b #c' >/said)"}};
    ASSERT_TRUE(studio.request(studio->images().buildAndAttachCloudInitISO(studio.id(), config)));
    ASSERT_TRUE(studio.request(studio->startMachine(studio.id()))) << qPrintable(studio.error());
    const auto address = [&] { return studio->status(studio.id()).guestIPAddress.value_or(QString()); };
    // The comma expression polls, sleeps 200 ms and yields just its last part, whether an address
    // is known yet.
    ASSERT_TRUE(eventually([&] { return await(studio->poll()), QThread::msleep(200), !address().isEmpty(); }, 400));
    ASSERT_TRUE(guest.answers(studio.id(), 400));

    const auto said = [&](const QString& line) {
        const CommandResult result = guest.run(studio.id(), line);
        return QString(result.output + result.error).toStdString();
    };
    // The guest can answer before its custom command has run. The loop ends when /said has content
    // or cloud-init has written its result, so a failed command shows up as a mismatch rather than
    // an endless wait.
    EXPECT_EQ(said("until [ -s /said ] || [ -e /run/cloud-init/result.json ]; do sleep 1; done; cat /said"),
              R"(ş: "a" \b #c)");
    EXPECT_EQ(said("hostname; echo $SHELL; sudo -n whoami"), "seeded\n/bin/bash\nroot");
    // $6$ is the prefix of a SHA-512 crypt hash, so the password isn't stored as plain text.
    EXPECT_EQ(said("sudo grep ^$USER: /etc/shadow | cut -d: -f2 | cut -c1-3"), "$6$");
    EXPECT_EQ(said("sudo sshd -T | grep ^passwordauthentication"), "passwordauthentication no");
    EXPECT_EQ(said("findmnt -no FSTYPE /mnt/VexoShare"), "virtiofs");

    // Without its seed, as a clone is, the guest is not set up a second time.
    const QString wouldRun = "sudo /usr/lib/cloud-init/ds-identify --force && echo runs || echo rests";
    EXPECT_EQ(said(wouldRun), "runs");
    // Unbinding the driver makes the disk vdb vanish from the running guest without a reboot.
    said("basename $(realpath /sys/block/vdb/device) | sudo tee /sys/bus/virtio/drivers/virtio_blk/unbind");
    EXPECT_EQ(said(wouldRun), "rests");
    studio.request(studio->forceStop(studio.id()));
}
