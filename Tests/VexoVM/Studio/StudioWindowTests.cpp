/*
 * Shows the studio's main window, command palette and menu bar popover on a scripted desktop and
 * works them with clicks, keys and drops. StudioWindow joins the model's fixture to a screen:
 * window->x reaches the view model, window.studio the fixture and window.screen the widgets. Tests
 * change the model or report a run state, let the screen settle so that the widgets follow, and
 * then look at what is shown, or go the other way and check the model after a click. The language
 * is shared by the whole process, so a test that switches it sets it back to English.
 */
#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Files.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Studio/MainVMStudioView.h"
#include "VexoVM/Studio/MenuBarVMPopoverView.h"

namespace {

// The picture test uses a state's number as an index into this list, so it must have more entries
// than the highest VMRunState value. Names of very different length try the room in the rows and
// the header.
const QStringList names{"Ubuntu 24.04", "Debian 12 build server",
                        "Fedora",       "Windows 11 for the accounting department",
                        "FreeBSD 14",   "Android",
                        "macOS 15",     "Alpine",
                        "NAS"};

// One machine for each state, of every kind of guest.
void dress(VMStore::PersistedState& state) {
    using enum VMGuestOS;
    // The nine entries match the nine names and the % 9 below. The first two machines also get
    // tags, a lock and a network condition, so at least two must exist.
    const VMGuestOS guests[] = {linux, linux, linux, windows, bsd, android, macOS, linux, other};
    for (int i = 0; i < state.machines.size(); ++i) {
        state.machines[i].guestOS = guests[i % 9];
        state.machines[i].distroLabel = facts(guests[i % 9]).displayName;
    }
    state.machines[0].tags = {"web", "staging"};
    state.machines[1].tags = {"continuous-integration"};
    state.machines[1].isLocked = true;
    state.machines[1].networkConditionProfile = VMNetworkConditionProfile::edge2G;
}

// The view refers to the model inside studio, so studio is declared before screen: it is built
// first and destroyed last. The comma in the initialiser installs the look before the view is
// built.
struct StudioWindow {
    StudioWindow(const QStringList& names, const std::function<void(VMStore::PersistedState&)>& edit = {},
                 QSize size = {1060, 680})
        : studio(names, edit)
        , screen((installVexoLook(VexoProductPalette::deepCobalt), MainVMStudioView(*studio.studio)), size) {}
    ~StudioWindow() { screen.root.dismantle(); }
    VMStudioViewModel* operator->() const { return studio.studio.get(); }

    // Gives the titles of a row's context menu, with "-" for a separator, or an empty list if no
    // menu has opened. The menu is closed again, since an open popup would catch the next click.
    QStringList menuOf(const QString& machine) {
        screen.click(machine, Qt::RightButton);
        QStringList titles;
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        if (!menu) return titles;
        for (const auto* action : menu->actions()) titles << (action->isSeparator() ? "-" : action->text());
        menu->close();
        screen.settle();
        return titles;
    }

