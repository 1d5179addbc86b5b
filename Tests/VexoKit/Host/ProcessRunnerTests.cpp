/*
 * Runs real programs to check what the process runner keeps of their output, what it passes on
 * while they run, how it cancels them and how its errors read. Most scripts go through the shell
 * helper; the conversion calls the runner directly with a tool found by the binary locator. The
 * last test checks the locator's search order on files it makes itself.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include <gtest/gtest.h>

namespace {

// An exit code other than zero comes back in the result and does not throw, so the tests can look
// at it beside the output.
VexoProcessResult shell(const QString& script, const VexoProcessRunner::Options& options = {}) {
    return VexoProcessRunner::run(QStringLiteral("/bin/sh"), {QStringLiteral("-c"), script}, options);
}

TEST(ProcessRunner, KeepsTheTailOrAll) {
    // Writes 100000 zero bytes and "end" to stdout, and as many zeros, then an "f" (octal 146) and
    // the byte 0xff, to stderr. The backslashes are halved twice, by C++ and by the shell, before
    // printf reads them.
    const QString script = QStringLiteral("head -c 100000 /dev/zero; printf end; (head -c 100000 /dev/zero; printf "
                                          "\\\\146\\\\377) >&2; exit 3");
    const auto tail = shell(script), all = shell(script, {.captureFullStdout = true});
    EXPECT_EQ(tail.exitCode, 3);
    EXPECT_EQ(tail.stdout.size(), 32768);
    EXPECT_TRUE(tail.stdout.endsWith("end"));
    // 100000 zeros and the three letters of "end". The option concerns stdout alone: stderr is
    // still cut to its last 32768 bytes.
    EXPECT_EQ(all.stdout.size(), 100003);
    EXPECT_EQ(all.stderr.size(), 32768);
    // 0xff cannot occur in UTF-8, so it is decoded as the replacement character.
    EXPECT_TRUE(all.stderrString().endsWith(u'f' + QString(QChar(0xfffd))));
    // A program that cannot be started is an error of its own kind, not an exit code.
    EXPECT_THROW(VexoProcessRunner::run(QStringLiteral("/no/such/tool"), {}), Platform::ChildProcess::Error);
}

// Its part may be the rest of a password, which nobody could tell from other words to mask it.
TEST(ProcessRunner, WhatWasCutBeginsWithAWholeLine) {
    // A line has 9 bytes, so the last 32768 of 100000 bytes begin at offset 67232, two letters
    // into a line. Dropping the remaining "ssword" and its line end leaves 32761 bytes, hence the
    // bound of 32700.
    const auto result = shell(QStringLiteral("yes password | head -c 100000; yes password | head -c 100000 >&2"));
    EXPECT_TRUE(result.stdout.startsWith("password\n") && result.stdout.size() > 32700);
    EXPECT_TRUE(result.stderr.startsWith("password\n"));
}

TEST(ProcessRunner, SplitCharactersReachTheListener) {
    QString heard;
    // The two bytes of "ü" are written 0.1 seconds apart, so that they arrive separately. Decoding
    // each piece on its own would give two replacement characters.
    shell(QStringLiteral("printf '\\303'; sleep 0.1; printf '\\274.'"),
          {.onOutput = [&](const QString& text) { heard += text; }});
    EXPECT_EQ(heard, QStringLiteral("ü."));
}

TEST(ProcessRunner, StreamsTheProgressOfAConversionAndCancelsIt) {
    const QTemporaryDir folder;
    const QString image = folder.filePath(QStringLiteral("disk.raw")),
                  copy = folder.filePath(QStringLiteral("c.qcow2"));
    {
        // The block around this closes the file, and so writes out what is buffered, before the
        // tool reads it.
        QFile file(image);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        QByteArray block(1 << 20, Qt::Uninitialized);
        // Random bytes, because the conversion passes over zeros and would be done at once. 64 MB
        // at 8 MB a second leave about eight seconds to cancel in.
        QRandomGenerator::global()->fillRange(reinterpret_cast<quint32*>(block.data()), block.size() / 4);
        for (int i = 0; i < 64; ++i) file.write(block);
    }
    const auto tool = VexoBinaryLocator::locate(QStringLiteral("qemu-img"));
    ASSERT_TRUE(tool);
    VexoProcessCancellation cancellation;
    QString progress;
    // Limited to 8 MB a second, so that "midway" is sure to come before the end.
    const QStringList arguments{QStringLiteral("convert"),
                                QStringLiteral("-p"),
                                QStringLiteral("-r"),
                                QStringLiteral("8M"),
                                QStringLiteral("-O"),
                                QStringLiteral("qcow2"),
                                image,
                                copy};
    try {
        VexoProcessRunner::run(*tool, arguments, {.cancellation = cancellation, .onOutput = [&](const QString& text) {
                                                      progress += text;
                                                      // Division is in whole numbers: seven percent signs
                                                      // give 3, and the eighth gives 4 and cancels.
                                                      if (progress.count(u'%') / 2 > 3) cancellation.cancel();
                                                  }});
        FAIL() << "it was not cancelled";
    } catch (const VexoProcessError& error) {
        EXPECT_EQ(error.kind, VexoProcessError::Kind::cancelled);
        EXPECT_EQ(error.text(), QStringLiteral("Operation cancelled."));
    }
    EXPECT_TRUE(progress.contains(QStringLiteral("/100%)"))) << progress.toStdString();
    EXPECT_FALSE(progress.contains(QStringLiteral("(100.00/100%)")));
    // A cancellation stays in force: a later run given the same object throws too.
    EXPECT_THROW(shell(QStringLiteral("exit 0"), {.cancellation = cancellation}), VexoProcessError);
}

TEST(ProcessRunner, ErrorsSpeakForTheTool) {
    EXPECT_EQ(VexoProcessError::nonZeroExit(2, QStringLiteral(" \n ")).text(),
              QStringLiteral("Process exited with code 2."));
    EXPECT_EQ(VexoProcessError::nonZeroExit(2, QStringLiteral(" disk full\n")).text(), QStringLiteral("disk full"));
    // A window would lay the flood out for long. After the reason comes advice, and what it means for a guest's script.
    const QString reason = QStringLiteral("\ndisk full\nError in line 3\nTry --help\nNo redsocks\nFAILED");
    // The 30'000 letters stand for output without line ends. The text must be shortened from the
    // front, since the reason is at the end.
    const QString told = VexoProcessError::nonZeroExit(2, QString(30'000, u'a') + reason).text();
    EXPECT_TRUE(told.endsWith(reason));
    EXPECT_LT(told.size(), 4000);
}

TEST(BinaryLocator, TakesTheFirstExecutableInOrder) {
    const QTemporaryDir root;
    // Makes the tool in a folder below the root and returns that folder's path. The permissions
    // are set in full, so a file that is not executable has no execute bit at all.
    const auto place = [&](const QString& folder, bool executable) {
        QDir(root.path()).mkpath(folder);
        QFile file(root.filePath(folder) + QStringLiteral("/vexo-test-tool"));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly));
        file.setPermissions(executable ? QFile::ReadOwner | QFile::ExeOwner : QFile::Permissions(QFile::ReadOwner));
        return QFileInfo(file).absolutePath();
    };
    // Reduces the path found to the name of its folder, ".../extra/vexo-test-tool" to "extra", and
    // gives an empty text when nothing is found.
    const auto find = [&](const QStringList& extra) {
        return VexoBinaryLocator::locate(QStringLiteral("vexo-test-tool"), extra, root.filePath(QStringLiteral("res")))
            .value_or(QString())
            .section(u'/', -2, -2);
    };
    // The environment belongs to the whole process, so the old value is put back at the end for
    // the tests that follow.
    const QByteArray path = qgetenv("PATH");
    const QString onPath = place(QStringLiteral("path"), true);
    EXPECT_EQ(find({}), QString());
    // The empty entries before and after the folder must not keep it from being found.
    qputenv("PATH", "::" + onPath.toLocal8Bit() + ":");
    EXPECT_EQ(find({}), QStringLiteral("path"));
    const QStringList extra{place(QStringLiteral("plain"), false), place(QStringLiteral("extra"), true)};
    // The file in "plain" comes first but cannot be executed, so it is passed over. Extra folders
    // go before PATH, and the resource folder's "bin" below goes before both.
    EXPECT_EQ(find(extra), QStringLiteral("extra"));
    place(QStringLiteral("res/bin"), true);
    EXPECT_EQ(find(extra), QStringLiteral("bin"));
    qputenv("PATH", path);
}

} // namespace
