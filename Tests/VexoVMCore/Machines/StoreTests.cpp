/*
 * Runs VMStore against real files in a temporary folder and checks what reaches the disk, what a
 * later load makes of it, and what happens when a file is damaged, foreign, copied by hand, put
 * back from outside or cut short by a kill. The tests on the inventory share the Store fixture,
 * which names the folder and the file without creating them. They often save through one VMStore
 * and load through a fresh one, so that the file is judged and not what an object remembers. Two
 * calls write: save() at once, throwing on failure, and persist() later through the event loop,
 * reporting through a callback.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/FailingLook.h"
#include "Tests/Support/Keyring.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QDirIterator>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

using namespace Qt::StringLiterals;
using Platform::Files::read;

namespace {

// Names start at "Machine 0" on each call, so two states share names while their machines differ.
// The test of the earlier version's file needs that clash.
VMStore::PersistedState someState(int machines = 1) {
    VMStore::PersistedState state;
    for (int i = 0; i < machines; ++i) {
        auto spec = VMMachineSpec::forGuest(VMGuestOS::linux);
        spec.name = u"Machine %1"_s.arg(i);
        state.machines.append(spec);
    }
    return state;
}

struct Store : testing::Test {
    QTemporaryDir parent;
    // Two levels that don't exist yet, so a test can see whether loading creates them, or block
    // the way with a file called "a". Both paths build on members declared above them, so the
    // order of declaration matters.
    QString folder = parent.path() + u"/a/b"_s;
    QString file = folder + u"/vm-inventory.json"_s;
    // QDir leaves out folders and hidden files here and sorts by name, which the comparisons with
    // a whole list rely on.
    QStringList files() { return QDir(folder).entryList(QDir::Files); }
    void write(const QByteArray& bytes) {
        Platform::Files::makeFolder(folder);
        Platform::Files::replace(file, bytes);
    }
};

TEST_F(Store, KeepsTheStateForItsOwnerAlone) {
    VMStore store(folder);
    EXPECT_EQ(store.load(), VMStore::PersistedState());
    // Looking alone must not create the folder; the first save does.
    EXPECT_FALSE(QFileInfo::exists(folder));
    const auto state = someState(3);
    store.save(state);
    EXPECT_EQ(VMStore(folder).load(), state);
    // Qt keeps permissions as one hex digit per class, group and others lowest. A file of mode
    // 0644 gives 0x6644, and the mask leaves 0x044; mode 0600 leaves 0.
    EXPECT_EQ(QFile::permissions(file) & 0x077, 0);
    EXPECT_EQ(QFile::permissions(folder) & 0x077, 0);
}

// Homes may lie in the network.
TEST_F(Store, TakesAListThatTheDriveCantTellOfForNoEmptyOne) {
    VMStore store(folder);
    store.save(someState());
    const FailingLook look(file);
    store.load();
    // A failed look is no proof of an empty list. If save() went ahead after it, the machine that
    // is still in the file would be overwritten.
    EXPECT_TRUE(store.loadProblem());
    EXPECT_THROW(store.save(someState(2)), Platform::Files::Error);
}

TEST_F(Store, KeepsADamagedFileBeforeItWritesANewOne) {
    // An object where a list belongs, a root of the wrong kind, and text that breaks off.
    for (const QByteArray& damaged :
         {QByteArray("{\"machines\": {\"a\": 1}}"), QByteArray("[]"), QByteArray("{\"machines\": [")}) {
        write(damaged);
        VMStore store(folder);
        EXPECT_EQ(store.load(), VMStore::PersistedState());
        EXPECT_TRUE(store.loadProblem().value_or(QString()).startsWith(file));
        EXPECT_EQ(read(file), damaged);
        QString kept;
        store.onDamagedFileKept = [&](const QString& path) { kept = path; };
        // Saving what load() returned is no change, so the damaged file stays where it is.
        store.save(store.load());
        EXPECT_EQ(read(file), damaged) << "nothing has changed yet";
        // The first real change sets the damaged file aside. The second must not do so again with
        // the good file that has just been written.
        store.save(someState());
        store.save(someState(2));
        // Lets a notice that was queued arrive before `kept` is read.
        QCoreApplication::processEvents();
        ASSERT_FALSE(kept.isEmpty());
        EXPECT_EQ(read(kept), damaged);
        EXPECT_EQ(store.load().machines.size(), 2);
    }
    // Three kept files and the inventory. The rounds follow each other within moments, so the kept
    // files need distinct names even then.
    EXPECT_EQ(files().size(), 4);
}

// Every case that a file may hold, as this version and those before have written it: renaming one in the code would
// lose what people have stored. Never change what stands in that file; a new case is added.
TEST(Inventory, EveryStoredCaseLoadsForEver) {
    const QJsonArray inventories =
        Json::parse(read(inCheckout(u"Tests/VexoVMCore/Machines/EveryStoredCase.json"_s))).toArray();
    QSet<QString> stored;
    // Flattens a record to strings such as "guestOS linux". Values that aren't strings leave the
    // key and a space, which matches no case.
    const auto note = [&](const QJsonObject& record) {
        for (auto it = record.begin(); it != record.end(); ++it) stored.insert(it.key() + u' ' + it->toString());
    };
    for (const QJsonValue inventory : inventories) {
        EXPECT_NO_THROW(Json::decode<VMStore::PersistedState>(inventory));
        for (const QJsonValue machine : inventory[u"machines"].toArray()) note(machine.toObject());
        note(inventory[u"settings"].toObject());
        note(inventory[u"settings"][u"aiConfig"].toObject());
    }
    // The second argument merely tells the compiler which enum is meant; its value is ignored. A
    // case that is added or renamed without an entry in the stored list fails here.
    const auto expectAll = [&]<class E>(const QString& key, E) {
        for (E value : Platform::allCases<E>())
            EXPECT_TRUE(stored.contains(key + u' ' + Json::encode(value).toString()))
                << Platform::rawValue(value).toStdString();
    };
    const VMMachineSpec machine;
    const VexoVMSettings settings;
    expectAll(u"guestOS"_s, machine.guestOS);
    expectAll(u"architecture"_s, machine.architecture);
    expectAll(u"bootMode"_s, machine.bootMode);
    expectAll(u"networkMode"_s, machine.networkMode);
    expectAll(u"storageBus"_s, machine.storageBus);
    expectAll(u"diskIOProfile"_s, machine.diskIOProfile);
    expectAll(u"networkConditionProfile"_s, machine.networkConditionProfile);
    expectAll(u"consoleCloseBehavior"_s, settings.consoleCloseBehavior);
    expectAll(u"appQuitBehavior"_s, settings.appQuitBehavior);
    expectAll(u"torBridgeMode"_s, settings.torBridgeMode);
    expectAll(u"provider"_s, settings.aiConfig.provider);
}

TEST_F(Store, WhatAnotherVersionHasWrittenHidesNothingElse) {
    QJsonObject json = Json::encode(someState(3)).toObject();
    QJsonArray machines = json[u"machines"].toArray();
    // One machine with an unknown guest and one with an unknown bus: the first can't be shown at
    // all, the second can with a default in that field.
    QJsonObject strange = machines[1].toObject(), odd = machines[2].toObject();
    strange[u"guestOS"] = u"haiku"_s;
    odd[u"storageBus"] = u"ufs"_s;
    machines[1] = strange;
    machines[2] = odd;
    json[u"machines"] = machines;
    json[u"settings"] = QJsonObject{{u"hideDockIcon"_s, true},
                                    {u"aiConfig"_s, QJsonObject{{u"provider"_s, u"another"_s}, {u"model"_s, u"m"_s}}}};
    write(Json::write(json));

    VMStore store(folder);
    auto state = store.load();
    EXPECT_FALSE(store.loadProblem());
    // The guest, the bus and the AI configuration.
    EXPECT_EQ(store.unreadParts().size(), 3);
    ASSERT_EQ(state.machines.size(), 2);
    // Index 1 is the third machine of the file, as the one with the unknown guest has dropped out.
    EXPECT_EQ(state.machines[1].storageBus, VMStorageBusType::virtioBlock);
    EXPECT_TRUE(state.settings.hideDockIcon);
    // The AI configuration falls back as a whole: the readable model isn't combined with a default
    // provider.
    EXPECT_EQ(state.settings.aiConfig, VexoVMSettings().aiConfig);

    state.machines[0].name = u"New name"_s;
    store.save(state);
    const QJsonValue saved = Json::parse(read(file));
    // Saving puts back what couldn't be read: the hidden machine returns to the list, though no
    // longer at index 1, and the unknown bus and provider keep their stored words because nobody
    // has changed those fields.
    EXPECT_EQ(saved[u"machines"].toArray().size(), 3);
    EXPECT_TRUE(saved[u"machines"].toArray().contains(strange));
    EXPECT_EQ(saved[u"machines"][1][u"storageBus"], u"ufs"_s);
    EXPECT_EQ(saved[u"settings"][u"aiConfig"][u"provider"], u"another"_s);
    EXPECT_EQ(VMStore(folder).load(), state);
}

// An earlier version refuses a file with one value that it doesn't know, moves it aside and begins anew.
TEST_F(Store, MachinesThatAnEarlierVersionLostSightOfComeBack) {
    // Gives the machines a folder and a disk image, since a machine whose disk is gone isn't
    // brought back.
    const auto withDisks = [&](VMStore::PersistedState state) {
        for (VMMachineSpec& machine : state.machines) {
            machine.bundlePath = parent.filePath(machine.id.toString(QUuid::Id128));
            Platform::Files::makeFolder(machine.bundlePath);
            Platform::Files::replace(machine.diskImagePath(), "disk");
        }
        return state;
    };
    auto before = withDisks(someState(3));
    const auto since = withDisks(someState(1)); // made there, with a name of before
    before.stacks.append({.id = QUuid::createUuid(), .name = u"Lab"_s, .machineIDs = {before.machines[0].id}});
    before.stacks[0].createdAt = before.machines[0].createdAt;
    QDir(before.machines[2].bundlePath).removeRecursively(); // deleted there
    VMStore(folder).save(before);
    // Stands in for the earlier version, which moves the refused file aside under such a name.
    ASSERT_TRUE(QFile::rename(file, folder + u"/vm-inventory damaged 2026-12-27 12-00-00.json"_s));
    VMStore store(folder);
    // Two of three: the last one's folder was removed above.
    EXPECT_EQ(store.load().machines.size(), 2);
    EXPECT_EQ(store.load().stacks, before.stacks);
    VMStore(folder).save(since);
    // The second launch must find the same three machines and not add the recovered ones again.
    // The current list comes first, and the recovered "Machine 0" becomes "Machine 0 2" because
    // its name is taken.
    for (int launch = 0; launch < 2; ++launch) {
        const auto machines = store.load().machines;
        ASSERT_EQ(machines.size(), 3);
        EXPECT_EQ(std::tuple(machines[1].id, machines[2].id), std::tuple(before.machines[0].id, before.machines[1].id));
        EXPECT_EQ(std::tuple(machines[0].name, machines[1].name), std::tuple(u"Machine 0"_s, u"Machine 0 2"_s));
        EXPECT_FALSE(store.keepsDamagedFile()) << "nothing else is in there";
        // Saves the machines without the stacks, which counts as deleting the stacks.
        store.save({.machines = machines});
    }
    EXPECT_TRUE(store.load().stacks.isEmpty()) << "deleted since";
    QDir(before.machines[0].bundlePath).removeRecursively();
    store.save(since);
    // The machine in `since` and before.machines[1], whose disk still exists although the saved
    // list leaves it out. before.machines[0] has lost its disk and stays away.
    EXPECT_EQ(store.load().machines.size(), 2) << "who deletes one has deleted it";
}

// Somebody has copied a machine's folder, and its entry with another name and path.
TEST_F(Store, AnEntryThatWasCopiedByHandIsAMachineOfItsOwn) {
    QJsonObject json = Json::encode(someState()).toObject();
    QJsonArray machines = json[u"machines"].toArray();
    QJsonObject original = machines[0].toObject(), copy = original;
    // A key this version doesn't know has to survive the save, which the comparison of the whole
    // entry below checks.
    original[u"newKey"] = 1;
    copy[u"name"] = u"Copy"_s;
    copy[u"notes"] = u"its own"_s;
    copy[u"isoInstallerPath"] = u"/its.iso"_s;
    // A word that can't be read must not cost the copy its place in the list.
    copy[u"networkMode"] = u"misspelt"_s;
    json[u"machines"] = QJsonArray{original, copy};
    write(Json::write(json));

    VMStore store(folder);
    const auto state = store.load();
    ASSERT_EQ(state.machines.size(), 2);
    EXPECT_EQ(Json::encode(state.machines[0].id), original[u"id"]);
    // Both entries carry the same id and MAC address in the file. The first keeps them and the
    // second gets new ones, or two machines would answer to one identity.
    EXPECT_NE(state.machines[1].id, state.machines[0].id);
    EXPECT_NE(state.machines[1].macAddress, state.machines[0].macAddress);
    EXPECT_EQ(state.machines[1].notes, u"its own"_s);
    store.save(state);
    EXPECT_EQ(Json::parse(read(file))[u"machines"][0], original);
    // The new id has to be stored, or the copy would be another machine at the next load.
    EXPECT_EQ(VMStore(folder).load(), state);
}

TEST_F(Store, ABurstOfChangesIsWrittenOnceAndTheLastWins) {
    VMStore store(folder);
    const auto last = someState(5);
    for (int i = 0; i < 100; ++i) store.persist(someState(2));
    store.persist(last);
    // persist() has written nothing by the time it returns; the file appears once the event loop
    // runs.
    EXPECT_FALSE(QFileInfo::exists(file));
    EXPECT_TRUE(eventually([&] { return QFileInfo::exists(file); }));
    EXPECT_EQ(store.load(), last);

    store.persist(someState(1));
    // Writes what is pending without waiting for the event loop.
    store.flush();
    EXPECT_EQ(store.load().machines.size(), 1);

    store.persist(someState(2));
    EXPECT_TRUE(await(store.written()));
    EXPECT_EQ(store.load().machines.size(), 2);
}

TEST_F(Store, ReportsAFailedSave) {
    Platform::Files::makeFolder(parent.path());
    // A plain file where a folder is needed makes creating the path fail.
    Platform::Files::replace(parent.path() + u"/a"_s, "in the way");
    VMStore store(folder);
    EXPECT_THROW(store.save(someState()), Platform::Error);
    QString problem;
    store.onSaveFailed = [&](const QString& text) { problem = text; };
    store.persist(someState());
    EXPECT_TRUE(eventually([&] { return !problem.isEmpty(); }));
    EXPECT_FALSE(await(store.written())) << "nothing new to write, but the last state isn't on the disk";

    QFile::remove(parent.path() + u"/a"_s);
    // The store tries again by itself; no further persist() follows the failure.
    EXPECT_TRUE(eventually([&] { return QFileInfo::exists(file); })) << "unasked, once it can be";
    EXPECT_EQ(store.load().machines.size(), 1);
}

TEST_F(Store, AnInventoryThatTurnsUpLaterIsTheNextLaunchs) {
    const auto theirs = someState(3);
    for (const bool hadOne : {false, true}) { // its drive was away, or a backup is put in its place
        QDir(folder).removeRecursively();
        if (hadOne) VMStore(folder).save(someState());
        VMStore store(folder);
        int told = 0;
        store.onRestored = [&] { ++told; };
        const auto loaded = store.load();
        // Written past the store, as if from outside while it runs.
        write(Json::write(theirs));
        store.lookForRestored();
        EXPECT_TRUE(eventually([&] { return told == 1; }));
        // Must not overwrite the inventory that has turned up, although this store loaded
        // something else.
        store.save(loaded); // as quitting does
        auto own = someState(2);
        // The first of the two machines gets a disk and the second none, so just one is carried
        // over: 3 of theirs and 1 make the 4 below.
        own.machines[0].bundlePath = parent.filePath(u"own.vexovm"_s);
        Platform::Files::makeFolder(own.machines[0].bundlePath);
        Platform::Files::replace(own.machines[0].diskImagePath(), "disk");
        for (int change = 0; change < 2; ++change) store.save(own);
        // The restored inventory and one file for what was made here, which the second save
        // reuses.
        EXPECT_EQ(files().size(), 2);
        QCoreApplication::processEvents();
        EXPECT_EQ(told, 1);

        const auto next = VMStore(folder).load();
        ASSERT_EQ(next.machines.size(), 4);
        EXPECT_EQ(next.machines.first(3), theirs.machines);
        EXPECT_EQ(next.machines[3].id, own.machines[0].id) << "made here since";
    }
}

TEST_F(Store, StoresNoPasswordOnceTheSeedImageIsBuilt) {
    auto state = someState(2);
    for (auto& machine : state.machines) machine.cloudInit = {.username = u"u"_s, .password = u"secret"_s};
    // With a seed image the password has served its purpose. The machine without one still needs
    // it and keeps it.
    state.machines[1].cloudInitSeedISOPath = u"/seed.iso"_s;
    VMStore(folder).save(state);
    const auto stored = VMStore(folder).load();
    EXPECT_EQ(stored.machines[0].cloudInit->password, u"secret"_s);
    EXPECT_EQ(stored.machines[1].cloudInit->password, QString());
}

TEST_F(Store, KeepsAPIKeysInTheKeyring) {
    const auto openAI = VexoAIConfig::forProvider(VexoAIProvider::openAI);
    // Same provider but another address: the two keys must be stored apart, so that deleting one
    // leaves the other.
    const auto other = VexoAIConfig::forProvider(VexoAIProvider::openAI, u"https://other.example/v1/chat/completions"_s);
    Keyring keyring;
    // The keyring isn't running yet, and a key that can't be stored has to be reported, not
    // dropped silently.
    EXPECT_THROW(VMStore::saveAIAPIKey(u"lost"_s, openAI), VexoKeychainError);
    EXPECT_THROW(VMStore::deleteAIAPIKey(openAI), VexoKeychainError);
    keyring.start();
    VMStore::saveAIAPIKey(u" sk-1\n"_s, openAI);
    VMStore::saveAIAPIKey(u"sk-other"_s, other);
    EXPECT_EQ(VMStore::loadAIAPIKey(openAI), u"sk-1"_s);
    // Nothing is left after trimming, and saving an empty key removes the stored one.
    VMStore::saveAIAPIKey(u" \n"_s, openAI);
    EXPECT_FALSE(VMStore::hasSavedAIAPIKey(openAI));
    EXPECT_TRUE(VMStore::hasSavedAIAPIKey(other));
    VMStore::deleteAIAPIKey(other);
    EXPECT_FALSE(VMStore::hasSavedAIAPIKey(other));

    // Whoever only looks at the settings isn't asked for the keyring's password.
    VMStore::saveAIAPIKey(u"sk-2"_s, openAI);
    VexoProcessRunner::run(u"/usr/bin/secret-tool"_s, {u"lock"_s});
    EXPECT_TRUE(VMStore::hasSavedAIAPIKey(openAI));
    EXPECT_FALSE(VMStore::loadAIAPIKey(openAI));
}

TEST_F(Store, AKilledProcessLeavesAWholeFile) {
    VMStore(folder).save(someState(40));
    // A fixed seed gives the same sequence of pauses on each run.
    QRandomGenerator random(1);
    for (int round = 0; round < 40; ++round) {
        const pid_t child = fork();
        if (child == 0) {
            VMStore store(folder);
            // Holds 20 to 49 machines, so fewer than 20 after a kill would mean a loss. The loop
            // has no end: the child must not return into the test runner.
            for (int i = 1;; ++i) store.save(someState(20 + i % 30));
        }
        usleep(random.bounded(1000, 30'000));
        kill(child, SIGKILL);
        // Makes sure that the child is gone before the file is read.
        waitpid(child, nullptr, 0);
        VMStore store(folder);
        EXPECT_GE(store.load().machines.size(), 20);
        // The text is built only if the check fails, so the empty optional isn't dereferenced.
        EXPECT_FALSE(store.loadProblem()) << store.loadProblem()->toStdString();
    }
    VMStore(folder).save(someState());
    // One more save, and nothing that the killed children left half written is listed.
    EXPECT_EQ(files(), QStringList(u"vm-inventory.json"_s));
}

TEST_F(Store, LeavesTheUsersCopiesAndLinksAlone) {
    VMStore(folder).save(someState());
    const QString path = folder + u"/vm-inventory.json"_s, elsewhere = parent.filePath(u"machines.json"_s);
    QFile::copy(path, path + u".backup"_s);
    QFile::rename(path, elsewhere);
    QFile::link(elsewhere, path);

    VMStore store(folder);
    EXPECT_EQ(store.load().machines.size(), 1);
    // Has to write through the link. Replacing the link by a file would leave one machine in the
    // file it points to.
    store.save(someState(2));
    EXPECT_EQ(files(), (QStringList{u"vm-inventory.json"_s, u"vm-inventory.json.backup"_s}));
    EXPECT_EQ(Json::read<VMStore::PersistedState>(read(elsewhere)).machines.size(), 2);
}

} // namespace