    TestStudio studio;
    Screen screen;
};

TEST(StudioWindow, WhatCanBeStoppedOffersThatBeforeItsFirstPercentage) {
    StudioWindow window({"web"});
    // Progress alone can't be stopped and so offers no Cancel. Asking it for disk work is what
    // makes the button appear, and its stop token is where the click arrives. No percentage has
    // been reported up to then.
    const auto progress = window->work().showProgress("Importing…");
    window.screen.settle();
    EXPECT_FALSE(window.screen.shows("Cancel"));
    const VMDiskWork work = progress.diskWork();
    window.screen.settle();
    window.screen.click("Cancel");
    EXPECT_TRUE(work.stop.stop_requested());
}

TEST(StudioWindow, WhatIsTypedAboutAMachineOutlastsALookElsewhere) {
    StudioWindow window({"web", "db"}, {}, {1060, 1400});
    const QString notes = "Notes (setup hints, local URLs, reminders)";
    // Multi-line editors have a plainText property and a QLineEdit has none, so an invalid value
    // means that the field is a line edit.
    const auto typed = [&](const QString& field) {
        const QVariant text = window.screen.widget(field)->property("plainText");
        return text.isValid() ? text.toString() : window.screen.widget<QLineEdit>(field)->text();
    };
    window.screen.click("Edit Name / Notes");
    window.screen.type(notes, "port 8080");
    // Leaves the form in two ways, by another inspector tab and by another section, so the draft
    // can't live in the widgets alone.
    window->selectedInspectorTab = VMInspectorTab::portForwards;
    window.screen.settle();
    window->selectedSection = VMStudioSection::dashboard;
    window.screen.settle();
    window->selectedInspectorTab = VMInspectorTab::computeAndBoot;
    window->selectedSection = VMStudioSection::machines;
    window.screen.settle();
    EXPECT_EQ(typed(notes), "port 8080");
    window->selectedMachineID = window.studio.id(1);
    window.screen.settle();
    EXPECT_EQ(typed(notes), "");
    // The record changes while a draft of its notes is waiting. On return the notes still show the
    // draft, but the untouched name shows "shop": a draft covers single fields and not the whole
    // form.
    window->updateMachine(window.studio.id(0), [](VMMachineSpec& machine) { machine.name = "shop"; });
    window->selectedMachineID = window.studio.id(0);
    window.screen.settle();
    EXPECT_EQ(typed(notes), "port 8080");
    EXPECT_EQ(typed("Display Name"), "shop") << "what nobody has touched follows the record";
    window.screen.click("Reset");
    EXPECT_EQ(typed(notes), "");
}

// Neither lost by a look elsewhere, nor in the way of another machine.
TEST(StudioWindow, ADraftBelongsToItsMachine) {
    using enum VMStudioSection;
    StudioWindow window({"dev", "web"}, {}, {1060, 1400});
    const QUuid dev = window.studio.id(0), web = window.studio.id(1);
    // Each row names where a field is found. The tab matters for the machines section; the rows of
    // other sections carry one merely to fill the place.
    const std::tuple<VMStudioSection, VMInspectorTab, QString> forms[] = {
        {machines, VMInspectorTab::guestExec, "Enter shell command to execute inside guest…"},
        {machines, VMInspectorTab::serialConsole, "Send shell command to guest serial TTY…"},
        {machines, VMInspectorTab::storageAndDisks, "Data Disk"},
        {machines, VMInspectorTab::portForwards, "Label"},
        {snapshots, VMInspectorTab::portForwards, "Name"},
        {cloudInitAndDiskLab, VMInspectorTab::portForwards, "Host name"},
        {cloudInitAndDiskLab, VMInspectorTab::portForwards, "Computer name"}};
    window->images().firstBootLogin = VMStudioImages::FirstBootLogin{{"linux", "windows"}, "ssh-ed25519 AAAA"};
    const auto go = [&](const QUuid& id, VMStudioSection section, VMInspectorTab tab) {
        window->selectedMachineID = id;
        window->selectedSection = section;
        window->selectedInspectorTab = tab;
        window.screen.settle();
    };
    for (const auto& [section, tab, field] : forms) {
        const auto typed = [&] { return window.screen.widget<QLineEdit>(field)->text(); };
        go(dev, section, tab);
        window.screen.type(field, "rm -rf build");
        go(web, section, tab);
        // Not compared with an empty text, because a field may begin with a default of its own.
        // What counts is that the other machine's draft isn't shown.
        EXPECT_NE(typed(), "rm -rf build") << qPrintable(field);
        go(dev, dashboard, tab);
        go(dev, section, tab);
        EXPECT_EQ(typed(), "rm -rf build") << qPrintable(field);
    }
    go(dev, machines, VMInspectorTab::guestExec);
    // Running commands are counted per machine, so one at 'web' must not make the form of 'dev'
    // look busy.
    window->guests().runningCommands.set(web, 1);
    window.screen.settle();
    EXPECT_FALSE(window.screen.shows("Running…"));
    window->guests().runningCommands.set(dev, 1);
    window.screen.settle();
    EXPECT_TRUE(window.screen.shows("Running…"));
}

TEST(StudioWindow, WhatIsTypedForNoMachineOutlastsALookElsewhereToo) {
    using enum VMStudioSection;
    StudioWindow window({"dev", "web"}, {}, {1060, 1400});
    window->images().firstBootLogin = VMStudioImages::FirstBootLogin{{"linux", "windows"}, "ssh-ed25519 AAAA"};
    const auto field = [&](const QString& name) { return window.screen.widget<QLineEdit>(name); };
    for (const auto& [section, name] : {std::pair(stacks, "Name"), std::pair(templates, "Image reference"),
                                        std::pair(portForwards, "Port"), std::pair(cloudInitAndDiskLab, "Linux guests"),
                                        std::pair(mobileCompanion, "Optional Tailscale / Custom Host")}) {
        window->selectedSection = section;
        window.screen.settle();
        window.screen.type(name, "4711");
        window->selectedSection = dashboard;
        // Another machine is selected on the way, which must not matter to these forms, as their
        // drafts belong to no machine.
        window->selectedMachineID = window.studio.id(1);
        window.screen.settle();
        window->selectedSection = section;
        window.screen.settle();
        EXPECT_EQ(field(name)->text(), "4711") << name;
    }

    // The port still holds the 4711 typed in the loop, so Apply saves it without further typing.
    // Saving ends the draft; otherwise it would hide the 4712 that is set from outside afterwards.
    window->selectedSection = portForwards;
    window.screen.settle();
    window.screen.click("Apply");
    EXPECT_EQ(window->settings->localDomainGatewayPort, 4711);
    window->updateSettings([](VexoVMSettings& settings) { settings.localDomainGatewayPort = 4712; });
    window.screen.settle();
    EXPECT_EQ(field("Port")->text(), "4712") << "what was saved follows the settings again";
}

TEST(StudioWindow, EscapePutsAPluginAsideAndCancelDropsIt) {
    StudioWindow window({"dev"});
    // Opens the editor anew on each call, so what it returns has outlived the closing before it.
    const auto name = [&] {
        window->plugins().presentVisualPluginEditor();
        window.screen.settle();
        return window.screen.widget<QLineEdit>("Name")->text();
    };
    EXPECT_EQ(name(), "");
    window.screen.type("Name", "Mine");
    window.screen.key(Qt::Key_Escape);
    // Has to be checked before name() is called, which opens the editor again.
    EXPECT_FALSE(*window->plugins().isPluginEditorPresented);
    EXPECT_EQ(name(), "Mine");
    window.screen.click("Cancel");
    EXPECT_EQ(name(), "");
}

TEST(StudioWindow, SettingsKeepWhatIsChosenThere) {
    StudioWindow window({"web"}, {}, {1060, 1400});
    window->selectedSection = VMStudioSection::settings;
    window.screen.settle();
    window.screen.click("Auto snapshot before every regular VM boot");
    EXPECT_TRUE(window->settings->autoSnapshotBeforeBoot);
    // The scripted answer to the folder dialog that Choose… opens.
    window.studio.desktop.choices = {{"/machines"}};
    window.screen.click("Choose…");
    EXPECT_EQ(window->settings->vmStorageRootPath, "/machines");
    EXPECT_TRUE(window.screen.shows("When Quitting VexoVM (Ctrl+Q)"));
    if (qEnvironmentVariableIsSet("PICTURES"))
        window.screen.picture(qEnvironmentVariable("PICTURES") + "/settings.png");
    // The settings stay open during the switch, so the text has to change in place.
    VexoLanguage::setCurrent(VexoLanguage::tr);
    window.screen.settle();
    EXPECT_TRUE(window.screen.shows("VexoVM Pro Tercihleri"));
    VexoLanguage::setCurrent(VexoLanguage::en);
}

} // namespace

