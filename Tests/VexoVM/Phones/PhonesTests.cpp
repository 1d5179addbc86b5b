/*
 * Runs the bridge for phones with a client that really connects to it, and compares the answers
 * with what the studio and its screen show. PairedStudio launches a studio with the bridge on,
 * waits for its port and pairs a phone; its helpers then send requests about the one machine and
 * return status and message as one text, such as "400 ...". What happens later, in the studio or
 * in a guest, is waited for with eventually() or screen.waitFor(). The last test boots a guest and
 * talks to it through the same requests.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Platform/Network/Sockets.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Phone.h"
#include "Tests/Support/SshGuest.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Phones/VMMobileCompanionView.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

// A studio whose bridge listens from its launch on, but on no bus of this host, and a phone that is paired with it.
struct PairedStudio : TestStudio {
    explicit PairedStudio(const std::function<void(VMMachineSpec&)>& prepare = [](auto&) {})
        : TestStudio({"Box"}, [&](auto& state) {
            // Prepares what the launch will find: no system bus to reach, and no devices that an
            // earlier test has paired.
            qputenv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nonexistent");
            QFile::remove(VMStore::defaultDirectory() + "/mobile-paired-devices.json");
            state.settings.enableMobileBridge = true;
            // With port 0 the system picks a free one, so the real number has to be read from the
            // status.
            state.settings.mobileBridgePort = 0;
            prepare(state.machines[0]);
        }) {
        const auto& status = studio->phones().mobileBridgeStatus;
        // Port and PIN are read only once the bridge listens. ASSERT can't be used in a
        // constructor, so a failure here doesn't end the test.
        EXPECT_TRUE(eventually([&] { return status->isListening; }));
        phone.port = status->port;
        EXPECT_EQ(phone.pair(status->pairingPIN).status, 200);
    }
    Phone::Answer ask(const QString& method, const QString& verb, const QString& body = {}) const {
        return phone.ask(method + " vms/" + id().toString(QUuid::WithoutBraces) + '/' + verb, body);
    }
    std::string post(const QString& verb, const QString& body) const {
        return ask("POST", verb, body).told().toStdString();
    }
    // act("stop") posts {"action":"stop"}. The word goes in unescaped and so must not contain
    // quotes.
    std::string act(const QString& action) const { return post("action", R"({"action":")" + action + R"("})"); }

    Phone phone;
};

TEST(Phones, TheSectionPairsRevokesAndTellsTheTruth) {
    PairedStudio studio;
    VMStudioPhones& phones = studio->phones();
    Screen screen(VMMobileCompanionView(*studio.studio), {1000, 900});
    const auto says = [&](const char* text) { return screen.waitFor([&] { return screen.text().contains(text); }); };

    screen.type("Optional Tailscale / Custom Host", " studio.example ");
    // This expects a user who may not open ports below 1024; for root the port could be opened.
    screen.type("Port", "80");
    screen.click("Apply");
    EXPECT_TRUE(says("Port 80 can't be opened: Permission denied"));
    screen.type("Port", "http");
    screen.click("Apply");
    EXPECT_TRUE(says("'http' isn't a port."));
    EXPECT_EQ(studio->settings->mobileBridgePort, 0);
    const QString picture = studio.folder.filePath("section.png");
    screen.picture().save(picture);
    // The code is read from a picture of the window, so it must be legible as drawn. The second
    // phone below gets its port and PIN from nothing else.
    const QString link = runCommand("zbarimg", {"-q", "--raw", "--nodbus", picture}).output;
    const auto scanned = MobilePairingPayload::parse(link);
    ASSERT_TRUE(scanned);
    EXPECT_EQ(scanned->hostAddress, "studio.example");
    screen.click("Copy Pairing Link");
    EXPECT_EQ(studio.desktop.clipboardText(), link);
    EXPECT_TRUE(studio.desktop.clipboardIsConcealed());

    Phone second{scanned->port};
    EXPECT_EQ(second.pair(scanned->pin, "Tablet").status, 200);
    EXPECT_TRUE(says("Paired Mobile Devices (2)"));
    screen.click("Revoke");
    EXPECT_TRUE(says("Revoked 'Tablet'"));
    EXPECT_EQ(second.ask("GET vms").status, 401);
    screen.click("Test Bridge Health");
    EXPECT_TRUE(says("Healthy (HTTP 200"));

    std::optional<Sockets::Listener> stranger(std::in_place);
    screen.type("Port", QString::number(stranger->port));
    screen.click("Apply");
    EXPECT_TRUE(says("Another program has port"));
    const quint16 wanted = stranger->port;
    // The bridge still wants the port that was taken, so one poll after it is free is enough to
    // open it.
    stranger.reset();
    await(studio->poll());
    EXPECT_EQ(phones.mobileBridgeStatus->port, wanted);
    EXPECT_TRUE(screen.waitFor([&] { return !screen.text().contains("Another program has port"); }));

    await(phones.setMobileBridgeEnabled(false));
    EXPECT_TRUE(says("Enable Mobile Bridge Now"));
    // With the bridge off there is no HTTP answer, hence status 0.
    EXPECT_EQ(second.ask("GET health").status, 0);
    screen.click("Test Bridge Health");
    EXPECT_TRUE(phones.mobileBridgeFeedback->startsWith("✗ Mobile Bridge is OFF"));
}

TEST(Phones, NobodyIsAdvisedToBootForADisplayThatNeverComes) {
    const PairedStudio studio([](VMMachineSpec& machine) {
        machine.architecture = VMArchitecture::x86_64QEMU;
        machine.bootMode = VMBootMode::legacyBIOS;
    });
    const std::string screen = studio.ask("GET", "screen").told().toStdString();
    EXPECT_THAT(screen, StartsWith("409 The display of a machine with a legacy BIOS can't be streamed."));
    // Input is refused in the same words as the picture, so neither answer suggests that booting
    // would help.
    EXPECT_EQ(studio.post("input", R"({"kind":"tap"})"), screen);
}

TEST(Phones, WhatIsRefusedIsNotOkAndAsksNothingOnTheDesktop) {
    VexoLanguage::setCurrent(VexoLanguage::tr); // phones are told in English all the same
    // Later tests get English back however this one ends.
    const auto restored = qScopeGuard([] { VexoLanguage::setCurrent(VexoLanguage::en); });
    PairedStudio studio([](VMMachineSpec& machine) { machine.cameByLink = true; });
    EXPECT_THAT(studio.act("start"), StartsWith("400 'Box' came by a link"));
    // The same refusal reaches the desktop in its own language, though the phone got it in
    // English.
    EXPECT_THAT(qPrintable(studio.error()), StartsWith("'Box' bir bağlantıyla geldi"));
    for (const char* action : {"burner", "hibernate", "stop", "forceStop", "reclaimRAM"})
        EXPECT_THAT(studio.act(action), StartsWith("400 ")) << action;
    for (const char* body : {"{}", R"({"line":""})", R"({"sendCtrlC":true})"})
        EXPECT_THAT(studio.post("serial", body), StartsWith("400 ")) << body;
    EXPECT_THAT(studio.post("exec", R"({"command":"id"})"), StartsWith("400 "));
    EXPECT_THAT(studio.post("drop", "bytes"), StartsWith("400 "));
    EXPECT_EQ(studio.post("input", R"({"kind":"tap"})"), "409 Display input unavailable.");
    EXPECT_EQ(studio.ask("GET", "screen").status, 409);

    EXPECT_THAT(studio.post("action", R"({"action":"snapshot","snapshotName":" Away "})"),
                HasSubstr("snapshot 'Away' for"));
    studio.report(VMRunState::running);
    // The stopped machine could be saved, the running one is refused, so the count below stays at
    // 1.
    EXPECT_THAT(studio.act("snapshot"), StartsWith("400 "));
    EXPECT_TRUE(studio.phone.ask("GET vms").body.contains(R"("snapshotCount":1,)"));
    studio.report(VMRunState::stopped);
}

TEST(Phones, DriveARealGuest) {
    PairedStudio studio([](VMMachineSpec& machine) { SshGuest::arm64().installLight(machine); });
    const auto consoleShows = [&](const char* text) { return studio.ask("GET", "console").body.contains(text); };
    studio->selectedSection = VMStudioSection::dashboard;
    ASSERT_EQ(studio.act("startHeadless"), "200 Booting 'Box' in Headless Serial Mode…");
    // The guest can't take files yet. The phone gets its 200 all the same, and the file has to
    // arrive once the guest can be reached.
    EXPECT_THAT(studio.post("drop?name=early.txt", "sent while it boots"), StartsWith("200 "));
    ASSERT_TRUE(eventually([&] { return studio->status(studio.id()).isLive(); }, 300));
    // A live machine may not take commands yet; running "true" with this much patience waits until
    // it does.
    await(studio->guests().runInGuest(studio.id(), {.text = "true", .patience = 300s}), 400s);
    const auto early = [&] { return SshGuest::arm64().run(studio.id(), "cat ~/*/early.txt").output; };
    EXPECT_TRUE(eventually([&] { return early() == "sent while it boots"; }));
    EXPECT_EQ(studio.act("startHeadless"), "200 'Box' is already running.");
    EXPECT_EQ(*studio->selectedSection, VMStudioSection::dashboard) << "Somebody may be at work there.";

    // The typed line holds no 42, so "serial-42" can only come from a shell that did the sum, not
    // from the echo of the input. The json delimiter is needed because the text contains a
    // parenthesis followed by a quote, which would end a plain raw string.
    EXPECT_THAT(studio.post("serial", R"json({"line":"echo serial-$((6*7))"})json"), StartsWith("200 "));
    EXPECT_TRUE(eventually([&] { return consoleShows("serial-42"); }));
    EXPECT_THAT(studio.post("drop?name=note.txt", "from the phone"), StartsWith("200 "));
    // The answer says only that the command was taken; its output is looked for in the console
    // afterwards.
    EXPECT_THAT(studio.post("exec", R"({"command":"cat ~/*/note.txt"})"), StartsWith("200 "));
    EXPECT_TRUE(eventually([&] { return consoleShows(R"("output":"from the phone")"); }));
    EXPECT_THAT(studio.act("reclaimRAM"), StartsWith("200 "));
    EXPECT_THAT(studio.act("forceStop"), StartsWith("200 "));
    EXPECT_TRUE(eventually([&] { return studio->status(studio.id()).state == VMRunState::stopped; }));
}

} // namespace
