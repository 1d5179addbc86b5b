#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Tests/Support/Keyring.h"
#include "Tests/Support/XServer.h"
#include <unistd.h>

using Platform::ChildProcess;

constexpr int patience = 600; // seconds, for an emulated guest on a busy host

// An X server and the accessibility bus, for the programs that the test starts from now on.
class TestDesktop {
public:
    TestDesktop() {
        m_keyring.start();
        qputenv("QT_QPA_PLATFORM", "xcb");
        qputenv("QT_LINUX_ACCESSIBILITY_ALWAYS_ON", "1");
        m_accessibility.emplace(ChildProcess::Options{.program = "/usr/libexec/at-spi-bus-launcher",
                                                      .arguments = {"--launch-immediately"},
                                                      .signalWhenApplicationEnds = SIGTERM});
    }

    void crash() { m_screen.crash(); }

private:
    Keyring m_keyring;
    XServer m_screen;
    std::optional<ChildProcess> m_accessibility;
};

inline ChildProcess::Options theProgram() {
    return {.program = QCoreApplication::applicationDirPath() + "/../../bin/VexoVM",
            .error = {.descriptor = STDERR_FILENO},
            .signalWhenApplicationEnds = SIGKILL};
}

bool repeatedly(auto attempt) {
    return eventually([&] { return attempt() || (QThread::msleep(500), false); }, patience);
}