// With PICTURES=FOLDER the pictures are kept there, to be looked at.
TEST(StudioWindow, ShowsEveryStateInBothLanguagesWideAndNarrow) {
    const QString folder = qEnvironmentVariable("PICTURES");
    StudioWindow window(names, dress);
    // Creates an empty saved state for the machine that is to be shown as hibernated, before that
    // state is reported.
    ASSERT_TRUE(QFile(window.studio.machine(int(VMRunState::hibernated)).savedStatePath()).open(QFile::WriteOnly));
    // Each state goes to the machine with the same number. Stopped is left out because that is how
    // the machines begin.
    for (const auto state : Platform::allCases<VMRunState>())
        if (state != VMRunState::stopped) window.studio.report(state, int(state));
    // Two languages, two sizes and nine machines make 36 views, and as many pictures if a folder
    // is given.
    for (const VexoLanguage language : {VexoLanguage::en, VexoLanguage::tr})
        for (const QSize size : {QSize(1060, 680), QSize(1600, 1000)}) {
            VexoLanguage::setCurrent(language);
            window.screen.root.resize(size);
            for (int i = 0; i < names.size(); ++i) {
                window->selectedMachineID = window.studio.id(i);
                window.screen.settle();
                EXPECT_TRUE(window.screen.shows(names[i]));
                const auto state = window->status(window.studio.id(i)).state;
                const QString label = language == VexoLanguage::en ? facts(state).labelEN : facts(state).labelTR;
                auto* pill = window.screen.find(label);
                ASSERT_TRUE(pill) << label.toStdString();
                // All of it has room, so that nothing is pushed over the edge.
                const QString last = language == VexoLanguage::en ? "New VM" : "Yeni VM";
                // The last button of the header must end inside the window. A label or name that
                // takes too much room would push it over the right edge.
                EXPECT_LT(window.screen.find(last)->frameInWindow().right(), size.width()) << label.toStdString();
                if (!folder.isEmpty())
                    window.screen.picture(
                        QString("%1/studio-%2-%3-%4.png").arg(folder, language.rawValue()).arg(size.width()).arg(i));
            }
        }
    VexoLanguage::setCurrent(VexoLanguage::en);
}

