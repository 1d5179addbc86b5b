#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include <QTcpServer>
#include <gtest/gtest.h>

using VMGuestSSHExecEngine::validateSSHTarget;

namespace {

TEST(SSH, TakesNoOptionsForNames) {
    EXPECT_EQ(validateSSHTarget(" 10.0.0.2\n", " "), (VMGuestSSHExecEngine::Target{"10.0.0.2", "ubuntu"}));
    EXPECT_EQ(validateSSHTarget("web.local", " me "), (VMGuestSSHExecEngine::Target{"web.local", "me"}));
    for (const auto& [host, user] : {std::pair{"", "me"},
                                     {"-oProxyCommand=sh", "me"},
                                     {"a b", "me"},
                                     {"a\x1b", "me"},
                                     {"web", "-l"},
                                     {"web", "a\tb"}})
        EXPECT_THROW(validateSSHTarget(host, user), VMGuestExecError) << host << user;
}

TEST(SSH, AnUnreachableGuestIsAResult) {
    QTcpServer server; // a port that was free a moment ago
    ASSERT_TRUE(server.listen(QHostAddress::LocalHost));
    const quint16 port = server.serverPort();
    server.close();
    const auto result = QCoro::waitFor(VMGuestSSHExecEngine::runCommand("127.0.0.1", "me", port, "true"));
    EXPECT_EQ(result.exitCode, 255);
    EXPECT_TRUE(result.standardError.contains("refused")) << qPrintable(result.standardError);
}

} // namespace
