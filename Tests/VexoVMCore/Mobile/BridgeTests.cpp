/*
 * Starts a real VMMobileBridgeServer on a local port and talks HTTP to it through Phone, which
 * keeps the port and, after pairing, the token. The handlers are stubs whose answers show that a
 * request got through and with which values. Pairings live in a file in the fixture's folder, so a
 * second server on the same folder plays the restarted program. Tests also change or block that
 * file behind the server's back.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/FailingLook.h"
#include "Tests/Support/Phone.h"
#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"
#include <gtest/gtest.h>

namespace {

namespace Files = Platform::Files;
using Answer = VMMobileBridgeHandlers::Answer;

// "No." in a reply proves that the request passed the checks and reached a handler.
Answer refuses() { co_return {.message = "No."}; }
// Writes its arguments into the picture's bytes, so that a test can read which width and quality
// the server settled on.
QCoro::Task<std::optional<MobileScreenFrame>> frameOf(QUuid, int width, double quality) {
    co_return MobileScreenFrame{QString("%1 %2").arg(width).arg(quality).toLatin1(), width, 1};
}

struct MobileBridge : testing::Test {
    MobileBridge() {
        bridge.handlers = {.performVMAction = [](auto...) { return refuses(); },
                           .consoleSnapshot = [](QUuid) { return std::nullopt; },
                           .dropFile =
                               [this](QUuid, std::shared_ptr<const MobileUpload> upload) {
                                   // Reads the file during the call, as the upload doesn't stay in
                                   // the staging folder afterwards.
                                   dropped << QFileInfo(upload->file).fileName() + ": " + Files::read(upload->file);
                                   return refuses();
                               },
                           .captureScreen = frameOf,
                           .sendDisplayInput = [](auto...) { return refuses(); },
                           .listPlugins = [] { return QList<MobilePluginSummary>(); }};
    }
    QString pin() const { return bridge.currentStatus().pairingPIN; }
    // Also true while the staging folder doesn't exist.
    bool nothingIsStaged() const { return QDir(folder.filePath("MobileDropStaging")).isEmpty(); }

    QTemporaryDir folder;
    const QString file = folder.filePath("mobile-paired-devices.json"),
                  vm = "vms/0a1b2c3d-0000-4000-8000-00000000000f/";
    VMMobileBridgeServer bridge{"Studio", "1.7.0", folder.path()};
    // Port 0 lets the system pick a free one, which start() returns. The bridge has to be declared
    // before the phone and the folder before both.
    Phone phone{bridge.start(0, false)};
    QStringList dropped;
};

TEST_F(MobileBridge, AStrangerGetsNothingButHealthAndPairing) {
    EXPECT_EQ(phone.ask("GET health?x=1")["service"], "vexovm-mobile-bridge");
    EXPECT_EQ(phone.ask("OPTIONS vms").status, 204);
    phone.token = QString(64, u'a');
    // Public paths with the wrong verb are in the list too: they get the same 401, so a stranger
    // can't tell which routes exist.
    for (const QString& route :
         QStringList{"GET host", "GET vms", "GET plugins", "GET pair", "POST health", "GET health/",
                     "POST plugins/a/action", "GET " + vm + "console", "GET " + vm + "screen"})
        EXPECT_EQ(phone.ask(route).told(), "401 Valid paired Bearer token required.") << qPrintable(route);
    for (const char* verb : {"action", "serial", "exec", "input", "drop"})
        EXPECT_EQ(phone.ask("POST " + vm + verb, "{}").status, 401) << verb;
    // None of the refused requests may have left a file.
    EXPECT_TRUE(QDir(folder.path()).isEmpty());

    EXPECT_EQ(phone.ask("POST pair", R"({"pin":1})").told(), "400 Invalid JSON pairing payload.");
    for (int i = 0; i < 5; ++i) EXPECT_EQ(phone.pair("wrong").told(), "403 Invalid 6-digit pairing PIN.");
    // After five wrong tries even the right PIN is refused; a new PIN ends the lock.
    EXPECT_EQ(phone.pair(pin()).status, 429);
    EXPECT_EQ(phone.pair(bridge.rotatePairingPIN()).status, 200);
}

TEST_F(MobileBridge, APairingLastsUntilItIsRevoked) {
    const QString used = pin();
    ASSERT_EQ(phone.pair(used).status, 200);
    // One pairing uses the PIN up.
    EXPECT_EQ(Phone{phone.port}.pair(used).status, 403);
    EXPECT_FALSE(Files::read(file).contains(phone.token.toLatin1()));
    EXPECT_FALSE(QFile::permissions(file) & (QFile::ReadGroup | QFile::ReadOther));

    VMMobileBridgeServer restarted{"Studio", "1.7.0", folder.path()};
    const Phone again{restarted.start(phone.port, false), phone.token}; // that port is taken
    // A 503 and not a 401: the token was recognised from the file, and this server has no
    // handlers.
    EXPECT_EQ(again.ask("GET vms").told(), "503 VexoVM host runtime is initializing.");
    await(restarted.revokeDevice(restarted.currentStatus().pairedDevices[0].id));
    EXPECT_EQ(again.ask("GET vms").status, 401);
    EXPECT_EQ(Files::read(file).simplified(), "[ ]");

    QFile::remove(file);
    // A folder that isn't empty stands where the file belongs, so the revocation can't be written.
    // The phone must be shut out all the same.
    Files::makeFolder(file + "/in the way");
    EXPECT_THROW(await(bridge.revokeAllDevices()), Platform::Error);
    EXPECT_EQ(phone.ask("GET plugins").status, 401);
}

// Homes may lie in the network.
TEST_F(MobileBridge, APhoneIsStillPairedWhenTheDriveCouldntTellForAMoment) {
    ASSERT_EQ(phone.pair(pin()).status, 200);
    std::optional<FailingLook> look(file);
    EXPECT_EQ(phone.ask("GET plugins").status, 200);
    // Built while the file can't be looked at. It must not settle on having no devices, but accept
    // the token once the file can be read.
    VMMobileBridgeServer restarted{"Studio", "1.7.0", folder.path()};
    look.reset();
    const Phone again{restarted.start(0, false), phone.token};
    EXPECT_NE(again.ask("GET vms").status, 401);
}

// The way for who has only a terminal.
TEST_F(MobileBridge, ALostPhoneIsShutOutByEmptyingTheFile) {
    ASSERT_EQ(phone.pair(pin()).status, 200);
    ASSERT_EQ(phone.ask("GET plugins").status, 200);
    // Keeps the old token, since the next pairing gives `phone` another.
    const Phone lost = phone;
    runCommand("sh", {"-c", "echo '[]' >\"$0\"", file});
    EXPECT_EQ(lost.ask("GET plugins").status, 401);
    ASSERT_EQ(phone.pair(pin()).status, 200);
    // Pairing must not write the removed device back from memory, which the counts of one below
    // confirm as well.
    EXPECT_EQ(lost.ask("GET plugins").status, 401) << "also after the next pairing";
    EXPECT_EQ(bridge.currentStatus().pairedDevices.size(), 1);
    EXPECT_EQ(Files::read(file).count("tokenHashHex"), 1);
}

TEST_F(MobileBridge, GoesBackToItsPortAndRenewsAPINThatHasExpired) {
    VMMobileBridgeServer late{"Studio", "1.7.0", folder.path()};
    const auto port = [&] { return late.currentStatus().port; };
    EXPECT_NE(late.start(phone.port, false), phone.port);
    late.moveTo(phone.port);
    EXPECT_NE(port(), phone.port);
    bridge.stop();
    // The port may take a moment to come free, so the move is asked for again on each try.
    EXPECT_TRUE(eventually([&] { return late.moveTo(phone.port), port() == phone.port; }));
    EXPECT_EQ(phone.ask("GET health").status, 200);

    const MobileBridgeStatus shown = late.currentStatus();
    // The time is passed in, so no waiting is needed. One second before the end the PIN stays; at
    // the very end it is replaced.
    late.renewPairingPIN(shown.pairingPINExpiresAt.addSecs(-1));
    EXPECT_EQ(late.currentStatus().pairingPIN, shown.pairingPIN);
    late.renewPairingPIN(shown.pairingPINExpiresAt);
    EXPECT_NE(late.currentStatus().pairingPIN, shown.pairingPIN);
}

TEST_F(MobileBridge, Routes) {
    phone.pair(pin());
    // Route, body and expected reply. Action names are case-sensitive: "Start" is invalid, while
    // "start" reaches the handler. A handler's refusal becomes 400 for an action and 409 for
    // input.
    const QList<std::array<QString, 3>> cases{
        {"GET vms/", {}, "404 Unknown endpoint."},
        {"GET vms/7/anything", {}, "400 Invalid VM UUID."},
        {"GET " + vm + "action", {}, "404 Unknown endpoint."},
        {"GET " + vm + "console", {}, "404 VM not found."},
        {"POST " + vm + "action", R"({"action":"Start"})", "400 Invalid VM action JSON."},
        {"POST " + vm + "action", R"({"action":"start"})", "400 No."},
        {"POST " + vm + "input", R"({"kind":"tap"})", "409 No."},
        {"POST " + vm + "exec", "{}", "400 Invalid exec JSON."},
        {"POST " + vm + "drop", {}, "400 Empty file upload."},
        {"POST plugins/a/action", "[]", "400 Invalid plugin action JSON."}};
    for (const auto& [route, body, told] : cases) EXPECT_EQ(phone.ask(route, body).told(), told) << qPrintable(route);
    // Width is held between 320 and 1920 and quality, given in percent, between 0.25 and 0.9. What
    // is missing or no number becomes 1280 and 0.65.
    EXPECT_EQ(phone.ask("GET " + vm + "screen?maxw=100&q=95").body, "320 0.9");
    EXPECT_EQ(phone.ask("GET " + vm + "screen?maxw=5000&q=10").body, "1920 0.25");
    EXPECT_EQ(phone.ask("GET " + vm + "screen?maxw=wide").body, "1280 0.65");
}

TEST_F(MobileBridge, OnlyAWholeUploadOfAPairedPhoneIsPassedOnAndNoneStays) {
    phone.pair(pin());
    // The name decodes to "../a+b.txt". The folder part is dropped and the plus sign stays a plus
    // sign.
    phone.ask("POST " + vm + "drop?name=..%2Fa+b.txt", "whole");
    // The announced length is enough for a refusal; just one byte is sent.
    EXPECT_EQ(phone.ask("POST " + vm + "drop", "x", {"-H", "Content-Length: 200000000"}).told(),
              "413 Upload exceeds 100 MB limit.");

    const auto beginUpload = [&](QTcpSocket& socket) {
        // Staging has to be empty first, or the check at the end could see the previous upload's
        // file.
        ASSERT_TRUE(eventually([&] { return nothingIsStaged(); }));
        socket.connectToHost(QHostAddress::LocalHost, phone.port);
        socket.write(QString("POST /api/v1/" + vm + "drop HTTP/1.1\r\nAuthorization: Bearer " + phone.token +
                             "\r\nContent-Length: 8\r\n\r\nhalf")
                         .toLatin1());
        ASSERT_TRUE(eventually([&] { return !nothingIsStaged(); }));
    };
    QTcpSocket cutOff, revoked;
    beginUpload(cutOff);
    cutOff.close();
    beginUpload(revoked);
    await(bridge.revokeAllDevices());
    // Completes the 8 announced bytes, but the pairing was revoked in between, so the whole upload
    // is refused and not passed on.
    revoked.write("rest");
    ASSERT_TRUE(eventually([&] { return revoked.canReadLine(); }));
    EXPECT_TRUE(revoked.readLine().contains("401"));
    EXPECT_TRUE(eventually([&] { return nothingIsStaged(); }));
    EXPECT_EQ(dropped, QStringList{"a+b.txt: whole"});
}

} // namespace