TEST(StudioWindow, ARowSelectsItsMachineAndStaysWithTheSnapshots) {
    StudioWindow window({"One", "Two"});
    struct {
        VMStudioSection before, after;
    } const cases[] = {{VMStudioSection::settings, VMStudioSection::machines},
                       {VMStudioSection::snapshots, VMStudioSection::snapshots}};
    for (const auto& [before, after] : cases) {
        // The selection is taken away in each round, so that the click has to make it. The
        // snapshots follow the selected machine and therefore stay open, while the settings give
        // way to the machines.
        window->selectedMachineID = std::nullopt;
        window->selectedSection = before;
        window.screen.settle();
        window.screen.click("Two");
        EXPECT_EQ(*window->selectedMachineID, window.studio.id(1));
        EXPECT_EQ(*window->selectedSection, after);
    }
}

TEST(StudioWindow, AMachinesMenuFitsItsState) {
    StudioWindow window({"One"});
    // Expected menus as menuOf returns them, joined with "|". The parts build on one another: live
    // begins with the console and goes on with files, and always closes the menu in whatever state
    // the machine is.
    const QString always = "Rename VM…|Clone|Reveal VM Bundle in File Manager|-|Delete VM",
                  atRest = "Boot VM|Launch Burner Sandbox|-|",
                  files = "Send Files or Folders…|Copy Browser Drop Portal URL|Open Received Files Folder|"
                          "Install / Mount VexoTools|-|",
                  live = "Open Console Display|" + files;
    struct {
        VMRuntimeStatus status;
        QString first;
        bool hasLegacyBIOS = false;
    } const cases[] = {
        {{.state = VMRunState::stopped}, atRest},
        {{.state = VMRunState::error}, atRest},
        {{.state = VMRunState::hibernated}, "Instant Resume|Launch Burner Sandbox|-|"},
        {{.state = VMRunState::starting}, ""},
        {{.state = VMRunState::stopping}, "Open Console Display|Force Off…|-|"},
        {{.state = VMRunState::paused}, live + "Hibernate (Save RAM)|Shut Down VM…|-|"},
        {{.state = VMRunState::running, .isBurnerSession = true}, live + "Shut Down VM…|-|"},
        {{.state = VMRunState::running}, files + "Shut Down VM…|-|", true},
    };
    for (const auto& [status, first, hasLegacyBIOS] : cases) {
        window->updateMachine(window.studio.id(), [&](VMMachineSpec& machine) {
            // The architecture is the same in all rows, so the boot mode and the status alone make
            // the difference. With a legacy BIOS the running machine is expected to offer neither
            // the console display nor hibernation.
            machine.architecture = VMArchitecture::x86_64QEMU;
            machine.bootMode = hasLegacyBIOS ? VMBootMode::legacyBIOS : VMBootMode::efi;
        });
        if (status.state == VMRunState::hibernated) {
            ASSERT_TRUE(QFile(window.studio.machine().savedStatePath()).open(QFile::WriteOnly));
        }
        // The whole status goes in as the runtime would send it, because a run state alone
        // couldn't say that it is a burner session.
        window->runtimeController.onStatusChange(window.studio.id(), status);
        window.screen.settle();
        EXPECT_EQ(window.menuOf("One").join('|'), first + always);
    }
}

