/*
 * Works the inspector by the labels that a person sees and compares the outcome with the machine's
 * record, the screen, the files in its folder or the arguments an engine would start with. Each
 * test has a studio of its own, filled by a function that edits the state beforehand. Where a
 * machine has to look running, paused or hibernated, that state is reported by hand. After such a
 * change from outside, settle() or waitFor() has to come before the screen is read, or it still
 * shows the old state. Questions are answered from the scripted desktop's queues, and one without
 * an answer counts as declined.
 */
#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/MachineArguments.h"
#include "Tests/Support/Command.h"
#include "Tests/VexoVM/Inspector/Inspector.h"
#include "VexoKit/Texts/VexoLanguage.h"
#include "VexoVMCore/Emulation/QEMUEmulationEngine.h"
#include "VexoVMCore/Host/HostVirtualizationProbe.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QCheckBox>
#include <QComboBox>
#include <QPlainTextEdit>
#include <QScrollBar>

using enum VMInspectorTab;

// Values that no control offers.
static void makeOdd(VMStore::PersistedState& state) {
    VMMachineSpec& machine = state.machines[0];
    machine.cpuCount = 200;
    machine.displayWidth = 1600;
    machine.displayHeight = 1000;
    machine.bootMode = VMBootMode::directLinuxKernel;
    // A path without a single space can't be wrapped between words, so it is the hardest text to
    // fit into the narrow width.
    machine.linuxKernelPath =
        "/srv/a/very/long/way/to/where/somebody/keeps/the/kernels/they/build/vmlinuz-6.1.0-18-arm64";
    machine.tags = {"dev", "docker"};
    machine.isLocked = true;
    machine.isoInstallerPath = "/images/debian-12.iso";
    machine.cloudInitSeedISOPath = machine.bundlePath + "/cidata-seed.iso";
    machine.extraDisks = {{QUuid::createUuid(), "Data", "data-1f2e.img", 32}};
    machine.nbdDisks = {{QUuid::createUuid(), "Archive", "nbd://storage.example:10809/archive", true}};
    // The second machine is an emulated PC, so that its controls are measured as well.
    state.machines[1].architecture = VMArchitecture::x86_64QEMU;
    state.machines[1].notes = "The old accounting program.\nAsk before deleting.";
}

// With PICTURES=FOLDER the pictures are kept there, to be looked at.
TEST(Inspector, EveryTabFitsInBothLanguagesAndWritesNothingByBeingShown) {
    Inspector inspector({"Debian 12 build server", "Old PC"}, makeOdd);
    // A copy of the whole list. Drawing a value that no control offers must not round it to one
    // that is offered, and the comparison at the end would show that.
    const auto before = *inspector->machines;
    const QUuid id = inspector.studio.id();
    inspector->runStates.engineReported(id, {.state = VMRunState::running, .guestIPAddress = "192.168.64.5"});
    inspector->serialBuffers.set(id, "Debian GNU/Linux 12 debian hvc0\n\ndebian login: ");
    inspector->guests().guestExecLogs.set(id, {{QUuid::createUuid(), "nproc", 0, "4\n", "", 0.4567},
                                               {QUuid::createUuid(), "nope", 127, "", "sh: nope: not found", 0.2}});
    inspector.screen.click("Edit Name / Notes");
    const QString folder = qEnvironmentVariable("PICTURES");
    // Four tabs in four settings make 16 views. The settings are paired so that each machine is
    // seen in both languages and at both widths, and each language at both widths too.
    for (const auto tab : {computeAndBoot, storageAndDisks, serialConsole, guestExec})
        for (const auto& [language, width, machine] : {std::tuple(VexoLanguage::en, 1100, 0),
                                                       {VexoLanguage::tr, 760, 0},
                                                       {VexoLanguage::en, 760, 1},
                                                       {VexoLanguage::tr, 1100, 1}}) {
            VexoLanguage::setCurrent(language);
            inspector->selectedMachineID = inspector.studio.id(machine);
            inspector.screen.root.resize(width, tab == computeAndBoot ? 1500 : 950);
            inspector.open(tab);
            // The right edge of each visible button, in the coordinates of the root, has to lie
            // within the width. At 760, a button that starts at 700 and is 60 wide ends at 759 and
            // passes; one 80 wide ends at 779 and fails. Hidden ones are left out, as nobody sees
            // where they lie.
            for (const auto* button : inspector.screen.root.findChildren<QAbstractButton*>())
                if (button->isVisible())
                    EXPECT_LE(button->mapTo(&inspector.screen.root, button->rect().topRight()).x(), width)
                        << button->accessibleName().toStdString();
            if (!folder.isEmpty())
                inspector.screen.picture(QString("%1/tab%2-%3-%4.png")
                                             .arg(folder)
                                             .arg(int(tab))
                                             .arg(VexoLanguage(language).rawValue())
                                             .arg(width));
        }
    // The language is shared by the whole process. Left at Turkish, it would keep later tests from
    // finding their English labels.
    VexoLanguage::setCurrent(VexoLanguage::en);
    EXPECT_TRUE(*inspector->machines == before);
}

