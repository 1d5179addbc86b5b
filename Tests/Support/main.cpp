#include "Platform/Foundation/Callbacks.h"
#include "Tests/Support/OwnHome.h"
#include <gtest/gtest.h>

#ifdef QT_WIDGETS_LIB
using Application = QApplication;
#else
using Application = QCoreApplication;
#endif

// What a test starts of its own program runs whatever its filter names, and no share of that.
struct OwnProcessesShareNothing : testing::Environment {
    void SetUp() override {
        for (const char* variable : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) qunsetenv(variable);
    }
};

int main(int argc, char** argv) {
    // Debian 13 keeps /tmp in memory, and who starts a machine with less than 8 GB of room is asked first.
    if (!qEnvironmentVariableIsSet("TMPDIR")) qputenv("TMPDIR", "/var/tmp");
    const QTemporaryDir home;
    moveHomeTo(home);
    Platform::Guarded<Application> application(argc, argv);
    const auto failures = Platform::callbackHasFailed.subscribe(
        [](const QString& problem) { ADD_FAILURE() << "In a callback: " << qPrintable(problem); });
    testing::InitGoogleTest(&argc, argv);
    testing::AddGlobalTestEnvironment(new OwnProcessesShareNothing); // after the tests were chosen
    return RUN_ALL_TESTS();
}
