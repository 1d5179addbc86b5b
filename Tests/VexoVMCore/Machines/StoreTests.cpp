#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/Keyring.h"
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QDirIterator>
#include <QTemporaryDir>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

using namespace Qt::StringLiterals;
using Platform::Files::read;

namespace {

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
    QString folder = parent.path() + u"/a/b"_s;
    QString file = folder + u"/vm-inventory.json"_s;
    QStringList files() { return QDir(folder).entryList(QDir::Files); }
    void write(const QByteArray& bytes) {
        Platform::Files::makeFolder(folder);
        Platform::Files::replace(file, bytes);
    }
};

TEST_F(Store, KeepsTheStateForItsOwnerAlone) {
    VMStore store(folder);
    EXPECT_EQ(store.load(), VMStore::PersistedState());
    EXPECT_FALSE(QFileInfo::exists(folder));
    const auto state = someState(3);
    store.save(state);
    EXPECT_EQ(VMStore(folder).load(), state);
    EXPECT_EQ(QFile::permissions(file) & 0x077, 0);
    EXPECT_EQ(QFile::permissions(folder) & 0x077, 0);
}

TEST_F(Store, KeepsADamagedFileBeforeItWritesANewOne) {
    for (const QByteArray& damaged :
         {QByteArray("{\"machines\": [{\"name\": \"no more\"}]}"), QByteArray("[]"), QByteArray("{\"machines\": [")}) {
        write(damaged);
        VMStore store(folder);
        EXPECT_EQ(store.load(), VMStore::PersistedState());
        EXPECT_TRUE(store.loadProblem().value_or(QString()).startsWith(file));
        EXPECT_EQ(read(file), damaged);
        QString kept;
        store.onDamagedFileKept = [&](const QString& path) { kept = path; };
        store.save(store.load());
        EXPECT_EQ(read(file), damaged) << "nothing has changed yet";
        store.save(someState());
        store.save(someState(2));
        QCoreApplication::processEvents();
        ASSERT_FALSE(kept.isEmpty());
        EXPECT_EQ(read(kept), damaged);
        EXPECT_EQ(store.load().machines.size(), 2);
    }
    EXPECT_EQ(files().size(), 4);
}

TEST_F(Store, ABurstOfChangesIsWrittenOnceAndTheLastWins) {
    VMStore store(folder);
    const auto last = someState(5);
    for (int i = 0; i < 100; ++i) store.persist(someState(2));
    store.persist(last);
    EXPECT_FALSE(QFileInfo::exists(file));
    EXPECT_TRUE(eventually([&] { return QFileInfo::exists(file); }));
    EXPECT_EQ(store.load(), last);

    store.persist(someState(1));
    store.flush();
    EXPECT_EQ(store.load().machines.size(), 1);

    store.persist(someState(2));
    EXPECT_TRUE(await(store.written()));
    EXPECT_EQ(store.load().machines.size(), 2);
}

TEST_F(Store, ReportsAFailedSave) {
    Platform::Files::makeFolder(parent.path());
    Platform::Files::replace(parent.path() + u"/a"_s, "in the way");
    VMStore store(folder);
    EXPECT_THROW(store.save(someState()), Platform::Error);
    QString problem;
    store.onSaveFailed = [&](const QString& text) { problem = text; };
    store.persist(someState());
    EXPECT_TRUE(eventually([&] { return !problem.isEmpty(); }));
    EXPECT_FALSE(await(store.written())) << "nothing new to write, but the last state isn't on the disk";

    QFile::remove(parent.path() + u"/a"_s);
    EXPECT_TRUE(eventually([&] { return QFileInfo::exists(file); })) << "unasked, once it can be";
    EXPECT_EQ(store.load().machines.size(), 1);
}

TEST_F(Store, AnInventoryThatTurnsUpLaterIsNotWrittenOver) {
    const QByteArray theirs = Json::write(someState(3));
    for (const bool hadOne : {false, true}) { // its drive was away, or a backup is put in its place
        QDir(folder).removeRecursively();
        if (hadOne) VMStore(folder).save(someState());
        VMStore store(folder);
        QString kept;
        store.onDamagedFileKept = [&](const QString& path) { kept = path; };
        const auto loaded = store.load();
        write(theirs);
        store.save(loaded); // as quitting does
        EXPECT_EQ(read(file), theirs);

        store.save(someState(2));
        store.save(someState(2));
        ASSERT_TRUE(eventually([&] { return !kept.isEmpty(); }));
        EXPECT_EQ(read(kept), theirs);
        EXPECT_EQ(files().size(), 2);
    }
}

TEST_F(Store, StoresNoPasswordOnceTheSeedImageIsBuilt) {
    auto state = someState(2);
    for (auto& machine : state.machines) machine.cloudInit = {.username = u"u"_s, .password = u"secret"_s};
    state.machines[1].cloudInitSeedISOPath = u"/seed.iso"_s;
    VMStore(folder).save(state);
    const auto stored = VMStore(folder).load();
    EXPECT_EQ(stored.machines[0].cloudInit->password, u"secret"_s);
    EXPECT_EQ(stored.machines[1].cloudInit->password, QString());
}

TEST_F(Store, KeepsAPIKeysInTheKeyring) {
    using enum VexoAIProvider;
    Keyring keyring;
    EXPECT_THROW(VMStore::saveAIAPIKey(u"lost"_s, openAI), VexoKeychainError);
    EXPECT_THROW(VMStore::deleteAIAPIKey(openAI), VexoKeychainError);
    keyring.start();
    VMStore::saveAIAPIKey(u" sk-1\n"_s, openAI);
    VMStore::saveAIAPIKey(u"other"_s, ollamaLocal);
    EXPECT_EQ(VMStore::loadAIAPIKey(openAI), u"sk-1"_s);
    VMStore::saveAIAPIKey(u" \n"_s, openAI);
    EXPECT_FALSE(VMStore::hasSavedAIAPIKey(openAI));
    EXPECT_TRUE(VMStore::hasSavedAIAPIKey(ollamaLocal));
    VMStore::deleteAIAPIKey(ollamaLocal);
    EXPECT_FALSE(VMStore::hasSavedAIAPIKey(ollamaLocal));
}

TEST_F(Store, AKilledProcessLeavesAWholeFile) {
    VMStore(folder).save(someState(40));
    QRandomGenerator random(1);
    for (int round = 0; round < 40; ++round) {
        const pid_t child = fork();
        if (child == 0) {
            VMStore store(folder);
            for (int i = 1;; ++i) store.save(someState(20 + i % 30));
        }
        usleep(random.bounded(1000, 30'000));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        VMStore store(folder);
        EXPECT_GE(store.load().machines.size(), 20);
        EXPECT_FALSE(store.loadProblem()) << store.loadProblem()->toStdString();
    }
    VMStore(folder).save(someState());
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
    store.save(someState(2));
    EXPECT_EQ(files(), (QStringList{u"vm-inventory.json"_s, u"vm-inventory.json.backup"_s}));
    EXPECT_EQ(Json::read<VMStore::PersistedState>(read(elsewhere)).machines.size(), 2);
}

} // namespace
