#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Tests/Support/Eventually.h"
#include <QTemporaryFile>
#include <csignal>
#include <gtest/gtest.h>

// A screen of the test's own, which the programs get that it starts from now on.
class XServer {
public:
    XServer() {
        QTemporaryFile number;
        EXPECT_TRUE(number.open());
        m_server.emplace(Platform::ChildProcess::Options{
            .program = QStringLiteral("/usr/bin/Xvfb"),
            .arguments = {QStringLiteral("-displayfd"), QStringLiteral("1"), QStringLiteral("-noreset"),
                          QStringLiteral("-screen"), QStringLiteral("0"), QStringLiteral("1366x768x24")},
            .output = {.descriptor = number.handle()},
            .signalWhenApplicationEnds = SIGTERM});
        EXPECT_TRUE(eventually([&] { return number.seek(0) && number.peek(20).endsWith('\n'); }));
        qputenv("DISPLAY", ':' + number.readAll().trimmed());
    }

    void crash() {
        m_server->signal(SIGKILL);
        EXPECT_TRUE(eventually([&] { return !m_server->isRunning(); }));
    }

private:
    std::optional<Platform::ChildProcess> m_server;
};
