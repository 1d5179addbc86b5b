#include "Platform/Desktop/SingleInstance.h"
#include "Tests/Support/Eventually.h"
#include <gtest/gtest.h>

TEST(SingleInstance, LaterStartsHandOverTheirArguments) {
    const QString name = QStringLiteral("single-instance-test");
    const QStringList arguments{QStringLiteral("/a b/disk.iso"), QStringLiteral("vexovm://start/ü?headless=1")};
    QStringList received;
    auto first = std::make_unique<Platform::SingleInstance>(name);
    first->onOtherStart = [&](const QStringList& list) { received = list; };
    ASSERT_TRUE(first->claim({}));

    std::atomic<bool> handedOver = false;
    std::thread second([&] { handedOver = !Platform::SingleInstance(name).claim(arguments); });
    EXPECT_TRUE(eventually([&] { return handedOver && !received.isEmpty(); }));
    second.join();
    EXPECT_EQ(received, arguments);

    received.clear();
    first->refuseOthers();
    std::atomic<bool> isNext = false;
    std::thread third([&] { isNext = Platform::SingleInstance(name).claim(arguments); });
    EXPECT_FALSE(eventually([&] { return isNext || !received.isEmpty(); }, 1)) << "the first is still ending";
    first.reset();
    third.join();
    EXPECT_TRUE(isNext);
}