TEST(StudioWindow, AsksBeforeItDestroysAnything) {
    StudioWindow window({"One", "Two"});
    ASSERT_TRUE(QFile(window.studio.machine().savedStatePath()).open(QFile::WriteOnly));
    window.studio.report(VMRunState::hibernated);
    window.screen.settle();
    auto& alerts = window.studio.desktop.alerts;
    struct {
        QString action, confirm, question;
        std::function<bool()> isThere;
    } const cases[] = {
        {"Discard saved RAM hibernation state", "Discard", "Discard the saved RAM state of 'One'?",
         [&] { return window->status(window.studio.id()).state == VMRunState::hibernated; }},
        {"Delete VM", "Delete VM", "Delete 'One'?", [&] { return window->machines->size() == 2; }},
    };
    // Each action is tried first without an answer and then with the confirming one. Discarding
    // comes before deleting, since it needs the machine that the second case removes.
    for (const auto& [action, confirm, question, isThere] : cases)
        for (const bool confirms : {false, true}) {
            if (confirms) window.studio.desktop.buttons = {confirm};
            // Deleting is found in the row's context menu, which has to be opened first.
            // Discarding has a button in the window itself.
            if (action == "Delete VM") window.screen.click("One", Qt::RightButton);
            window.screen.click(action);
            // Unconfirmed, the thing must still be there; confirmed, it must go. Both are the one
            // condition isThere() != confirms.
            EXPECT_TRUE(window.screen.waitFor([&] { return isThere() != confirms; })) << action.toStdString();
            ASSERT_FALSE(alerts.isEmpty());
            EXPECT_EQ(alerts.last().message, question);
            EXPECT_TRUE(alerts.last().buttons.last().cancels && alerts.last().buttons.last().isDefault);
        }
}

