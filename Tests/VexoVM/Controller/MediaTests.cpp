/*
 * Drives a whole studio through TestStudio to check how installer images, shared folders and a
 * cloud-init seed change a machine's record. Answers to panels and alerts are queued in
 * studio.desktop before an operation starts. Operations run through request leave their failure to
 * be read from the studio, while await lets it be thrown, which the tests for declined panels rely
 * on.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

TEST(Media, AnInstallerIsStoredInTheCurrentRecordOfAMachineAtRest) {
    TestStudio studio({"web"});
    studio.desktop.choices = {{"/images/disk.img"}, {"/images/other.iso"}};
    studio.request(studio->pickISOForMachine(studio.id()));
    EXPECT_EQ(studio->machine(studio.id())->isoInstallerPath, "/images/disk.img");
    EXPECT_EQ(studio.status(), "Mounted ISO: disk.img");
    // Two choices were queued and one is used up. From here both picking and ejecting must leave
    // the record alone, so the second choice has to be still there at the end.
    studio.report(VMRunState::running);
    studio.request(studio->pickISOForMachine(studio.id()));
    studio.request(studio->ejectISO(studio.id()));
    EXPECT_EQ(studio->machine(studio.id())->isoInstallerPath, "/images/disk.img");
    EXPECT_EQ(studio.desktop.choices.size(), 1) << "no panel for a running machine";
}

TEST(Media, AnInstallerDecidesTheFirmwareUntilSomethingIsInstalled) {
    TestStudio studio({"new", "old", "away"}, [](auto& state) {
        // All three start with EFI, so a switch to legacy BIOS shows. The first disk is empty, the
        // second has content, and the third machine's folder is gone, so nothing can be told about
        // its disk.
        for (VMMachineSpec& machine : state.machines) machine.bootMode = VMBootMode::efi;
        Platform::Files::replace(state.machines[0].diskImagePath(), "");
        Platform::Files::replace(state.machines[1].diskImagePath(), "a system");
        QDir(state.machines[2].bundlePath).removeRecursively();
    });
    const QTemporaryDir folder;
    const QString disc = folder.filePath("tools.img");
    // 4 bytes of code, 506 zeros and the 2-byte boot signature make one sector of 512 bytes.
    Platform::Files::replace(disc, "code" + QByteArray(506, 0) + "\x55\xaa"); // for a BIOS
    for (int i : {0, 1, 2}) {
        studio.desktop.choices = {{disc}};
        await(studio->pickISOForMachine(studio.id(i)));
        EXPECT_EQ(studio->machine(studio.id(i))->hasLegacyBIOS(), i == 0);
    }
}

TEST(Media, SavedMemoryGoesOnlyForAnImageThatWasChosen) {
    TestStudio studio({"web"},
                      [](auto& state) { Platform::Files::replace(state.machines[0].savedStatePath(), "memory"); });
    // The answer is queued although no choice is: a question asked before the panel would find it
    // and drop the memory.
    studio.desktop.buttons = {"Discard Saved RAM & Continue"};
    EXPECT_THROW(await(studio->pickISOForMachine(studio.id())), Declined); // the panel is dismissed
    await(studio->hostIsKnown());
    EXPECT_THROW(await(studio->disks().importAndConvertExternalDisk(studio.id())), Declined);
    EXPECT_TRUE(studio.desktop.alerts.isEmpty());
    EXPECT_TRUE(studio.machine().hasHibernatedState());

    studio.desktop.choices = {{"/images/disk.img"}};
    await(studio->pickISOForMachine(studio.id()));
    EXPECT_FALSE(studio.machine().hasHibernatedState());
    ASSERT_EQ(studio.desktop.alerts.size(), 1);
    // The cancelling button is also the default, so pressing Enter keeps the memory.
    const auto cancel = studio.desktop.alerts[0].buttons.last();
    EXPECT_TRUE(cancel.cancels && cancel.isDefault);
}

TEST(Media, AFolderIsSharedOnce) {
    TestStudio studio({"web"});
    studio.desktop.choices = {{"/a"}, {"/b"}, {"/a"}};
    for (int i = 0; i < 3; ++i) studio.request(studio->addSharedFolder(studio.id()));
    const auto folders = studio->machine(studio.id())->sharedFolders;
    ASSERT_EQ(folders.size(), 2);
    studio->removeSharedFolder(folders[0].id, studio.id());
    ASSERT_EQ(studio->machine(studio.id())->sharedFolders.size(), 1);
    EXPECT_EQ(studio->machine(studio.id())->sharedFolders[0].id, folders[1].id);
}

TEST(Media, ASetUpGuestsPasswordStaysUnwrittenWhenItsSeedGoes) {
    TestStudio studio({"Web"});
    studio->updateMachine(studio.id(), [](VMMachineSpec& machine) {
        machine.cloudInit = {.username = "me", .password = "secret"};
        machine.cloudInitSeedISOPath = "/seed.iso";
    });
    studio.request(studio->images().detachCloudInitISO(studio.id()));
    EXPECT_FALSE(studio.machine().cloudInitSeedISOPath);
    // Flushing comes first because load reads what is stored, not the record in memory.
    studio.store.flush();
    EXPECT_EQ(studio.store.load().machines[0].cloudInit->password, "");
}
