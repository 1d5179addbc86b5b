// Whatever starts and ends the program, its guests keep what they were at.
#include "Tests/Support/Command.h"
#include "Tests/Support/GuestPeers.h"
#include "Tests/VexoVM/App/SessionManager.h"
#include "Tests/VexoVM/App/TheProgram.h"
#include "Tests/VexoVMCore/Runtime/Machine.h"
#include "VexoVMCore/Machines/VMStore.h"

namespace {

struct Ending : testing::Test {
    const Machine machine;
    std::optional<ChildProcess> program;

    Ending() {
        VMStore::PersistedState state;
        state.settings.localDomainGatewayPort = freePort();
        state.settings.autoSyncSSHConfig = false; // a start would wait for its name, and the guest has no such server
        state.machines = {machine.spec};
        VMStore().save(state);
    }
    void TearDown() override {
        program->signal(SIGKILL); // it could still write over the next inventory
        EXPECT_TRUE(eventually([&] { return !program->isRunning(); }));
    }
    virtual bool isUp() { // else the next start would be the studio
        QFile lock(VMStore::defaultDirectory() + "/lock");
        return lock.open(QFile::ReadOnly) && lock.readAll().contains(QByteArray::number(program->pid()));
    }
    void start(const ChildProcess::Options& options) {
        program.emplace(options);
        ASSERT_TRUE(eventually([&] { return isUp(); }, patience));
        ASSERT_TRUE(runCommand(theProgram().program, {"--yes", "vexovm://start?name=Tiny&headless=1"}).ok);
    }
    void expectHibernation() {
        EXPECT_TRUE(eventually([&] { return !program->isRunning(); }, patience));
        EXPECT_TRUE(QFile::exists(machine.spec.savedStatePath()));
    }
};

// A launcher that ignores its children's ends and holds signals back, closed streams, and a log that is no longer read,
// as after Ctrl+C in "VexoVM --headless | tee log".
TEST_F(Ending, BySignalWhateverTheStarterHasLeftBehind) {
    ChildProcess::Options options = theProgram();
    options.arguments = {"-c", "exec env --ignore-signal=CHLD --block-signal=TERM " + options.program +
                                   " --headless <&- 2> >(head -n 1)"};
    options.program = "/bin/bash";
    ASSERT_NO_FATAL_FAILURE(start(options));
    program->signal(SIGTERM);
    expectHibernation();
}

// As when the desktop crashes, or ends without asking its programs.
TEST_F(Ending, OfTheXServer) {
    TestDesktop desktop;
    ASSERT_NO_FATAL_FAILURE(start(theProgram()));
    desktop.crash();
    expectHibernation();
}

struct InASession : Ending {
    const TestDesktop desktop;
    SessionManager manager;

    void SetUp() override {
        ChildProcess::Options options = theProgram();
        options.arguments = {"--background"};
        options.environment = {{"SESSION_MANAGER", manager.address()}};
        ASSERT_NO_FATAL_FAILURE(start(options));
    }
    bool isUp() override { return manager.hasProgram() && Ending::isUp(); }
    bool endsWithin(int seconds) {
        return eventually([&] { return manager.serve(), !program->isRunning(); }, seconds);
    }
};

// Xfce's "Save Session".
TEST_F(InASession, ThatIsOnlySavedTheProgramGoesOn) {
    manager.save();
    EXPECT_FALSE(endsWithin(10));
}

TEST_F(InASession, ThatEndsGuestsAreHibernated) {
    manager.logOut();
    EXPECT_TRUE(endsWithin(patience));
    expectHibernation();
}

// Xfce's "Quit Program".
TEST_F(InASession, WhoseManagerEndsTheProgramGuestsAreHibernated) {
    manager.end();
    EXPECT_TRUE(endsWithin(patience));
    expectHibernation();
}

} // namespace
