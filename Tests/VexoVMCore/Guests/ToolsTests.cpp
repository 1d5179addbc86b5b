#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "Tests/Support/Checkout.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVMCore/Guests/TestBridge.h"
#include "VexoVMCore/Guests/Tools/VMWindowsGuestToolsISOBuilder.h"
#include <csignal>

namespace {

using namespace VMWindowsGuestToolsISOBuilder;

class Tools : public TestBridge {
protected:
    Tools() {
        bridge.onUploadFailed = [this](const QUuid&, const QString& file, const QString& reason) {
            stayed << file + ": " + reason;
        };
        bridge.onItemRefused = [this](const QUuid&, const VMDroppedItemRecord& item, const QString& reason) {
            refused << item.name + ": " + reason;
        };
    }

    // The real agent, on this host: in a home of its own, with this host as its gateway and a proxy that leads nowhere.
    Platform::ChildProcess startAgent(QString home = {}) {
        if (home.isEmpty()) home = root.filePath("home");
        shell("mkdir -p " + home + "/Desktop bin; echo 'echo default via " + gateway +
              " dev lo' > bin/ip; chmod +x bin/ip");
        shell("echo '[[ $* != */v1/upload* ]] || { echo >> " + root.filePath("uploads") + "; sleep " +
              QString::number(uploadSeconds) +
              "; }; exec /usr/bin/curl \"$@\"' | sed '1i#!/bin/bash' > bin/curl;"
              "chmod +x bin/curl");
        Platform::Files::replace(
            root.filePath("agent.sh"),
            renderUnixAgentShellScript({bridge.listeningPort(), token, name, hostAddress}).toUtf8());
        return Platform::ChildProcess({.program = "/bin/bash",
                                       .arguments = {root.filePath("agent.sh")},
                                       .environment = {{"HOME", home},
                                                       {"XDG_CONFIG_HOME", home + "/.config"},
                                                       {"TMPDIR", root.path()},
                                                       {"PATH", root.filePath("bin") + ":/usr/bin:/bin"},
                                                       {"http_proxy", "http://127.0.0.1:1"},
                                                       {"no_proxy", ""}},
                                       .signalWhenApplicationEnds = SIGKILL});
    }

