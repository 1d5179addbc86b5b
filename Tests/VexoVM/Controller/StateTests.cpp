/*
 * Checks what the studio's view model reports about its machines and what it keeps of them: run
 * states and totals, selection, search, edits, a damaged inventory and files on the disk. The
 * tests change the state through the view model, a reported run state or the files themselves,
 * then read the answers back. Whatever is found by looking at the disk arrives later, so those
 * checks wait with eventually(). Edits are read back through a second store on the same folder.
 */
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

namespace {

TEST(State, KnowsWhatRuns) {
    TestStudio studio({"web", "db", "ci"});
    const auto memory = studio.machine().memoryGB;
    // Besides the state, each row says whether the machine counts as running, and so towards the
    // memory in use, and whether it's active. Saving, stopping and installing are active without
    // counting. One machine is reported on at a time, so true and false compare as the totals 1
    // and 0.
    for (const auto& [state, counts, active] : {std::tuple{VMRunState::starting, true, true},
                                                {VMRunState::running, true, true},
                                                {VMRunState::paused, true, true},
                                                {VMRunState::savingState, false, true},
                                                {VMRunState::stopping, false, true},
                                                {VMRunState::installing, false, true},
                                                {VMRunState::error, false, false},
                                                {VMRunState::hibernated, false, false},
                                                {VMRunState::stopped, false, false}}) {
        studio.report(state);
        EXPECT_EQ(studio->runningCount(), counts) << int(state);
        EXPECT_EQ(studio->activeRunningMachines().size(), counts) << int(state);
        EXPECT_EQ(studio->allocatedRunningRAMGB(), counts ? memory : 0) << int(state);
        EXPECT_EQ(studio->activeMachines().size(), active) << int(state);
        EXPECT_EQ(studio->status(studio.id()).state, state);
    }
}

TEST(State, SelectsTheFirstMachineWhenTheChosenOneIsGone) {
    EXPECT_FALSE(TestStudio()->selectedMachine());
    TestStudio studio({"web", "db"});
    studio->selectedMachineID = studio.id(1);
    EXPECT_EQ(studio->selectedMachine()->name, "db");
    // An id that belongs to no machine, as is left behind when the chosen one is removed.
    studio->selectedMachineID = QUuid::createUuid();
    EXPECT_EQ(studio->selectedMachine()->name, "web");
}

TEST(State, FindsMachinesByWhatIsWrittenOnThem) {
    TestStudio studio({"web", "Web Server", "db"}, [](auto& state) {
        state.machines[2].guestOS = VMGuestOS::bsd;
        state.machines[2].distroLabel = "FreeBSD 14";
        state.machines[2].tags = {"Production", "Işıklı"};
        state.machines[1].notes = "the old one";
    });
    const auto search = [&](const QString& query) {
        studio->searchQuery = query;
        QStringList names;
        for (const auto& machine : studio->filteredMachines()) names += machine.name;
        return names.join(u'|');
    };
    EXPECT_EQ(search("  \n"), "web|Web Server|db");
    // Matches the guest system, which the third machine doesn't share, and ignores case and the
    // blanks around the query.
    EXPECT_EQ(search(" LINUX\n"), "web|Web Server");
    EXPECT_EQ(search("product"), "db");
    EXPECT_EQ(search("OLD ONE"), "Web Server");
    // Finds the tag Işıklı: the dotless ı and the ş have to be matched by a plain i and s.
    EXPECT_EQ(search("isikli"), "db");
    // The query is taken as one phrase. Both words match a machine, but none carries them side by
    // side.
    EXPECT_EQ(search("web db"), "");

    // No match gives an empty spec, whose name is empty.
    const auto find = [&](const QString& name) { return studio->findMachine(name).value_or(VMMachineSpec{}).name; };
    EXPECT_EQ(find("WEB"), "web");
    EXPECT_EQ(find("server"), "Web Server");
    EXPECT_EQ(find(studio.id(2).toString(QUuid::WithoutBraces).toUpper()), "db");
    EXPECT_EQ(find(QUuid::createUuid().toString()), "");
    // A part of a name finds its machine, as server does above, but not the other way round: this
    // text contains web and still finds nothing.
    EXPECT_EQ(find("web-server-2"), "");
}

TEST(State, ChangesTouchOnlyTheirFieldsAndReachTheDisk) {
    TestStudio studio({"web"});
    QStringList titles;
    studio->onUpdateConsoleTitle = [&](const VMMachineSpec& machine) { titles += machine.name; };
    // While the question stands, somebody else locks the machine.
    studio.desktop.whileAsking = [&] { studio->updateMachine(studio.id(), [](auto& m) { m.isLocked = true; }); };
    studio.desktop.buttons = {"Rename"};
    studio.desktop.fieldText = "  shop ";
    studio.request(studio->promptRenameMachine(studio.id()));
    studio.request(studio->updateMachineTagsAndNotes(studio.id(), "a, b", " first "));
    // The title changes once, for the new name without its blanks. The tags and notes don't touch
    // it.
    EXPECT_EQ(titles, QStringList("shop"));

    studio->cleanupBackgroundServicesBeforeExit();
    // A second store reads the folder afresh, so these values come from the disk and not from
    // memory.
    const auto stored = VMStore(studio.folder.filePath("App")).load().machines.first();
    EXPECT_EQ(stored.name, "shop");
    EXPECT_EQ(stored.notes, "first");
    EXPECT_EQ(stored.tags, QStringList({"a", "b"}));
    // The lock was set while the rename question was open. It survives only if the rename changes
    // the name in the current record, rather than putting back a copy from before the question.
    EXPECT_TRUE(stored.isLocked);

    EXPECT_FALSE(studio.request(studio->renameMachine(studio.id(), " \n")));
    EXPECT_EQ(studio.error(), "VM name cannot be empty.");
    EXPECT_EQ(studio.machine().name, "shop");
}

TEST(State, SaysWhenTheInventoryIsDamaged) {
    TestStudio studio;
    // The first view model goes before the file is damaged, so it can't write over it.
    studio.studio.reset();
    QFile file(studio.folder.filePath("App/vm-inventory.json"));
    // JSON that breaks off, in place of the whole inventory.
    ASSERT_TRUE(file.open(QFile::WriteOnly) && file.write("{\"machines\": 7"));
    file.close();
    VMStudioViewModel again(studio.store, studio.desktop);
    EXPECT_TRUE(TestStudio::latest(again, true).text.contains("can't be read"));
    // A change after the failed reading makes the store write a new inventory. The damaged one
    // must not be lost by that, and the message says where it's kept.
    again.settings.change([](VexoVMSettings& settings) { settings.showMenuBarItem = false; });
    again.persist();
    studio.store.flush();
    EXPECT_TRUE(eventually([&] { return TestStudio::latest(again, true).text.contains("is kept at"); }));
}

TEST(State, KnowsWhatLiesOnTheDisk) {
    TestStudio studio({"web", "db"}, [](auto& state) {
        const auto write = [](const QString& path, qint64 size) {
            QDir().mkpath(QFileInfo(path).path());
            QFile file(path);
            ASSERT_TRUE(file.open(QFile::ReadWrite) && file.write(QByteArray(size, 'x')) == size);
        };
        // Filled with real bytes, since a sparse file would hardly occupy any space and the check
        // for at least 1 MiB allocated would fail.
        write(state.machines[0].diskImagePath(), 1 << 20);
        write(state.machines[1].savedStatePath(), 10);
        for (const char* name : {"b.iso", "A.ISO", "C.qcow2", ".hidden.iso", "x.vmdk"})
            write(state.settings.imagesCacheDirectory + '/' + name, 10);
        state.machines[0].diskSizeGB = state.machines[1].diskSizeGB = 32;
        state.machines[1].extraDisks = {{.filename = "data.img", .sizeGB = 100}};
    });
    ASSERT_TRUE(eventually([&] { return studio->runStates.hasSavedMemory(studio.id(1)); }));
    EXPECT_EQ(studio->status(studio.id(1)).state, VMRunState::hibernated);
    EXPECT_GE(studio->allocatedDiskBytes(studio.id(0)), 1 << 20);
    EXPECT_EQ(studio->totalActualAPFSDiskBytes(),
              studio->allocatedDiskBytes(studio.id(0)) + studio->allocatedDiskBytes(studio.id(1)));
    // The sizes as configured, whatever the files occupy: 32 + 32 + 100 for the extra disk.
    EXPECT_EQ(studio->totalLogicalSparseDiskGB(), 164);
    // Three of the five files count. The hidden one and the vmdk are left out.
    ASSERT_TRUE(eventually([&] { return studio->images().cachedImages->size() == 3; }));
    EXPECT_TRUE((*studio->images().cachedImages)[0].path.endsWith("A.ISO"));
    // The order fits plain character codes, where capitals come first: A is 65, C is 67 and b is
    // 98.
    EXPECT_TRUE((*studio->images().cachedImages)[2].path.endsWith("b.iso"));

    QFile::remove(studio.machine(1).savedStatePath());
    // The saved memory is looked up from a cache, so the removed file is noticed after a refresh,
    // whose result is awaited.
    studio->refreshDiskAndHibernationCache();
    ASSERT_TRUE(eventually([&] { return !studio->runStates.hasSavedMemory(studio.id(1)); }));
    EXPECT_EQ(studio->status(studio.id(1)).state, VMRunState::stopped);
}

} // namespace
