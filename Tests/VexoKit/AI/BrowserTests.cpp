#include "Platform/Foundation/Files.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Chromium.h"
#include "Tests/VexoKit/AI/CannedServer.h"
#include "VexoKit/AI/Browser/VexoBrowserAutomationBridge.h"
#include "VexoKit/AI/Browser/VexoWebPageAgentBridge.h"
#include <gtest/gtest.h>

using namespace VexoWebPageAgentBridge;

TEST(PageScripts, ReadAndUseARealPage) {
    CannedServer server;
    server.replies["/"] = {{200, "text/html", R"html(<!doctype html><title>Shop</title>
        <input placeholder=Name oninput="window.typed = this.value" onkeydown="window.pressed = event.key">
        <input type=password value=hush><button hidden>Gone</button><div contenteditable=true>old</div>
        <button onclick="document.querySelector('p').textContent = 'Ordered'">Go</button><span id=host></span>
        <input type=file id=upload hidden>
        <main><p>Welcome</p><div style="height:5000px"></div></main>
        <script>host.attachShadow({mode: 'open'}).innerHTML = '<button disabled>Deep</button>'</script>)html"}};
    Chromium browser;
    browser.open(server.url("/"));
    const auto run = [&](const QString& script) {
        return QJsonDocument::fromJson(browser.evaluate(script).toString().toUtf8());
    };
    const auto snapshot = [&] {
        return formatCompactSnapshot(browser.evaluate(snapshotScript({.diff = true})).toString());
    };

    EXPECT_EQ(snapshot(),
              "PAGE: Shop | " + server.url("/") +
                  "\nREFS (5):\n@e1 [input] \"Name\"\n@e2 [input:password] val=\"••••\"\n"
                  "@e3 [textbox] \"old\"\n@e4 [button] \"Go\"\n@e5 [button] \"Deep\" (disabled)\nCONTENT:\nWelcome");
    EXPECT_TRUE(snapshot().endsWith("No changes since previous snapshot."));
    EXPECT_EQ(run(clickScript("text=go"))["clicked"], "Go");
    EXPECT_TRUE(snapshot().endsWith("[total refs: 5, +0/-0]\nNEW CONTENT:\nOrdered"));
    EXPECT_EQ(run(extractTextScript(0))["text"], "Ordered");

    const QString awkward = "\"); alert(1); \\ </script> %1 ğ";
    EXPECT_EQ(run(fillScript("@1", awkward))["mode"], "input");
    EXPECT_EQ(browser.evaluate("typed"), awkward);
    run(pressKeyScript("Enter"));
    EXPECT_EQ(browser.evaluate("pressed"), "Enter");
    run(fillScript("@e3", "new"));
    EXPECT_EQ(run(inspectTargetScript("@e3"))["label"], "new");
    EXPECT_EQ(run(fillScript("@e4", "x"))["error"], "Target is not an editable field (button)");
    EXPECT_EQ(run(fillScript("#upload", "x"))["error"], "Target is not an editable field (input)");
    EXPECT_EQ(run(clickScript("@e9"))["error"], "Target not found: @e9");

    EXPECT_EQ(run(scrollScript("BOTTOM", 0))["progressPercent"], 100);
    EXPECT_GT(browser.evaluate("scrollY").toDouble(), 1000);
}

TEST(RiskGuard, KnowsItsWordsHoweverTheyAreWritten) {
    for (const char* label :
         {"SİL", "SIL", "KALDIR", "Delete\nfile", "Pay now", "YANITLA", "[name=delete]", "send-button"})
        EXPECT_TRUE(isRiskyAction("@e5", label)) << label;
    for (const char* label : {"", "payment details", "Silver"}) EXPECT_FALSE(isRiskyAction("@e5", label)) << label;
}

TEST(BrowserBridge, ReleasesWhatItOpenedWhateverComesOfIt) {
    CannedServer server;
    QTemporaryDir folder;
    const VexoBrowserAutomationBridge bridge(server.server.port(), folder.path());
    const auto lookUp = [&] { return await(bridge.ephemeralWebLookup("https://a.example", "me")); };
    const auto released = [&] {
        return eventually([&] { return server.asked.last().body.value("deleteProfile").toBool(); });
    };
    Platform::Files::replace(folder.filePath("token"), "123456789012345\n");
    EXPECT_THROW(lookUp(), VexoBrowserAutomationError);
    EXPECT_TRUE(server.asked.isEmpty());

    Platform::Files::replace(folder.filePath("token"), "1234567890123456\n");
    server.says("/api/agent/open", R"({"snapshot":{"compactText":""}})");
    server.says("/api/agent/snapshot", R"({"text":"Hello"})");
    EXPECT_EQ(lookUp(), "Hello");
    EXPECT_TRUE(released());
    EXPECT_EQ(server.asked.last().headers["authorization"], "Bearer 1234567890123456");
    server.says("/api/agent/snapshot", R"({"error":"crashed"})", 500);
    EXPECT_THROW(lookUp(), VexoBrowserAutomationError);
    EXPECT_TRUE(released());

    EXPECT_FALSE(await(bridge.openExternalLink("https://a.example", "me", true)));
    server.says("/api/health", R"({"ok":true})");
    EXPECT_TRUE(await(bridge.openExternalLink("https://a.example", "me", true)));
    EXPECT_EQ(server.asked.last().path, "/api/agent/release");
}