// An archive's record is a stranger's. One that kept the window busy for minutes would do so at every launch.
TEST(Inspector, ShowsAMachineAtOnceHoweverMuchItsRecordHolds) {
    Inspector inspector({"A stranger's"}, [](VMStore::PersistedState& state) {
        VMMachineSpec& machine = state.machines[0];
        machine.distroLabel = QString(2'000'000, 'D');
        const QString endless(30'000, 'D'); // each in a row took seconds
        // Thirty rows of very long text and, below, thousands of short ones: the first burden the
        // measuring of text, the second the number of views.
        for (int i = 0; i < 30; ++i) machine.extraDisks.append({QUuid::createUuid(), endless, endless, 32});
        for (int i = 0; i < 3000; ++i) {
            machine.tags << QString::number(i);
            machine.portForwards.append({.id = QUuid::createUuid(), .hostPort = quint16(i), .guestPort = 80});
            machine.extraDisks.append({QUuid::createUuid(), "Data", "data.img", 32});
            machine.nbdDisks.append({QUuid::createUuid(), "Archive", "nbd://storage.example/archive"});
        }
    });
    // Widgets are counted instead of seconds, so the result doesn't hang on the speed of the
    // computer. With 3000 entries in each list, even one widget per entry would pass the limit of
    // 1000 three times over.
    for (const auto tab : {portForwards, storageAndDisks, computeAndBoot}) {
        inspector.open(tab);
        EXPECT_LT(inspector.screen.root.findChildren<QWidget*>().size(), 1000);
    }
    EXPECT_TRUE(inspector.screen.shows("#0"));
}

// Pairs each label with a pointer to the field that it should flip. A new switch needs one more
// row here, and the loop below does the rest.
TEST(Inspector, AControlChangesItsOwnFieldOfTheCurrentRecord) {
    const std::pair<const char*, bool VMMachineSpec::*> switches[] = {
        {"Retina 2× HiDPI Scaling", &VMMachineSpec::retinaHiDPI},
        {"Headless Server Mode by Default", &VMMachineSpec::headlessByDefault},
        {"VirtIO Audio (Host Speaker & Mic)", &VMMachineSpec::enableAudio},
        {"Interactive VirtIO Serial Console (TTY)", &VMMachineSpec::enableSerialConsole},
        {"XHCI USB Controller (Runtime ISO Hot-Plug)", &VMMachineSpec::enableUSBController},
        {"Spice Bidirectional Clipboard", &VMMachineSpec::enableClipboardSync},
        {"Auto-Start Service VM on Launch", &VMMachineSpec::autoStartOnAppLaunch}};
    Inspector inspector({"web"});
    for (const auto& [label, field] : switches) {
        // Somebody else changes the record after it was drawn.
        inspector->updateMachine(inspector.studio.id(), [](VMMachineSpec& machine) { machine.notes += "x"; });
        VMMachineSpec expected = inspector.machine();
        // Flips one field and leaves the others. Since whole records are compared, a switch that
        // also touches a neighbouring field fails too.
        expected.*field = !(expected.*field);
        inspector.screen.click(label);
        EXPECT_TRUE(inspector.machine() == expected) << label;
    }
    // One choice has to write two fields, width and height.
    inspector.choose("Display Resolution", "2560 × 1600 (Retina 16:10)");
    EXPECT_EQ(QSize(inspector.machine().displayWidth, inspector.machine().displayHeight), QSize(2560, 1600));
}

// Gives the arguments that a machine would start with, without starting it. A PC with the legacy
// BIOS goes through the QEMU engine, the others through the configuration builder, so both can be
// compared as plain lists of strings.
static QStringList commandLine(const VMMachineSpec& machine) {
    if (machine.hasLegacyBIOS()) return QEMUEmulationEngine::buildArguments(machine, {});
    VZConfigurationBuilder::Run run;
    // The console is handed over only if the record asks for one. Handed over regardless, it could
    // hide that its switch does something.
    if (machine.enableSerialConsole) run.serialConsole = Platform::SerialConsole{0, 1};
    return Platform::MachineArguments(VZConfigurationBuilder::buildConfiguration(machine, run), {}).all();
}

// Whoever adds a control learns here which of the two engines forgot it.
TEST(Inspector, EachControlOfTheHardwareChangesWhatTheMachineStartsWith) {
    // These are skipped below, because it is the studio that heeds them and not the arguments.
    const QStringList heededByTheStudio{"Headless Server Mode by Default", "XHCI USB Controller (Runtime ISO Hot-Plug)",
                                        "Spice Bidirectional Clipboard", "Auto-Start Service VM on Launch",
                                        "Exclude VM from Backups (saves backup SSD space)"};
    // These must change the arguments like the others, but may stay enabled while a saved memory
    // exists.
    const QStringList savedWithTheMemory{"Display Resolution", "Retina 2× HiDPI Scaling",
                                         "Nested Virtualization (KVM inside Linux)"};
    Inspector inspector({"ARM", "PC", "Old PC"}, [](VMStore::PersistedState& state) {
        for (VMMachineSpec& machine : state.machines) {
            machine.cpuCount = machine.memoryGB = 2;
            machine.diskIOProfile = VMDiskIOProfile::safe;
        }
        // One machine for each way: the first keeps its architecture, the second is an emulated
        // PC, and the third is a PC with the legacy BIOS, which takes the other branch of
        // commandLine().
        state.machines[1].architecture = state.machines[2].architecture = VMArchitecture::x86_64QEMU;
        state.machines[2].bootMode = VMBootMode::legacyBIOS;
    });
    inspector->hostCapabilities = HostVirtualizationProbe::inspect(); // what the command lines go by
    for (int i = 0; i < 3; ++i) {
        const VMMachineSpec before = inspector.machine(i);
        inspector->selectedMachineID = before.id;
        inspector.screen.settle();
        QStringList controls;
        // Gathers names and not widgets. Changes and resets redraw the pane, and a pointer kept
        // from before might by then be gone, whereas a name can be looked up afresh.
        for (const auto* widget : inspector.screen.root.findChildren<QWidget*>())
            if (widget->isVisible() && widget->isEnabled() &&
                (qobject_cast<const QCheckBox*>(widget) || qobject_cast<const QComboBox*>(widget) ||
                 qobject_cast<const QAbstractSlider*>(widget)))
                controls << widget->accessibleName();
        // Without a lower bound an empty pane would pass, as the loop below would have nothing to
        // test.
        EXPECT_GE(controls.size(), 6) << before.name.toStdString();
        for (const QString& control : controls) {
            if (heededByTheStudio.contains(control)) continue;
            if (i && control.startsWith("Nested Virtualization")) continue; // an emulated PC always has it
            // Space flips a check box, while the arrows move lists and sliders. Keys are pressed
            // until the record differs: if Down takes a value from 2 to 1, Up is left out and
            // can't take it back. Up is there for a control that already stands at its lower end.
            for (const auto key : {Qt::Key_Space, Qt::Key_Down, Qt::Key_Up})
                if (inspector.machine(i) == before) inspector.step(control, key);
            EXPECT_TRUE(commandLine(inspector.machine(i)) != commandLine(before))
                << control.toStdString() << " does nothing for " << before.name.toStdString();
            // Puts the whole record back, so that the next control is judged alone and not by what
            // this one changed.
            inspector->updateMachine(before.id, [&](VMMachineSpec& machine) { machine = before; });
            // Plays a machine with a saved memory, without writing a file. A control that changes
            // the hardware has to be disabled then, unless it is listed above. The flag is taken
            // back afterwards, or the next control couldn't be worked.
            inspector->runStates.filesSay(before.id, true);
            inspector.screen.settle();
            EXPECT_TRUE(savedWithTheMemory.contains(control) || !inspector.screen.widget(control)->isEnabled())
                << control.toStdString() << " would spoil a saved memory: hardwareFields() lacks it";
            inspector->runStates.filesSay(before.id, false);
            inspector.screen.settle();
        }
    }
}

TEST(Inspector, AnOldPCIsOfferedNoMoreProcessorsThanItGets) {
    Inspector inspector({"pc"}, [](auto& state) {
        state.machines[0].architecture = VMArchitecture::x86_64QEMU;
        state.machines[0].bootMode = VMBootMode::legacyBIOS;
        state.machines[0].cpuCount = 12;
    });
    // The host is given room for 32 cores, so that the limit of 8 can't come from it and must come
    // from the machine's kind.
    auto host = *inspector->hostCapabilities;
    host.maxAllowedCPUCount = 32;
    inspector->hostCapabilities = host;
    inspector.screen.settle();
    EXPECT_TRUE(inspector.screen.shows("It starts with at most 8 cores here."));
    // The record holds 12 while the control ends at 8. Down leads to 7 and the first Up back to 8,
    // where the second finds the end. Without the Down nothing would move and the record would
    // keep its 12.
    for (const auto key : {Qt::Key_Down, Qt::Key_Up, Qt::Key_Up}) inspector.step("vCPU Cores", key);
    EXPECT_EQ(inspector.machine().cpuCount, 8);
}

TEST(Inspector, AMachineWithNVMeIsOfferedNoHibernation) {
    Inspector inspector({"web"});
    inspector.choose("Storage Controller", "NVMe Express 1.1b (Windows Inbox)");
    // In this state a machine can otherwise be hibernated, so the missing button is owed to the
    // controller chosen above.
    inspector.studio.report(VMRunState::running);
    inspector.screen.settle();
    EXPECT_TRUE(inspector.screen.shows("With NVMe a VM can't be hibernated."));
    EXPECT_FALSE(inspector.screen.shows("Hibernate"));
}

TEST(Inspector, APCChoosesItsFirmwareAndADiskThatItsGuestKnows) {
    Inspector inspector({"pc"}, [](auto& state) {
        state.machines[0].architecture = VMArchitecture::x86_64QEMU;
        state.machines[0].guestOS = VMGuestOS::windows;
        state.machines[0].cpuCount = 2; // more would be too many for some computers
    });
    Screen& screen = inspector.screen;
    EXPECT_TRUE(screen.text().contains("Its processor is emulated, many times slower"));
    EXPECT_FALSE(screen.shows("Auto-Optimize")) << "which can't mend that";
    inspector.choose("Storage Controller", "SATA (Windows Inbox)");
    EXPECT_EQ(inspector.machine().storageBus, VMStorageBusType::sata);
    EXPECT_TRUE(screen.text().contains("virtio-win") && screen.shows("Display Resolution"));
    // Display Resolution was still shown a moment ago, so its absence now comes from the firmware.
    // The joined conditions ask that none of the three is left.
    inspector.choose("x86_64 Firmware", "Legacy BIOS (QEMU SeaBIOS · DOS / Win7)");
    EXPECT_FALSE(screen.shows("Storage Controller") || screen.shows("Display Resolution") ||
                 screen.shows("UEFI Secure Boot"));
}

TEST(Inspector, APCWithAKernelForAnotherSystemThanLinuxShowsTheBIOSThatStartsIt) {
    // Sets up a record that contradicts itself: a guest that isn't Linux, with the boot mode for a
    // Linux kernel. The screen has to show what the machine would really start with.
    Inspector inspector({"pc"}, [](auto& state) {
        state.machines[0].architecture = VMArchitecture::x86_64QEMU;
        state.machines[0].guestOS = VMGuestOS::windows;
        state.machines[0].bootMode = VMBootMode::directLinuxKernel;
    });
    EXPECT_TRUE(inspector.screen.shows("BIOS"));
    EXPECT_FALSE(inspector.screen.shows("UEFI Secure Boot"));
    // Choosing the firmware writes the record and so ends the contradiction, instead of leaving
    // the kernel mode beneath a new label.
    inspector.choose("x86_64 Firmware", "UEFI (Standard ISO / OS)");
    EXPECT_EQ(inspector.machine().bootMode, VMBootMode::efi);
    EXPECT_FALSE(inspector.screen.shows("BIOS"));
}

TEST(Inspector, ADataDiskDoesNotFillThePrimaryOne) {
    Inspector inspector({"web"});
    inspector.open(storageAndDisks);
    ASSERT_TRUE(inspector.answers("Add Disk", "(32 GB)"));
    // Fills the data disk's file with 4 << 20 = 4,194,304 bytes, while the primary disk stays
    // empty.
    Platform::Files::replace(inspector.machine().extraDiskPath(inspector.machine().extraDisks[0]),
                             QByteArray(4 << 20, 'x'));
    inspector->refreshDiskAndHibernationCache();
    // The sizes are cached and may arrive later, so the test waits until the machine's total
    // counts the new bytes. Only then does the "0 B" below say something: read earlier, it might
    // just be an old number.
    ASSERT_TRUE(
        inspector.screen.waitFor([&] { return inspector->allocatedDiskBytes(inspector.studio.id()) >= 4 << 20; }));
    EXPECT_TRUE(inspector.screen.text().contains("0 B SSD / "));
}

TEST(Inspector, AGuestOnAFullDriveTellsWhatItTakesAndCanBeForcedOff) {
    Inspector inspector({"pc"});
    // The function by which the controller tells the studio of a new state. Called directly, it
    // stands in for an engine.
    const auto& report = inspector->runtimeController.onStatusChange;
    report(inspector.studio.id(), {.state = VMRunState::running});
    EXPECT_FALSE(inspector.screen.shows("Force Off…"));
    // Written between the two reports, so that the size shown has to be read again on the second
    // one. The 4,194,304 bytes appear as 4.2 MB, counted in millions.
    Platform::Files::replace(inspector.machine().diskImagePath(), QByteArray(4 << 20, 'x'));
    report(inspector.studio.id(), {.state = VMRunState::paused, .lastErrorMessage = "Its drive takes nothing more."});
    EXPECT_TRUE(inspector.screen.waitFor([&] { return inspector.screen.text().contains("Disk: 4.2 MB / "); }))
        << inspector.screen.text().toStdString();
    inspector.screen.click("Force Off…");
    // Pressing the button only raises the question. No answer is scripted, so just its wording is
    // checked.
    ASSERT_TRUE(inspector.screen.waitFor([&] { return !inspector.studio.desktop.alerts.isEmpty(); }));
    EXPECT_EQ(inspector.studio.desktop.alerts.last().message, "Force 'pc' off?");
}

TEST(Inspector, ARunningMachineLocksItsHardwareAndKeepsWhatIsBeingTyped) {
    Inspector inspector({"web"});
    inspector.screen.click("Edit Name / Notes");
    // The set of widgets by address. Equal sets mean that nothing was built anew, even where a
    // replacement would look the same.
    const auto widgets = [&] {
        const auto all = inspector.screen.root.findChildren<QWidget*>();
        return QSet(all.begin(), all.end());
    };
    inspector.screen.type("Display Name", "wb");
    // Leaves the cursor between "w" and "b". The "e" typed at the end makes "web" only if text,
    // cursor and focus outlived all the reports in between.
    inspector.screen.key(Qt::Key_Left);
    inspector.studio.report(VMRunState::starting);
    inspector.screen.settle();
    EXPECT_FALSE(inspector.screen.widget("vCPU Cores")->isEnabled());
    EXPECT_FALSE(inspector.screen.widget("VirtIO Audio (Host Speaker & Mic)")->isEnabled());
    // This one isn't part of the hardware and so stays open while the machine starts.
    EXPECT_TRUE(inspector.screen.widget("Headless Server Mode by Default")->isEnabled());
    inspector.studio.report(VMRunState::running);
    inspector.screen.settle();
    const QSet<QWidget*> before = widgets();
    // Only the balloon's target is new in this report. Such news comes while somebody types, and
    // has to be shown in the widgets that are already there.
    inspector->runStates.engineReported(inspector.studio.id(), {.state = VMRunState::running, .balloonTargetMB = 512});
    inspector.screen.settle();
    EXPECT_EQ(widgets(), before);
    inspector.screen.type("e");
    EXPECT_EQ(inspector.screen.widget<QLineEdit>("Display Name")->text(), "web");
}

// The machine comes to rest while somebody presses "Display", and "Boot VM" takes that place.
TEST(Inspector, AClickDoesWhatStoodOnTheButtonWhenItWasPressed) {
    Inspector inspector({"web"});
    inspector.studio.report(VMRunState::running);
    inspector.screen.settle();
    // Becomes null if the redraw destroys the button, in which case no release is sent. Both
    // outcomes are right, as long as nothing starts.
    QPointer<QAbstractButton> button = inspector.screen.widget<QAbstractButton>("Display");
    ASSERT_TRUE(button);
    // Sends one half of a click straight to the button, so that the machine can change its state
    // between press and release.
    const auto send = [&](QEvent::Type type, Qt::MouseButtons held) {
        const QPointF at = button->rect().center();
        QMouseEvent event(type, at, button->mapToGlobal(at), Qt::LeftButton, held, {});
        QCoreApplication::sendEvent(button, &event);
        inspector.screen.settle();
    };
    send(QEvent::MouseButtonPress, Qt::LeftButton);
    inspector.studio.report(VMRunState::stopped);
    inspector.screen.settle();
    if (button) send(QEvent::MouseButtonRelease, Qt::NoButton);
    // A release that counted for the new label would have asked for a boot, and the state would no
    // longer be stopped.
    EXPECT_EQ(inspector->status(inspector.studio.id()).state, VMRunState::stopped);
}

// Qt passes the focus on when a focused widget is disabled. If the next one were a button,
// somebody still typing would press it with the space bar, so the root has to take the focus.
TEST(Inspector, AFieldThatGetsLockedHandsItsFocusToNoButton) {
    Inspector inspector({"web"}, [](auto& state) { state.machines[0].bootMode = VMBootMode::directLinuxKernel; });
    inspector.screen.type("Kernel command line", "quiet");
    inspector.studio.report(VMRunState::running);
    inspector.screen.settle();
    EXPECT_EQ(inspector.screen.root.window()->focusWidget(), &inspector.screen.root);
}

TEST(Inspector, WhoTypesOnAfterChoosingAnotherMachineChangesNothingThere) {
    Inspector inspector({"web", "db"}, [](auto& state) {
        for (VMMachineSpec& machine : state.machines) machine.bootMode = VMBootMode::directLinuxKernel;
    });
    inspector.screen.click("Edit Name / Notes");
    for (const QString field : {"Kernel command line", "Display Name"}) {
        // Each round ends at the second machine, so the next one has to go back to the first.
        inspector.studio->selectedMachineID = inspector.studio.id(0);
        inspector.screen.settle();
        inspector.screen.type(field, "mine");
        inspector.studio->selectedMachineID = inspector.studio.id(1);
        inspector.screen.settle();
        const QString before = inspector.screen.widget<QLineEdit>(field)->text();
        // Goes to whatever has the focus after the switch, as the keys of somebody who hasn't
        // looked up would. The second machine's field must not receive them.
        inspector.screen.type("more");
        EXPECT_EQ(inspector.screen.widget<QLineEdit>(field)->text(), before);
    }
}

TEST(Inspector, NameTagsAndNotesAreSavedTogetherAndDroppedWithTheMachine) {
    Inspector inspector({"web", "db"});
    Screen& screen = inspector.screen;
    screen.click("Edit Name / Notes");
    EXPECT_FALSE(screen.shows("Reset"));
    screen.type("Display Name", " Shop Front ");
    screen.type("Notes (setup hints, local URLs, reminders)", "port 8080");
    // A semicolon parts tags just as a comma does, and case makes no difference: "DEV" repeats
    // "dev" and is dropped, which leaves dev and docker.
    screen.type("Tags (comma-separated)", "dev; docker, DEV");
    // The addresses follow the name as it is typed, before anything is saved: spaces at the ends
    // fall away, the one inside becomes a hyphen, and capitals become small.
    EXPECT_TRUE(screen.shows("SSH: ssh shop-front.vexovm  ·  Web: shop-front.vexovm.localhost"));
    screen.key(Qt::Key_Return);
    EXPECT_EQ(inspector.machine().name, "Shop Front");
    EXPECT_EQ(inspector.machine().tags, (QStringList{"dev", "docker"}));
    EXPECT_EQ(inspector.machine().notes, "port 8080");
    screen.click("#docker");
    EXPECT_EQ(*inspector->searchQuery, "docker");

    // An empty name doesn't hold up the rest. Saving succeeds, and the field shows the old name
    // again.
    screen.type("Display Name", "");
    EXPECT_TRUE(inspector.answers("Save Changes", "Saved tags & notes for 'Shop Front'."));
    EXPECT_EQ(screen.widget<QLineEdit>("Display Name")->text(), "Shop Front") << "it keeps its name";
    // "Db" and "db" would lead to the same address, so the name is taken. The preview already
    // shows db-2, and saving turns the name into "Db 2".
    screen.type("Display Name", "Db"); // which the other one has
    EXPECT_TRUE(screen.shows("SSH: ssh db-2.vexovm  ·  Web: db-2.vexovm.localhost"));
    screen.key(Qt::Key_Return);
    EXPECT_EQ(screen.widget<QLineEdit>("Display Name")->text(), "Db 2");
    EXPECT_FALSE(screen.shows("Reset"));
    // An unsaved change brings up Reset. Choosing the other machine drops it, instead of carrying
    // the draft over to a record it wasn't meant for.
    screen.type("Notes (setup hints, local URLs, reminders)", "port 80");
    EXPECT_TRUE(screen.shows("Reset"));
    inspector->selectedMachineID = inspector.studio.id(1);
    screen.settle();
    EXPECT_EQ(screen.widget<QLineEdit>("Display Name")->text(), "db");
    EXPECT_FALSE(screen.shows("Reset"));
}

TEST(Inspector, AColouredOutputShowsOnlyItsText) {
    Inspector inspector({"web"});
    // The colour codes stand right before and behind "red". Were they shown as text, the two words
    // would no longer stand side by side.
    inspector->guests().guestExecLogs.set(inspector.studio.id(),
                                          {{QUuid::createUuid(), "grep", 0, "\033[31mred\033[0m herring\n", "", 0.1}});
    inspector.open(guestExec);
    EXPECT_TRUE(inspector.screen.text().contains("red herring"));
}

TEST(Inspector, OptimizingWaitsForAMachineWithoutSavedMemory) {
    // A profile that isn't the best leaves something to optimize. Otherwise there would be no
    // button to press.
    Inspector inspector({"web"}, [](auto& state) { state.machines[0].diskIOProfile = VMDiskIOProfile::safe; });
    inspector.studio.report(VMRunState::paused);
    inspector.screen.click("Auto-Optimize");
    ASSERT_TRUE(inspector.screen.waitFor([&] { return !inspector.studio.desktop.alerts.isEmpty(); }));
    EXPECT_EQ(inspector.studio.desktop.alerts.last().message, "Stop 'web' Before Optimizing");

    // Both are needed: the file is the saved memory itself, and the report tells the studio of the
    // new state.
    Platform::Files::replace(inspector.machine().savedStatePath(), "memory");
    inspector.studio.report(VMRunState::hibernated);
    inspector.screen.settle();
    // With no answer scripted the question is declined, and the profile has to stay as it was.
    EXPECT_TRUE(inspector.answers("Auto-Optimize", "Optimization skipped"));
    EXPECT_EQ(inspector.machine().diskIOProfile, VMDiskIOProfile::safe);

    // Now the loss is agreed to. The saved memory goes, the score is full, and the button
    // disappears because nothing is left to improve.
    inspector.studio.desktop.buttons = {"Discard Saved RAM & Optimize"};
    EXPECT_TRUE(inspector.answers("Auto-Optimize", "Score 100/100"));
    EXPECT_FALSE(inspector.machine().hasHibernatedState());
    EXPECT_FALSE(inspector.screen.shows("Auto-Optimize"));
}

TEST(Inspector, AHibernatedMachineKeepsTheKernelThatItResumesBeside) {
    Inspector inspector({"web"}, [](auto& state) { state.machines[0].bootMode = VMBootMode::directLinuxKernel; });
    // Looks the button up on each call, since a redraw may have replaced it. It is first found
    // enabled, so that the later refusal can only come from the saved memory.
    const auto isOffered = [&] { return inspector.screen.widget("Select vmlinuz…")->isEnabled(); };
    EXPECT_TRUE(isOffered());
    Platform::Files::replace(inspector.machine().savedStatePath(), "memory");
    inspector.studio.report(VMRunState::hibernated);
    inspector.screen.settle();
    EXPECT_FALSE(isOffered());
}

TEST(Inspector, SecureBootChangesOnlyWhenTheFirmwareDid) {
    Inspector inspector({"web"});
    const QString enroll = "Enroll MS + UEFI CA";
    ASSERT_TRUE(inspector.answers(enroll, "Enrolled"));
    EXPECT_TRUE(VZConfigurationBuilder::isSecureBootEnabled(inspector.machine()));

    inspector.studio.report(VMRunState::running);
    // Refused while the guest runs. The badge checked after the stop shows that the refusal left
    // the record alone.
    EXPECT_FALSE(inspector.studio.request(inspector->disableSecureBoot(inspector.studio.id())));
    inspector.studio.report(VMRunState::stopped);
    inspector.screen.settle();
    EXPECT_TRUE(inspector.screen.shows("ENROLLED"));

    ASSERT_TRUE(inspector.answers("Disable", "Disabled"));
    EXPECT_FALSE(VZConfigurationBuilder::isSecureBootEnabled(inspector.machine()));
    // Without its folder there is nowhere to write the firmware's variables. The request has to
    // fail, and the record must not claim an enrolment that didn't happen.
    ASSERT_TRUE(QDir(inspector.machine().bundlePath).removeRecursively());
    EXPECT_FALSE(inspector.studio.request(inspector->enrollDefaultSecureBoot(inspector.studio.id())));
    EXPECT_FALSE(inspector.machine().enableSecureBoot);
}

TEST(Inspector, TheBackupSwitchShowsWhatTheFolderSays) {
    Inspector inspector({"web"});
    const QString label = "Exclude VM from Backups (saves backup SSD space)", bundle = inspector.machine().bundlePath;
    ASSERT_TRUE(inspector.answers(label, "Excluded 'web'"));
    const QString archive = inspector.studio.folder.filePath("backup.tar");
    // With --exclude-caches tar leaves out the contents of a folder that carries a cache tag, so
    // the verbose list must not name the disk. This asks a real backup tool instead of trusting
    // the studio's own word.
    EXPECT_FALSE(runCommand("tar", {"--exclude-caches", "-Scvf", archive, bundle}).output.contains("disk.img"));

    // With the folder gone the switch can't do its work. It has to stay on, as the change that was
    // asked for didn't take place.
    ASSERT_TRUE(QDir(bundle).removeRecursively());
    EXPECT_TRUE(inspector.answers(label, "can't be removed"));
    EXPECT_TRUE(inspector.screen.widget<QAbstractButton>(label)->isChecked());
}

TEST(Inspector, AVaultNeedsOnePasswordTwice) {
    Inspector inspector({"my web"});
    ScriptedDesktop& desktop = inspector.studio.desktop;
    const QString vault = inspector.studio.folder.filePath("web.vexovm.enc");
    desktop.targets = {vault};
    // One press for each of the two attempts. In the first the password is still empty, in the
    // second its repetition has two letters swapped.
    desktop.buttons = {"Encrypt & Export", "Encrypt & Export"};
    EXPECT_TRUE(inspector.answers("Encrypted Vault (.enc)", "cannot be empty"));
    desktop.fieldText = "secret";
    desktop.confirmationText = "secert";
    EXPECT_TRUE(inspector.answers("Encrypted Vault (.enc)", "did not match"));
    // Looked at after both attempts, so neither may have left a file behind.
    EXPECT_FALSE(QFileInfo::exists(vault));
}

TEST(Inspector, AnImportedDiskReplacesTheOldOneAfterAQuestionAndBringsItsSize) {
    Inspector inspector({"web"}, [](VMStore::PersistedState& state) {
        // Written before the studio opens, so that the import finds a disk with something to lose.
        Platform::Files::replace(state.machines[0].diskImagePath(), "what the guest wrote");
    });
    inspector.open(storageAndDisks);
    const QString image = inspector.studio.folder.filePath("legacy.vmdk"), disk = inspector.machine().diskImagePath();
    // An image in this format takes little room while empty, so 300 GB cost the test almost
    // nothing.
    ASSERT_TRUE(runCommand("qemu-img", {"create", "-f", "vmdk", image, "300G"}).ok);
    Platform::Files::replace(inspector.machine().savedStatePath(), "memory");
    ScriptedDesktop& desktop = inspector.studio.desktop;
    // The same image twice, once for the attempt that is declined and once for the one that goes
    // through.
    desktop.choices = {{image}, {image}};
    EXPECT_FALSE(inspector.studio.request(inspector->disks().importAndConvertExternalDisk(inspector.studio.id())));
    EXPECT_EQ(Platform::Files::read(disk), "what the guest wrote");
    EXPECT_TRUE(inspector.studio.desktop.alerts.last().message.startsWith("Replace")); // before memory is at stake

    // The answers in the order of the questions: first the disk, then the saved memory, which
    // doesn't fit a different disk.
    desktop.buttons = {"Replace Disk", "Discard Saved RAM & Continue"};
    ASSERT_TRUE(inspector.answers("Import QCOW2/VHDX…", "Converted legacy.vmdk to raw disk."));
    // The size comes from the image. The limit for automatic growth rises with it, or it would lie
    // below the disk's own size.
    EXPECT_EQ(inspector.machine().diskSizeGB, 300);
    EXPECT_EQ(inspector.machine().maxAutoExpandDiskGB, 300);
}

TEST(Inspector, DisksAreAddedAndRemoved) {
    Inspector inspector({"web"});
    inspector.open(storageAndDisks);
    const QString field = "nbd://host:10809/export";
    // Each address is wrong in its own way: another scheme, a missing slash, no host, and a port
    // that isn't a number.
    for (const char* address : {"http://host/x", "nbd:/host", "nbd://", "nbd://host:port/x"}) {
        inspector.screen.type(field, address);
        EXPECT_TRUE(inspector.answers("Attach", "NBD URL must")) << address;
    }
    // Spaces around it are dropped and a scheme in capitals is accepted, but the address keeps its
    // spelling. The empty name below becomes "NBD Disk", by which the button to remove it is then
    // found.
    inspector.screen.type(field, " NBDS://Host/a ");
    inspector.screen.type("Name", "");
    inspector.screen.click("RO");
    ASSERT_TRUE(inspector.answers("Attach", "Attached remote NBD disk: NBDS://Host/a"));
    EXPECT_TRUE(inspector.machine().nbdDisks.at(0).readOnly);
    inspector.screen.click("Remove 'NBD Disk'");
    EXPECT_TRUE(inspector.screen.waitFor([&] { return inspector.machine().nbdDisks.isEmpty(); }));

    // One step up from 32 GB leads to 40 GB.
    inspector.step("Disk size", Qt::Key_Up);
    ASSERT_TRUE(inspector.answers("Add Disk", "'Data Disk' (40 GB)"));
    // A copy, because the path is still asked for after the entry has left the machine's list.
    const VMExtraDisk disk = inspector.machine().extraDisks.at(0);
    // Declined for want of an answer, so the file has to remain. With the answer given below, it
    // has to go.
    EXPECT_FALSE(
        inspector.studio.request(inspector->disks().promptRemoveSecondaryDisk(disk.id, inspector.studio.id())));
    EXPECT_TRUE(QFileInfo::exists(inspector.machine().extraDiskPath(disk)));
    inspector.studio.desktop.buttons = {"Remove Disk"};
    inspector.screen.click("Remove 'Data Disk'");
    EXPECT_TRUE(inspector.screen.waitFor([&] { return !QFileInfo::exists(inspector.machine().extraDiskPath(disk)); }));
}

TEST(Inspector, SerialTextBuildsNoViewAndALineThatNothingTookIsKept) {
    Inspector inspector({"web", "db"});
    inspector.open(serialConsole);
    const auto log = [&] { return inspector.screen.root.findChild<QPlainTextEdit*>()->toPlainText(); };
    // A count of all views built so far. Serial text arrives often, so it has to reach the log
    // without building the pane again.
    const qint64 builds = UI::ComponentElement::builds;
    inspector->serialBuffers.set(inspector.studio.id(), "login:");
    // Delivers just what is queued, which has to be enough for the text to arrive.
    QCoreApplication::sendPostedEvents();
    EXPECT_EQ(log(), "login:");
    EXPECT_EQ(UI::ComponentElement::builds, builds);

    const QString field = "Send shell command to guest serial TTY…";
    inspector.screen.type(field, "root");
    inspector.screen.key(Qt::Key_Return);
    // No machine runs that could take the line, so it stays in the field and needn't be typed
    // again.
    EXPECT_EQ(inspector.screen.widget<QLineEdit>(field)->text(), "root");
    // The same log now has to show the other machine's text, and Clear has to empty that one.
    inspector->selectedMachineID = inspector.studio.id(1);
    inspector->serialBuffers.set(inspector.studio.id(1), "Power down");
    inspector.screen.settle();
    EXPECT_EQ(log(), "Power down");
    inspector.screen.click("Clear");
    EXPECT_EQ(log(), "");
}

TEST(Inspector, AFloodHoldsStillForASelectionUntilThePersonTurnsAway) {
    Inspector inspector({"web"});
    inspector.open(serialConsole);
    auto* log = inspector.screen.root.findChild<QPlainTextEdit*>();
    const auto* bar = log->verticalScrollBar();
    // Sets the whole text anew, as a longer output would: from 500 to 1000 lines the beginning
    // stays the same and the end moves away.
    const auto flood = [&](int lines) {
        inspector->serialBuffers.set(inspector.studio.id(), QString("line\n").repeated(lines));
        inspector.screen.settle();
    };
    flood(500);
    log->setFocus();
    log->moveCursor(QTextCursor::End);
    log->moveCursor(QTextCursor::StartOfLine, QTextCursor::KeepAnchor);
    // The position while the log has the focus. Another 500 lines must not carry the reader off
    // from there.
    const int top = bar->value();
    flood(1000);
    EXPECT_EQ(bar->value(), top);
    // Typing into the field takes the focus from the log. From then on it follows the output to
    // its end again.
    inspector.screen.type("Send shell command to guest serial TTY…", "ls");
    flood(1500);
    EXPECT_EQ(bar->value(), bar->maximum());
}

// Nothing runs here, so the drive is noted for the next start and not called live. Sharing the
// same drive again is refused and adds no second folder.
TEST(Inspector, AUSBDriveIsLiveOnlyInAMachineThatTookIt) {
    TestStudio studio({"web"});
    const HostUSBDeviceInfo drive{.name = "Stick", .mountedVolumePath = studio.folder.path()};
    ASSERT_TRUE(studio.request(studio->shareUSBVolumeLive(drive, studio.id())));
    EXPECT_TRUE(studio.status().contains("next start")) << studio.status().toStdString();
    EXPECT_FALSE(studio.request(studio->shareUSBVolumeLive(drive, studio.id())));
    EXPECT_EQ(studio.machine().sharedFolders.size(), 1);
}

TEST(Inspector, OfAnEndlessOutputTheEndIsShown) {
    Inspector inspector({"web"});
    inspector.open(guestExec);
    // 100,000 lines of two bytes and "last" make 200,004 bytes, which is less than 256 KB. It is
    // therefore the limit on lines that cuts here: of 100,001 lines the last 10,000 are kept,
    // which are 9,999 times "y" and "last".
    const QString output = QString("y\n").repeated(100'000) + "last";
    inspector->guests().guestExecLogs.set(inspector.studio.id(), {{QUuid::createUuid(), "yes", 0, output}});
    inspector.screen.settle();
    const auto* shown = inspector.screen.root.findChild<QPlainTextEdit*>();
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->blockCount(), 10'000);
    EXPECT_TRUE(shown->toPlainText().endsWith("y\nlast"));
    // The cut has to be admitted on the screen, or the rest would pass for the whole output.
    EXPECT_TRUE(inspector.screen.text().contains("256 KB and 10000 lines"));
}
