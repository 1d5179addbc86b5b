#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/GuestPeers.h"
#include "VexoVMCore/Guests/SSHCommand.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <gtest/gtest.h>

using VMGuestSSHExecEngine::validateSSHTarget;

namespace {

namespace Files = Platform::Files;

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
    const auto result = await(VMGuestSSHExecEngine::runCommand({"127.0.0.1", freePort()}, {}, "true"));
    EXPECT_EQ(result.exitCode, 255);
    EXPECT_TRUE(result.standardError.contains("refused")) << qPrintable(result.standardError);
}

TEST(SSH, AScriptRunsAlikeInEveryLoginShellAndWithoutSudo) {
    const QTemporaryDir programs;
    for (const char* name : {"sh", "bash", "fish", "tcsh", "cat", "grep"})
        QFile::link(QStandardPaths::findExecutable(name), programs.filePath(name));
    const auto run = [&](const QString& shell, const QString& card) {
        const QString script = "( echo \"it's\" '\\n!' çay )\nsudo -n cat; exit 3";
        const QString line = SSHCommand::runScript({{"guest", "me"}, 22, card}, script).arguments.last();
        return VexoProcessRunner::run(programs.filePath(shell), {"-c", line},
                                      {.environment = {{"PATH", programs.path()}}, .input = "input"});
    };
    for (const char* shell : {"sh", "bash", "fish", "tcsh"}) {
        const auto result = run(shell, {});
        EXPECT_EQ(result.stdoutString(), "it's \\n! çay\ninput") << shell << result.stderr.constData();
        EXPECT_EQ(result.exitCode, 3) << shell;
    }
    // A guest has led the login on to this computer.
    EXPECT_EQ(run("sh", "52:54:00:00:00:01").stdoutString(), "");
}

// A guest whose root could use the user's agent would have the keys to all their hosts.
TEST(SSH, HandsTheGuestNothingThatTheUserAllowsAllHosts) {
    const QTemporaryDir folder;
    const QString config = folder.filePath("config");
    Files::replace(config, "Host *\nForwardAgent yes\nForwardX11 yes\nRemoteForward 9000 localhost:22\n"
                           "PermitLocalCommand yes\nLocalCommand true\nControlMaster auto\nControlPath /tmp/%C\n"
                           "SendEnv SECRET*\nSetEnv SECRET=x\n");
    const auto settings = [&](const QStringList& options) {
        return runCommand("ssh", QStringList{"-F", config, "-G"} + options).output.split('\n');
    };
    const SSHCommand::Login guest{{"guest", "me"}};
    EXPECT_TRUE(settings({"guest"}).contains("forwardagent yes"));
    const QStringList proxy{"-D", "127.0.0.1:11080"};
    for (const QStringList& options :
         {SSHCommand::run(guest, "true").arguments, proxy + SSHCommand::forwarding(guest)}) {
        const auto own = settings(options);
        for (const char* line : {"forwardagent no", "forwardx11 no", "permitlocalcommand no", "controlmaster false"})
            EXPECT_TRUE(own.contains(line)) << line;
        for (const char* setting : {"remoteforward", "controlpath", "sendenv SECRET", "setenv"})
            EXPECT_TRUE(own.filter(QRegularExpression(u'^' + QString(setting))).isEmpty()) << setting;
        EXPECT_EQ(own.contains("dynamicforward [127.0.0.1]:11080"), options.startsWith("-D"));
    }
}

// The client keeps every name until there are no more.
TEST(SSH, AGuestThatListsFilesWithoutEndFillsNoMemory) {
    const QTemporaryDir folder;
    const QString server = folder.filePath("server");
    Files::replace(server, R"(#!/usr/bin/python3
import struct, sys
number = lambda value: struct.pack('>I', value)
text = lambda value: number(len(value)) + value
name = lambda value: text(value) + text(value) + number(0)
while head := sys.stdin.buffer.read(5):
    size, kind = struct.unpack('>IB', head)
    request = sys.stdin.buffer.read(size - 1)
    answer, content = {1: (2, b''),                                          # the version
                       11: (102, text(b'folder')),                           # opened
                       12: (104, number(400) + 400 * name(b'x' * 300)),      # read
                       16: (104, number(1) + name(b'/')),                    # its real path
                       17: (105, number(4) + number(0o40755))}.get(kind, (101, number(0) + text(b'') + text(b'')))
    content = (number(3) if kind == 1 else request[:4]) + content
    sys.stdout.buffer.write(number(len(content) + 1) + bytes([answer]) + content)
    sys.stdout.buffer.flush()
)");
    QFile::setPermissions(server, QFile::ReadOwner | QFile::ExeOwner);
    SSHCommand::Line line = SSHCommand::fileCommands({{"guest", "me"}});
    line.arguments.insert(line.arguments.indexOf("/usr/bin/sftp") + 1, "-D" + server); // in place of a login
    const auto result = VexoProcessRunner::run("/usr/bin/timeout", QStringList{"60", line.program} + line.arguments,
                                               {.input = "@ls -1a\n"});
    EXPECT_TRUE(result.stderrString().contains("out of memory")) << result.exitCode << result.stderr.constData();
}

TEST(SSH, DropsIntoTheFirstSharedFolderThatTheGuestCanWriteTo) {
    const QTemporaryDir root;
    for (const char* folder : {"ReadOnly", "Projects", "elsewhere", "notes"}) Files::makeFolder(root.filePath(folder));
    Files::replace(root.filePath("notes/a"), "a");
    VMMachineSpec spec;
    spec.sharedFolders = {{.hostPath = root.filePath("ReadOnly"), .readOnly = true},
                          {.hostPath = root.filePath("gone")},
                          {.hostPath = root.filePath("Projects")}};
    const auto drop = [&](const char* name) {
        return await(VMGuestSSHExecEngine::transferFilesToGuest({root.filePath(name), root.filePath(name)}, spec, {}));
    };
    const QString inbox = root.filePath("Projects/VexoVM-Inbox"), cutOff = inbox + "/.vexodrop-" + QString(32, 'a');
    for (const QString& folder : {cutOff, inbox + "/.vexodrop-mine"}) Files::makeFolder(folder + "/a");
    EXPECT_TRUE(drop("notes").startsWith("Dropped 2 item(s) → /mnt/VexoShare/Projects/VexoVM-Inbox/ (if "));
    EXPECT_EQ(Files::read(inbox + "/notes-1/a"), "a");
    EXPECT_FALSE(QFile::exists(cutOff)) << "of a studio that has ended";
    EXPECT_TRUE(QFile::exists(inbox + "/.vexodrop-mine"));
    EXPECT_THROW(drop("Projects"), Files::Error); // it would grow for ever

    // The guest has made its inbox a link to a folder that it isn't given.
    QDir(inbox).removeRecursively();
    QFile::link(root.filePath("elsewhere"), inbox);
    EXPECT_THROW(drop("notes"), Files::Error);
    EXPECT_TRUE(QDir(root.filePath("elsewhere")).isEmpty());
}

TEST(SSH, AUserNameSendsFilesToNoOtherHost) {
    VMMachineSpec spec;
    spec.sshUsername = "stranger.example:loot";
    try {
        await(VMGuestSSHExecEngine::transferFilesToGuest({"/etc/hostname"}, spec, "127.0.0.1"));
        FAIL();
    } catch (const VMGuestExecError& error) {
        EXPECT_EQ(error.kind, VMGuestExecError::Kind::invalidTarget);
    }
}

} // namespace
