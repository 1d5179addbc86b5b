#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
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
        // Opened anew: the server writes where this process's own descriptor stands, the digits first and then the end
        // of the line.
        const auto said = [&] { return Platform::Files::read(number.fileName()); };
        EXPECT_TRUE(eventually([&] { return said().endsWith('\n'); }));
        qputenv("DISPLAY", ':' + said().trimmed());
    }

    void crash() {
        m_server->signal(SIGKILL);
        EXPECT_TRUE(eventually([&] { return !m_server->isRunning(); }));
    }

private:
    std::optional<Platform::ChildProcess> m_server;
};