TEST(StudioWindow, OneMachinesChangeConcernsItsRowAndTheSums) {
    QStringList names;
    for (int i = 0; i < 200; ++i) names << QString("Machine %1").arg(i);
    StudioWindow window(names, {}, {1600, 1000});
    // Read after the window is built, so that the difference counts the rebuilding for this one
    // change. Building all 200 rows again would be far above the limit of 10.
    const auto before = UI::ComponentElement::builds;
    window.studio.report(VMRunState::running, 3);
    window.screen.settle();
    EXPECT_LT(UI::ComponentElement::builds - before, 10);
    EXPECT_TRUE(window.screen.shows("1 ON"));
}

TEST(StudioWindow, TheFilterNarrowsTheListAndNotItsCount) {
    StudioWindow window({"Ubuntu", "Debian <b>12</b> & co"});
    // Blanks around the filter and its case don't matter, and the angle brackets are plain
    // characters: "<b>12" is found in the name as it is written, not treated as markup. The count
    // goes on showing both machines.
    window.screen.type("Filter VMs…", " <B>12 ");
    EXPECT_TRUE(window.screen.shows("Debian <b>12</b> & co"));
    EXPECT_EQ(window->filteredMachines().size(), 1);
    EXPECT_TRUE(window.screen.shows("2"));
    window.screen.type("Filter VMs…", "nothing");
    EXPECT_TRUE(window.screen.shows("No VM matches the filter."));
}

TEST(StudioWindow, ASectionOpensAtItsTopWhereverTheLastOneStood) {
    StudioWindow window({"web"});
    const auto topOfHost = [&] {
        window.screen.click("Host & Hardware");
        return window.screen.find("Architecture")->frameInWindow().top();
    };
    const double top = topOfHost();
    window.screen.click("Settings & Logs");
    // Moves the settings down by 400. If the sections shared one scroll position, the host section
    // would then open with its first lines out of place.
    window.screen.scroll({700, 300}, 400);
    EXPECT_EQ(topOfHost(), top);
}

TEST(StudioWindow, AnErrorHidesNoSuccessAndEachIsClosedByItself) {
    StudioWindow window({"One"});
    window->tell("Saved");
    window->warn("The disk is full");
    window.screen.settle();
    EXPECT_TRUE(window.screen.shows("The disk is full"));
    EXPECT_TRUE(window.screen.shows("Saved"));
    // Both messages have a Close of their own. The first click removes the error and leaves
    // "Saved", the second removes that too.
    window.screen.click("Close");
    EXPECT_EQ(window.studio.status() + window.studio.error(), "Saved");
    window.screen.click("Close");
    EXPECT_EQ(window.studio.status() + window.studio.error(), "");
}

TEST(StudioWindow, NewsStayWhereTheyAreWhenOthersComeAndGo) {
    StudioWindow window({"One"});
    auto& screen = window.screen;
    for (const QString text : {"First", "Second", "Third"}) window->warn(text);
    screen.settle();
    const auto top = [&](const QString& text) { return screen.find(text)->frameInWindow().top(); };
    const double first = top("First"), third = top("Third");
    // Closing the middle one leaves its place free, so the third keeps its position under the eyes
    // or the pointer of whoever is at it. A new message may not shift the others either.
    window->news.closeIf([](const VMNews& news) { return news.text == "Second"; });
    screen.settle();
    EXPECT_EQ(std::pair(top("First"), top("Third")), std::pair(first, third));
    window->tell("Fourth");
    screen.settle();
    EXPECT_EQ(std::pair(top("First"), top("Third")), std::pair(first, third));
}

