/*
 * Checks the shell's menus in two ways: as lists of elements whose enabled state and actions the
 * tests call directly, and as live QAction objects in the active window. The test application's
 * desktop holds the answers to file choosers, text fields and buttons, so they have to be set
 * before the action that asks for them. What came of an action is read from the model, the status
 * or the error text, with eventually() where it arrives later.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Root.h"
#include "Tests/VexoVM/Shell/TestApplication.h"
#include "VexoVM/Shell/ApplicationMenus.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using enum VMRunState;

namespace {

// An item without an isEnabled function counts as enabled, so the null check has to come before
// the call. Elements that aren't items, which have no title to compare, are passed over.
QStringList enabled(const QList<VexoMenuElement>& menu) {
    QStringList titles;
    for (const auto& element : menu)
        if (const auto* item = std::get_if<VexoMenuElement::Item>(&element.value))
            if (!item->isEnabled || item->isEnabled()) titles << item->title();
    return titles;
}

TEST(ApplicationMenus, MachineItemsFollowTheSelectedMachinesState) {
    TestApplication application({"web", "db"});
    // Built once, before the loop, so every later enabled(menu) has to see the state reported just
    // before it. The function means machine 1, the index that report() changes.
    const auto menu = machineMenu(application.model(), [&] { return (*application.model().machines)[1].id; });
    for (const VMRunState state : Platform::allCases<VMRunState>()) {
        SCOPED_TRACE(qPrintable(facts(state).labelEN));
        application.report(state, 1);
        const QStringList titles = enabled(menu);
        // With paused, for example, hibernating and shutting down are offered but hot-plugging
        // isn't, as that wants running alone.
        const bool up = state == running || state == paused;
        EXPECT_EQ(titles.contains("Hibernate (Save RAM State)"), up);
        EXPECT_EQ(titles.contains("Close / Shut Down VM…"), up);
        EXPECT_EQ(titles.contains("Hot-Plug USB ISO…"), state == running);
        EXPECT_TRUE(titles.contains("Start / Resume Selected VM"));
    }
}

TEST(ApplicationMenus, AConsolesMenusMeanItsOwnMachine) {
    TestApplication application({"web", "db"});
    const auto machines = *application.model().machines;
    application.model().selectedMachineID = machines[0].id;
    const auto mountIn = [&](const QString& windowTitle, const QString& image) {
        // ASSERT_TRUE leaves only the lambda, not the test.
        ASSERT_TRUE(eventually([&] {
            return QApplication::activeWindow() && QApplication::activeWindow()->windowTitle().startsWith(windowTitle);
        }));
        application.desktop.choices = {{image}};
        for (QAction* action : QApplication::activeWindow()->findChildren<QAction*>())
            if (action->text() == "Mount ISO Installer…") action->trigger();
        EXPECT_TRUE(eventually([&] { return application.status().endsWith(image); }));
        EXPECT_TRUE(eventually([&] { // where it was chosen: the studio may be hidden
            return std::ranges::any_of(UI::Root::all(), [&](UI::Root* part) {
                return QApplication::activeWindow()->isAncestorOf(part) &&
                       UI::textWithin(part->element()).contains(application.status());
            });
        }));
    };
    application.app->launch({});
    mountIn("VexoVM", "selected.iso");
    // The test selected 'web' and leaves it at that: a console menu that went by this selection
    // would put own.iso there and fail both checks below.
    application.model().onOpenConsoleWindow(machines[1].id);
    mountIn("db", "own.iso");
    EXPECT_EQ(application.model().machine(machines[0].id)->isoInstallerPath, "selected.iso");
    EXPECT_EQ(application.model().machine(machines[1].id)->isoInstallerPath, "own.iso");
}

TEST(ApplicationMenus, WithoutAMachineOnlyItsItemsAreDisabled) {
    TestApplication application;
    const MeantMachine none = [] { return std::nullopt; };
    EXPECT_EQ(enabled(machineMenu(application.model(), none)), QStringList());
    const auto file = fileMenu(application.model(), none, [] {});
    EXPECT_FALSE(enabled(file).contains("Mount ISO Installer…"));
    // Counts the items that need no machine; another such item changes this number.
    EXPECT_EQ(enabled(file).size(), 6);
}

// The file was chosen for this import, so its name doesn't decide: what is wrong with it is said.
TEST(ApplicationMenus, AnImportAnswersWhateverTheChosenFileIsCalled) {
    TestApplication application;
    const QTemporaryDir folder;
    const QString file = folder.filePath("renamed.json");
    Platform::Files::replace(file, "neither this nor that");
    application.desktop.fieldText = "a long password";
    int imports = 0;
    for (const auto& element : fileMenu(application.model(), {}, [] {})) {
        const auto* item = std::get_if<VexoMenuElement::Item>(&element.value);
        if (!item || !item->title().startsWith("Import")) continue;
        ++imports;
        // Closes the message of the item before. Otherwise error() would still be filled and the
        // wait below would end at once.
        application.model().news.closeIf([](const VMNews&) { return true; });
        application.desktop.choices = {{file}};
        if (item->title().contains("Vault")) application.desktop.buttons = {"Decrypt & Import"};
        item->action();
        EXPECT_TRUE(eventually([&] { return !application.error().isEmpty(); })) << qPrintable(item->title());
    }
    // Without this count the test would also pass if the loop found no import at all.
    EXPECT_EQ(imports, 4);
}

TEST(ApplicationMenus, NavigateOpensTheStudioAtTheSection) {
    TestApplication application;
    int opened = 0;
    const auto menu = navigateMenu(application.model(), [&] { ++opened; });
    EXPECT_EQ(menu.size(), 11);
    const auto& last = std::get<VexoMenuElement::Item>(menu.last().value);
    EXPECT_EQ(last.key, QKeySequence(Qt::CTRL | Qt::Key_9));
    last.action();
    EXPECT_EQ(opened, 1);
    EXPECT_EQ(*application.model().selectedSection, VMStudioSection::hostHardware);
}

} // namespace
