#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Tasks.h"
#include "Tests/Support/Await.h"
#include <gtest/gtest.h>

static QCoro::Task<QByteArray> readInBackground(QString path) {
    co_return co_await Platform::inBackground(Platform::Files::read, path);
}

TEST(InBackground, WhoAwaitsGetsTheVeryException) {
    EXPECT_THROW(await(readInBackground("/nowhere")), Platform::Files::Error);
    EXPECT_FALSE(await(readInBackground("/proc/self/status")).isEmpty());
}