    QString gateway = "127.0.0.1", hostAddress;
    int uploadSeconds = 0; // that each one takes before it begins
    QStringList stayed, refused;
};

TEST_F(Tools, TheAgentCarriesFilesBothWaysAndLosesNone) {
    shell("mkdir -p home/Desktop/.vexodrop; echo cut off > home/Desktop/.vexodrop/download");
    const auto agent = startAgent();
    ASSERT_TRUE(eventually([&] { return !QFile::exists(root.filePath("home/Desktop/.vexodrop")); }));
    shell("mkdir -p Şiir/boş home/Desktop/Şiir; echo yeni > ığ.txt; echo eski > home/Desktop/ığ.txt;"
          "echo 'echo hi' > Şiir/run; chmod +x Şiir/run; ln -s run Şiir/link");
    await(bridge.enqueueFiles({root.filePath("ığ.txt"), root.filePath("Şiir")}, vmID, name));
    ASSERT_TRUE(eventually([&] { return bridge.pendingItems(vmID).isEmpty(); }));
    EXPECT_EQ(shell("cd home/Desktop; cat ığ.txt ığ-1.txt; Şiir-1/link; diff -r --no-dereference Şiir-1 ../../Şiir"),
              "eski\nyeni\nhi");

    // A file that somebody still holds open waits, however long that one pauses.
    const QString outbox = root.filePath("home/Desktop/To Host");
    QFile slow(outbox + "/a [1]&.log");
    ASSERT_TRUE(slow.open(QIODevice::WriteOnly | QIODevice::Unbuffered));
    slow.write("first ");
    shell("cp -rL Şiir '" + outbox + "/Geri'");
    ASSERT_TRUE(eventually([&] { return !received.isEmpty(); }));
    EXPECT_EQ(received, QStringList{inbox + "/Geri"});
    shell("diff -r Şiir " + inbox + "/Geri");
    slow.write("second");
    slow.close();
    ASSERT_TRUE(eventually([&] { return QFile::exists(outbox + "/Sent/a [1]&.log"); }));
    EXPECT_EQ(Platform::Files::read(inbox + "/a [1]&.log"), "first second");

    // What can't be moved away goes once, and again when it has changed.
    const auto send = [&](const QString& line, const QStringList& names) {
        received.clear();
        shell("cd '" + outbox + "'; " + line);
        ASSERT_TRUE(eventually([&] { return received.size() >= names.size(); }));
        for (int i = 0; i < names.size(); ++i) EXPECT_EQ(received[i], inbox + u'/' + names[i]);
    };
    send("mkdir Sent/stuck; echo 1 > stuck", {"stuck"});
    send("echo 2 > then", {"then"});
    send("echo 3 > stuck", {"stuck-1"});
}

TEST_F(Tools, FoldersWithOddNamesInThemArriveOnADesktopOfAnyLanguage) {
    shell(
        "mkdir -p home/.config home/Masaüstü; echo 'XDG_DESKTOP_DIR=\"$HOME/Masaüstü\"' > home/.config/user-dirs.dirs");
    const auto agent = startAgent();
    shell(R"(mkdir odd; echo a > odd/$'caf\xe9'; echo b > 'odd/..\x')");
    await(bridge.enqueueFiles({root.filePath("odd")}, vmID, name));
    ASSERT_TRUE(eventually([&] { return bridge.pendingItems(vmID).isEmpty(); }));
    EXPECT_EQ(shell("find home/Masaüstü/odd -type f -exec cat {} + | sort"), "a\nb");

    shell("cp -r odd 'home/Masaüstü/To Host'");
    ASSERT_TRUE(eventually([&] { return !received.isEmpty(); }));
    EXPECT_EQ(shell("cd " + inbox + "/odd; cat caf%E9 ..%5Cx"), "a\nb");
    shell(
        "until rm -r 'home/Masaüstü/To Host/Sent'/odd-*; do sleep 0.1; done; rm -r odd home/Masaüstü/odd"); // Qt can't
}

TEST_F(Tools, OnABridgeTheAgentFindsTheHostBesideItsGateway) {
    std::swap(gateway, hostAddress);
    gateway = "255.255.255.255"; // nobody answers there
    const auto agent = startAgent();
    EXPECT_TRUE(eventually([&] { return bridge.isAgentConnected(vmID); }));
}

TEST_F(Tools, WhatIsAddedWhileAFolderIsSentGoesAgain) {
    shell("mkdir -p album old/2023 'home/Desktop/To Host/Photos/empty'; echo 2 > album/2; ln -s . album/round;"
          "echo 3 > old/2023/3; cd home/Desktop/To*/Photos; echo 1 > 1; ln -s ~-/album .");
    uploadSeconds = 3;
    const auto agent = startAgent();
    shell("until [ -e uploads ]; do sleep 0.1; done; mv old home/Desktop/To*/Photos;"
          "echo new > home/Desktop/To*/Photos/1");
    ASSERT_TRUE(eventually([&] { return received.size() == 2; }));
    EXPECT_EQ(shell("cd " + inbox + "; cat Photos/1 Photos/album/2 Photos-1/old/2023/3 Photos-1/1; ls Photos-1"),
              "1\n2\n3\nnew\n1\nold");
    ASSERT_TRUE(eventually([&] { return !QFile::exists(root.filePath("home/Desktop/To Host/Photos")); }));
    EXPECT_EQ(shell("cat album/2 home/Desktop/To*/Sent/Photos-*/1"), "2\nnew");
}

TEST_F(Tools, WhatTheGuestHasNoRoomForIsToldOnceAndFillsNothing) {
    const SmallDrive drive(16);
    if (!drive) GTEST_SKIP() << "Only root can mount a drive.";
    shell("mkdir -p '" + drive.path() +
          "/Desktop/To Host/Photos' film; head -c 30M /dev/urandom > film/film.mkv;"
          "head -c 10M /dev/urandom > '" +
          drive.path() + "/Desktop/To Host/Photos/1.raw'");
    const auto agent = startAgent(drive.path());
    await(bridge.enqueueFiles({root.filePath("film/film.mkv"), root.filePath("film")}, vmID, name));
    ASSERT_TRUE(eventually([&] { return refused.size() == 2 && stayed.size() == 1; }));
    EXPECT_EQ(refused, (QStringList{"film.mkv: No space left on device", "film.zip: No space left on device"}));
    EXPECT_EQ(stayed, QStringList{"Photos: No space left on device"});
    EXPECT_TRUE(bridge.pendingItems(vmID).isEmpty());
    shell("sleep 5");
    EXPECT_EQ(refused.size() + stayed.size(), 3);
    EXPECT_GT(Platform::PromisedRoom::left(drive.path()), 5 << 20);
}

TEST_F(Tools, WhatTheHostCantKeepIsToldOnceAndNotSentForEver) {
    shell("touch downloads; mkdir -p 'home/Desktop/To Host'; echo x > 'home/Desktop/To Host/poem.txt'");
    const auto agent = startAgent();
    ASSERT_TRUE(eventually([&] { return !stayed.isEmpty(); }));
    shell("sleep 6");
    EXPECT_EQ(shell("wc -l < uploads"), "1");
    EXPECT_TRUE(stayed[0].startsWith("poem.txt: ")) << qPrintable(stayed[0]);
    EXPECT_EQ(shell("ls home/Desktop/To*"), "Sent\npoem.txt");
}

TEST_F(Tools, NoNameEndsItsQuoteInTheWindowsAgent) {
    const QByteArray script = renderToolsPayload({49280, token, "a'b‘c’d‚e‛f"}).first().contents;
    EXPECT_TRUE(script.startsWith("\xEF\xBB\xBF#"));
    EXPECT_TRUE(script.contains("$VMName = 'a''b‘‘c’’d‚‚e‛‛f'\n"));
}

TEST_F(Tools, TheDropDiscKeepsNamesApartAndCarriesSoundTools) {
    shell("mkdir a b VexoTools; echo 1 > a/Ödev.txt; echo 2 > b/Ödev.txt; echo 3 > VexoTools/mine");
    QStringList paths;
    for (const char* path : {"a/Ödev.txt", "gone", "b/Ödev.txt", "VexoTools"}) paths << root.filePath(path);
    buildInstantDropUSBISO(paths, {49280, token, name}, root.filePath("drop.iso"));
    shell("xorriso -osirrox on -indev drop.iso -extract / disc; chmod -R u+w disc");
    EXPECT_EQ(shell("cd disc; cat Ödev.txt *-Ödev.txt *-VexoTools/mine; ls VexoTools | wc -l"), "1\n2\n3\n7");
    shell("cd disc/VexoTools; for s in *.sh *.command; do test -x $s; bash -n $s; done; grep -q $TOKEN *.ps1;"
          "! grep -v $'\\r$' *.bat");
    EXPECT_EQ(shell(inCheckout("Tests/VexoVMCore/Guests/check-powershell") + " disc/VexoTools/*.ps1"), "");
}

} // namespace
