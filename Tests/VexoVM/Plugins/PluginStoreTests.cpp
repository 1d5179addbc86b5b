/*
 * Takes plugins through the store's screen: installing, attaching, starting, editing and removing
 * them. The fixture shows the store with the editor as a sheet over it, which is open as long as
 * isPluginEditorPresented is true, so the tests wait for that value to turn false to know that a
 * save went through. They then read the result from the plugins object behind the screen. Several
 * steps finish later than the click that starts them and have to be waited for.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Plugins/VMPluginEditorSheet.h"
#include "VexoVM/Plugins/VMPluginsStudioView.h"
#include <QDir>
#include <QWindow>

namespace {

class PluginStore : public testing::Test {
protected:
    // The screen is taken down first, while the studio it shows still exists. Deleting the plugins
    // folder then keeps installed plugins out of the next test.
    ~PluginStore() override {
        screen.root.dismantle();
        QDir(plugins.pluginEngine.pluginsRootURL).removeRecursively();
    }

    // The studio has to stay the first member, as the two below are initialised from it.
    TestStudio studio{{"Box"}};
    VMStudioPlugins& plugins = studio->plugins();
    Screen screen{UI::Component([this] {
                      return VMPluginsStudioView(*studio.studio).sheet(plugins.isPluginEditorPresented, [this] {
                          return VMPluginEditorSheet(*studio.studio);
                      });
                  }),
                  {1000, 1400}};
};

TEST_F(PluginStore, FromTheCatalogToAMachineAndBack) {
    screen.click("Custom");
    EXPECT_FALSE(screen.shows("PostgreSQL"));
    screen.click("Plug In");
    EXPECT_TRUE(screen.shows("PLUGGED"));
    screen.click("Attach to VM");
    screen.click("Box");
    EXPECT_EQ(plugins.find("own-script")->state.attachedVMIDs, QList{studio.id()});

    QFile script(studio.folder.filePath("my script"));
    // exec turns the shell into sleep, so the daemon is one process that outlasts the test. The
    // name has a blank to see that the path is passed on whole, and flush is needed because the
    // file stays open.
    ASSERT_TRUE(script.open(QIODevice::WriteOnly) && script.write("exec sleep 900\n") && script.flush());
    studio.desktop.choices = {{script.fileName()}};
    screen.click("Change…");
    ASSERT_TRUE(screen.waitFor(
        [&] { return plugins.find("own-script")->state.configValues.values().contains(script.fileName()); }));
    screen.click("Start Daemon");
    ASSERT_TRUE(screen.waitFor([&] { return studio.status() == "Started 'Your Own Script'."; }));
    EXPECT_TRUE(screen.shows("LIVE"));

    studio.desktop.buttons = {"Remove"};
    screen.click("Remove Plugin");
    EXPECT_TRUE(screen.waitFor([&] { return screen.shows("Plug In"); }));
    // Removing the plugin must also have stopped its daemon, which was still running.
    EXPECT_TRUE(plugins.runningPlugins().isEmpty());
}

TEST_F(PluginStore, TheEditorKeepsWhatWasTypedWhenItRefuses) {
    screen.click("New Plugin");
    screen.type("Name", "Mine");
    // This ID would lead out of the plugins folder. After the refusal only the ID is typed again,
    // so the name found at the end is the one typed before.
    screen.type("ID", "../up");
    screen.click("Save Plugin");
    EXPECT_TRUE(screen.text().contains("plain folder name"));
    screen.type("ID", "mine");
    screen.click("Save Plugin");
    ASSERT_TRUE(screen.waitFor([&] { return !*plugins.isPluginEditorPresented; }));
    EXPECT_EQ(plugins.find("mine")->manifest.name, "Mine");
    EXPECT_TRUE(plugins.find("mine")->isTrusted());
}

TEST_F(PluginStore, ADoubleClickOnABinTakesOnlyItsOwnRow) {
    plugins.presentVisualPluginEditor(VMPluginManifest{
        .id = "mine", .name = "Mine", .portForwards = {{"Web", 8080, 80}, {"Mail", 8025, 25}, {"Names", 8053, 53}}});
    screen.settle();
    const auto bin = [&] { return QPointF(screen.widget("Remove")->mapTo(&screen.front(), QPoint(5, 5))); };
    ASSERT_TRUE(eventually([&] { return screen.scroll({300, 300}, 100), bin().y() < 400; }));
    eventually([] { return false; }, 1); // a sheet that has just come takes no press
    // Taken once, so that both clicks hit the same spot although the rows move up after the first.
    const QPointF at = bin(), onScreen = screen.front().mapToGlobal(at);
    for (int i = 0; i < 2; ++i) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            const auto held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
            QMouseEvent event(type, at, onScreen, Qt::LeftButton, held, Qt::NoModifier);
            // The presses are 150 ms apart, a double click at Qt's usual interval. Settling in
            // between lets the "Web" row go, so the second press falls where "Mail" has moved up,
            // and "Mail" must survive it.
            event.setTimestamp(5000 + 150 * i);
            QCoreApplication::sendEvent(screen.front().windowHandle(), &event);
        }
        screen.settle();
    }
    screen.click("Save Plugin");
    ASSERT_TRUE(screen.waitFor([&] { return !*plugins.isPluginEditorPresented; }));
    const auto ports = plugins.find("mine")->manifest.portForwards;
    ASSERT_EQ(ports.size(), 2);
    EXPECT_EQ(ports[0].label, "Mail");
}

TEST_F(PluginStore, AnInstalledPluginKeepsItsID) {
    ASSERT_TRUE(studio.request(plugins.installCatalogPlugin("nginx")));
    screen.settle();
    screen.click("Edit…");
    EXPECT_FALSE(screen.widget("ID")->isEnabled());
    screen.type("Name", "My Web");
    screen.click("Save Plugin");
    ASSERT_TRUE(screen.waitFor([&] { return !*plugins.isPluginEditorPresented; }));
    // Saving under the same ID changes the plugin in place and adds no second one.
    ASSERT_EQ(plugins.installedPlugins->size(), 1);
    EXPECT_EQ(plugins.find("nginx")->manifest.name, "My Web");
}

TEST_F(PluginStore, SavingAnUntouchedFormChangesNothing) {
    // An argument with a break in it, an empty last argument, and a value whose second line looks
    // like a variable b=c. A form that simply split its text at the breaks would save something
    // else.
    const VMPluginManifest awkward{
        .id = "awkward",
        .name = "Awkward",
        .executionMode = VMPluginExecutionMode::hostDaemon,
        .hostCommand = VMPluginHostCommand{"sh", {"-c", "echo one\necho two", ""}, {{"LINES", "a\nb=c"}}}};
    for (const VMPluginManifest& manifest :
         {awkward, *VMPluginCatalog::find("jupyter"), *VMPluginCatalog::find("ollama")}) {
        plugins.presentVisualPluginEditor(manifest);
        screen.settle();
        screen.click("Save Plugin");
        ASSERT_TRUE(screen.waitFor([&] { return !*plugins.isPluginEditorPresented; }));
        EXPECT_EQ(Json::write(plugins.find(manifest.id)->manifest), Json::write(manifest));
    }
}

} // namespace