TEST(StudioWindow, TakesTheFirstFileThatIsDropped) {
    StudioWindow window({"One"});
    const QTemporaryDir folder;
    // stack.YAML is deliberately not among them. The system's error for it in the last row shows
    // that the name was recognised as a blueprint despite its capitals and that reading was tried.
    for (const char* name : {"Setup.ISO", "b.iso", "notes.txt", "backup.tar.gz"})
        Platform::Files::replace(folder.filePath(name), "something");
    const auto url = [&](const char* name) { return QUrl::fromLocalFile(folder.filePath(name)).toString(); };
    struct {
        QStringList urls;
        bool isTaken;
        QString image, error; // what became of it
    } const cases[] = {
        {{"https://example.org/a.iso"}, false, {}, {}},
        {{"https://example.org/a.iso", url("Setup.ISO"), url("b.iso")}, true, folder.filePath("Setup.ISO"), {}},
        {{url("notes.txt"), url("b.iso")}, true, {}, {}},
        {{url("backup.tar.gz")}, true, {}, {}},
        {{url("stack.YAML")}, true, {}, folder.filePath("stack.YAML") + ": No such file or directory"},
    };
    // A drop is taken if it has a local file in it, and the first such file decides. So the ISO
    // after the web address is used, but the one after notes.txt is not, and nothing comes of that
    // drop.
    for (const auto& [urls, isTaken, image, error] : cases) {
        QMimeData data;
        data.setUrls(QUrl::fromStringList(urls));
        // childAt gives the innermost widget at that point, which need not take drops itself. The
        // way up through the parents finds the one that does, as Qt would for a real drag.
        auto* target = window.screen.root.childAt(600, 400);
        while (target && !target->acceptDrops()) target = target->parentWidget();
        ASSERT_TRUE(target);
        QDragEnterEvent enter({300, 300}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QCoreApplication::sendEvent(target, &enter);
        EXPECT_EQ(enter.isAccepted(), isTaken) << urls.first().toStdString();
        // A drag that was refused never becomes a drop, so the rest of the round doesn't apply.
        if (!isTaken) continue;
        const QString hint = "Drop .iso / .ipsw / .qcow2 / .yaml / .vexovmplugin / .vexovm.enc";
        window.screen.settle();
        EXPECT_TRUE(window.screen.shows(hint));
        QDropEvent drop({300, 300}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QCoreApplication::sendEvent(target, &drop);
        EXPECT_TRUE(window.screen.waitFor([&, &image = image] { // its content may have to tell what it is
            return window->pendingISOPathForCreation->value_or(QString()) == image;
        }));
        EXPECT_EQ(*window->isCreationSheetPresented, !image.isEmpty());
        EXPECT_TRUE(window.screen.waitFor([&, &error = error] { return window.studio.error() == error; }));
        // Puts the sheet and its path back, or the next row would find the image of this one.
        window->isCreationSheetPresented = false;
        window->pendingISOPathForCreation = std::nullopt;
        window.screen.settle();
        EXPECT_FALSE(window.screen.shows(hint));
    }
}

TEST(CommandPalette, FindsByEveryWordAndRunsWhatIsChosen) {
    StudioWindow window({"Ubuntu", "Debian"});
    auto& screen = window.screen;
    const auto open = [&] {
        window->isCommandPalettePresented = true;
        screen.settle();
        EXPECT_TRUE(screen.shows("Create New Virtual Machine…"));
    };
    const QString field = "Jump to VM, Plugin, or Power Action…";
    open();
    // Words may be separated by several blanks and stand for parts of words in any case. Both must
    // be found in the same line, so "DEB" keeps Ubuntu's snapshot out.
    screen.type(field, "snapshot  DEB");
    EXPECT_TRUE(screen.shows("Quick Snapshot: Debian"));
    EXPECT_FALSE(screen.shows("Quick Snapshot: Ubuntu"));
    screen.type(field, "SNAPSHOT\u3000DEBİAN"); // as typed with a Japanese and a Turkish keyboard
    EXPECT_TRUE(screen.shows("Quick Snapshot: Debian"));
    screen.type(field, "no such thing");
    // With no line to mark, the keys must do nothing. The text still being shown proves that
    // Return has not closed the palette.
    screen.key(Qt::Key_Down);
    screen.key(Qt::Key_Return);
    EXPECT_TRUE(screen.shows("No matching VMs, plugins, or commands."));

    // Up from the first is the last: the settings are the last of the studio's own.
    screen.type(field, "open vexovm");
    screen.key(Qt::Key_Down);
    screen.key(Qt::Key_Up);
    screen.key(Qt::Key_Up);
    screen.key(Qt::Key_Down);
    screen.key(Qt::Key_Return);
    EXPECT_FALSE(*window->isCommandPalettePresented);
    EXPECT_EQ(*window->selectedSection, VMStudioSection::settings);

    open(); // anew, without the last query
    screen.click("Open Plug-and-Play Plugin Store");
    EXPECT_EQ(*window->selectedSection, VMStudioSection::plugins);
    open();
    screen.key(Qt::Key_Escape);
    EXPECT_FALSE(*window->isCommandPalettePresented);
}

// Others come and go while somebody reads, and the marked one may turn into something else.
TEST(CommandPalette, ReturnRunsOnlyTheLineThatIsMarked) {
    StudioWindow window({"Alpha", "Beta", "Gamma"});
    // Binds the two data members by position, so StudioWindow can't get a third without a change
    // here.
    auto& [studio, screen] = window;
    for (int i = 0; i < 3; ++i) studio.report(VMRunState::running, i);
    window->isCommandPalettePresented = true;
    screen.settle();
    screen.type("Jump to VM, Plugin, or Power Action…", "shut down vm:");
    screen.key(Qt::Key_Down); // Beta
    // Alpha's line goes and Beta's moves from second to first place. The mark has to go with the
    // line: one kept by position would now stand on Gamma and shut down the wrong machine.
    studio.report(VMRunState::stopped, 0);
    screen.settle();
    screen.key(Qt::Key_Return);
    ASSERT_FALSE(studio.desktop.alerts.isEmpty());
    EXPECT_EQ(studio.desktop.alerts.last().message, "Hibernate 'Beta' before closing?");

    window->isCommandPalettePresented = true;
    screen.settle();
    screen.type("Jump to VM, Plugin, or Power Action…", "display beta");
    EXPECT_TRUE(screen.shows("Open Display: Beta"));
    // The marked line no longer fits a stopped machine. Return must not run what has taken its
    // place, so the palette stays open and Beta stays stopped.
    studio.report(VMRunState::stopped, 1);
    screen.settle();
    screen.key(Qt::Key_Return);
    EXPECT_TRUE(*window->isCommandPalettePresented);
    EXPECT_EQ(window->status(studio.id(1)).state, VMRunState::stopped);
}

TEST(MenuBarPopover, OffersWhatFitsTheFirstSevenMachines) {
    TestStudio studio({"One", "Two", "Three", "Four", "Five", "Six", "Seven", "Eight"});
    // 'Two' is the running one, which brings up the single "active", its own button and the one
    // for hibernating everything. All of that has to go when it stops.
    studio.report(VMRunState::running, 1);
    int opened = 0;
    Screen screen(MenuBarVMPopoverView(*studio.studio, {.openStudio = [&] { ++opened; }, .quit = [] {}}), {310, 480});
    EXPECT_TRUE(screen.shows("Seven"));
    EXPECT_FALSE(screen.shows("Eight"));
    EXPECT_TRUE(screen.shows("1 active"));
    EXPECT_TRUE(screen.shows("Close / Hibernate VM"));
    EXPECT_TRUE(screen.shows("Hibernate All Active VMs"));
    studio.report(VMRunState::stopped, 1);
    screen.settle();
    EXPECT_FALSE(screen.shows("Close / Hibernate VM"));
    EXPECT_FALSE(screen.shows("Hibernate All Active VMs"));
    // Does two things: it calls for the studio's window and opens the creation sheet in the shared
    // model, where that window finds it.
    screen.click("New VM");
    EXPECT_EQ(opened, 1);
    EXPECT_TRUE(*studio->isCreationSheetPresented);
    if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty())
        screen.picture(folder + "/popover.png");
    screen.root.dismantle();
}
