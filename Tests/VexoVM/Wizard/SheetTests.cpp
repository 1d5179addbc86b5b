/*
 * Drives the virtual machine creation sheet as a user would, through keys, clicks, typed text and
 * drops, and then compares what the window shows with the machine that comes out. The fixture puts
 * one studio and one window together: open() presents the sheet, the tests act on its three steps,
 * and created() waits for the sheet to close before it reads the first machine in the studio's
 * list. Host figures are fixed up front so that expected sizes don't depend on the computer
 * running the tests. Work such as looking into images or downloading finishes later, so those
 * results are awaited rather than read at once.
 */
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/WebServers.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Wizard/Form/VMWorkloadTier.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVM/Wizard/VMCreationSheetView.h"
#include "VexoVM/Wizard/VMCreationWizard.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QAbstractSlider>
#include <QCheckBox>
#include <QPushButton>
#include <QWindow>

namespace {

// Steps are clicked by their visible words, so these must equal the labels in the sheet, number
// included.
const QString computeStep = "2. Compute & Storage", mediaStep = "3. Media, Network & Ports";

// The view keeps a reference to the studio in both lambdas, so the studio has to outlive it.
// Whether the sheet is up depends only on isCreationSheetPresented, which is why the tests read
// that flag to learn whether it has closed.
UI::View windowWithSheet(VMStudioViewModel& studio) {
    installVexoLook(VexoProductPalette::deepCobalt);
    return UI::Component([&studio] {
        return UI::Spacer().sheet(studio.isCreationSheetPresented, [&studio] { return VMCreationSheetView(studio); });
    });
}

// Gives each test a fresh studio and a window with no sheet in it yet. The host it pretends to
// have is an x86_64 one with 8 processors, 16 GB and working virtualization, unless a test changes
// that.
struct CreationSheet : testing::Test {
    CreationSheet() {
        // The studio finds out about the real host by itself. Waiting for a memory size above zero
        // lets that report arrive first, so that it doesn't overwrite the figures set below.
        eventually([this] { return studio->hostCapabilities->hostPhysicalMemoryBytes > 0; });
        studio->hostCapabilities.change([](HostVirtualizationCapabilities& host) {
            host.hostCPUCount = host.maxAllowedCPUCount = 8;
            host.performanceCoreCount = host.efficiencyCoreCount = 0;
            // 16 GiB in bytes, 17179869184. The ull suffix matters, because 16 << 30 doesn't fit
            // in a 32-bit int.
            host.hostPhysicalMemoryBytes = host.maxAllowedMemoryBytes = 16ull << 30;
            host.isAppleSilicon = false;
            host.hasVirtualizationEntitlement = true;
        });
    }
    // Runs before the members are destroyed, so the views are taken down while the studio they
    // refer to still exists.
    ~CreationSheet() override { screen.root.dismantle(); }

    // With neither argument the sheet starts from its default template. It may also be called
    // while the sheet is up, which hands a further image to the same form.
    void open(const std::optional<VMTemplateItem>& item = {}, const std::optional<QString>& image = {}) {
        studio->presentCreationWizard(item, image);
        screen.settle();
    }
    // By keyboard, which also scrolls it into sight.
    QWidget* tabTo(const QString& words, Qt::Key direction = Qt::Key_Tab) {
        // The key is pressed before the first look, so a control that already has the focus is
        // found only after a full round. The name need only contain the words, and the nearest
        // match in the given direction wins. The limit of 120 ends the search when the control is
        // absent or can't take the focus.
        for (int presses = 0; presses < 120; ++presses) {
            screen.key(direction);
            auto* focused = screen.front().focusWidget();
            if (focused && focused->accessibleName().contains(words)) return focused;
        }
        ADD_FAILURE() << "Tab never reaches " << words.toStdString();
        return nullptr;
    }
    // Space is sent only when the control was found. Otherwise it would press whatever happened to
    // have the focus, and hide the real failure behind a second one.
    void press(const QString& words, Qt::Key direction = Qt::Key_Tab) {
        if (tabTo(words, direction)) screen.key(Qt::Key_Space);
    }
    // Can be called again for the same machine, since it waits for nothing once the sheet is
    // closed. If the sheet never closes, the studio's error is printed and value(0) still returns
    // a spec, an empty one when the list is empty.
    VMMachineSpec created() {
        EXPECT_TRUE(screen.waitFor([&] { return !*studio->isCreationSheetPresented; })) << studio.error().toStdString();
        return studio->machines->value(0);
    }

    // Must stay above the screen: members are built in this order and destroyed in reverse, and
    // the screen's views refer to the studio.
    TestStudio studio;
    Screen screen{windowWithSheet(*studio.studio), {1060, 700}};
};

} // namespace

TEST_F(CreationSheet, MakesTheMachineThatItShowedByKeyboardAlone) {
    open();
    press("Debian 13 (x86_64)");
    press("Legacy BIOS");
    screen.type("VM Name", "builder");
    press("Next");
    press("Pro Developer");
    press("Turbo IOPS");
    EXPECT_FALSE(screen.shows("1280×800")) << "such a machine would ignore it";
    press("Next");
    // Answers for the file dialogs, used up in order: the first goes to "Browse…", the second to
    // "Add Folder…".
    studio.desktop.choices = {{"/images/plain.iso"}, {"/srv/code"}};
    press("Browse…");
    press("HTTP Web");
    press("Add Folder…");
    EXPECT_TRUE(screen.text().contains("doesn't reach the folder"));
    // The summary has to agree with the choices before anything is made. "2 TCP" counts the
    // forward for SSH that a new machine starts with and the one that "HTTP Web" added.
    for (const char* shown : {"builder", "4 vCPU", "8 GB", "64 GB · IDE", "2 TCP", "plain.iso", "1 disk"})
        EXPECT_TRUE(screen.shows(shown)) << shown;

    // Ctrl+Return creates the machine from wherever the focus is, so the last step needs no mouse
    // either.
    screen.key(Qt::Key_Return, Qt::ControlModifier);
    const VMMachineSpec machine = created();
    EXPECT_EQ(machine.name, "builder");
    EXPECT_EQ(machine.tags, (QStringList{"linux", "x86_64", "bios"}));
    EXPECT_EQ((VMMachineSizes{machine.cpuCount, machine.memoryGB, machine.diskSizeGB}), (VMMachineSizes{4, 8, 64}));
    EXPECT_EQ(machine.diskIOProfile, VMDiskIOProfile::turbo);
    EXPECT_EQ(machine.isoInstallerPath, "/images/plain.iso");
    // Nobody typed this login: it comes with the Debian template.
    EXPECT_EQ(machine.sshUsername, "debian");
    EXPECT_EQ(machine.portForwards.size(), 2);
    EXPECT_EQ(machine.sharedFolders.size(), 1);
}

// Whoever adds one learns here that the request forgets it.
TEST_F(CreationSheet, EachSwitchChangesTheMachineThatIsAskedFor) {
    // A wizard of its own, without the sheet around it. Both steps stand in one window of 2400
    // pixels, so the switches of both can be reached without changing pages.
    VMCreationWizard wizard(*studio.studio);
    Screen steps(UI::Column(0, {VMCreationComputeStepView(wizard), VMCreationMediaNetworkStepView(wizard)}),
                 {1060, 2400});
    // Builds the request afresh and blanks the values that differ between any two requests.
    // Without that, two requests would be unequal even if the switch between them did nothing.
    const auto asked = [&] {
        VMMachineSpec machine = wizard.form.requestedMachine();
        for (auto& rule : machine.portForwards) rule.id = {};
        machine.id = {}; // these are new each time
        machine.macAddress.clear();
        machine.createdAt = {};
        return machine;
    };
    // Names are kept instead of widget pointers, so each click looks its switch up in the window
    // as it is then.
    QStringList switches;
    for (const auto* box : steps.root.findChildren<QCheckBox*>()) switches << box->accessibleName();
    // Guards the loop below, which would pass without checking anything if no switches were found.
    EXPECT_GE(switches.size(), 6);
    for (const QString& name : switches) {
        if (name.startsWith("Zero-Touch")) continue; // makes a disc beside it
        // Taken anew for each switch, because earlier ones stay switched: the third is compared
        // with the state that the second left behind.
        const VMMachineSpec before = asked();
        steps.click(name);
        EXPECT_TRUE(asked() != before) << name.toStdString();
    }
    // This window is local to the test, so the fixture's destructor doesn't take it down. It has
    // to go while the wizard is still there.
    steps.root.dismantle();
}

TEST_F(CreationSheet, LeadsFromATemplateToItsImageAndTellsTheLogin) {
    open();
    press("Next");
    press("1280×800");
    press("Choose or Download");
    studio.desktop.choices = {{"/images/debian-12-genericcloud-arm64.qcow2"}, {"/srv/code"}};
    press("Browse…");
    press("Add Folder…");
    // The button shows the present state, so pressing "R/W" makes the folder read-only, as the
    // last check confirms.
    press("R/W");
    EXPECT_TRUE(screen.waitFor([&] { return screen.text().contains("ssh-keygen"); }));
    EXPECT_TRUE(screen.text().contains("Log in as 'debian'"));
    EXPECT_FALSE(screen.text().contains("nothing to boot"));

    screen.click("Create Virtual Machine");
    EXPECT_EQ(created().displayWidth, 1280);
    EXPECT_TRUE(created().sharedFolders.value(0).readOnly);
}

TEST_F(CreationSheet, TakesTheImageThatItDownloadedUnlessAnotherWasChosenMeanwhile) {
    const Nginx server;
    server.put("guest.iso", "an installer");
    // The empty name is the round in which nobody chooses, so the downloaded file must end up in
    // the form. In the other round mine.iso must stay, although the download completes after it
    // was chosen.
    for (const QString chosen : {"", "/images/mine.iso"}) {
        VMCreationWizard wizard(*studio.studio);
        VMTemplateItem item = wizard.form.selectedTemplate().value();
        item.directISOURL = server.url("guest.iso").toString();
        wizard.download(item);
        if (!chosen.isEmpty()) wizard.attachImage(chosen);
        // Until the wizard knows of a job for this template, value_or supplies a blank one that
        // isn't completed, so the wait goes on.
        ASSERT_TRUE(eventually([&] { return wizard.downloadOf(item).value_or(VMDownloadJob()).isCompleted; }));
        // Completion of the job and the form's reaction to it are separate steps. Settling lets
        // the second happen before the path is read.
        screen.settle();
        EXPECT_EQ(*wizard.form.isoPath, chosen.isEmpty() ? studio.folder.filePath("Images/guest.iso") : chosen);
    }
}

TEST_F(CreationSheet, MakesTheMachineOfTheImageThatIsStillComing) {
    const VMTemplateItem item = *VMTemplateCatalog::find(u"debian-13-arm64");
    const QString image = studio.folder.filePath("debian-13-genericcloud-arm64.raw");
    open(item);
    // A job that is neither completed nor failed, entered by hand so that nothing is fetched. It
    // belongs to the template because its source is the template's own address.
    studio->images().downloadJobs = QList<VMDownloadJob>{
        {.id = QUuid::createUuid(), .sourceURL = QUrl(*item.directISOURL), .destinationPath = image}};
    EXPECT_TRUE(screen.waitFor([&] { return screen.text().contains("Log in as 'debian'"); }));
    Platform::Files::replace(image, "a disk"); // by the time that the machine is made it is there
    screen.click("Create Virtual Machine");
    const QString disk = created().diskImagePath();
    // The machine is listed before its disk is ready, and pendingSetup holds what is still to be
    // done. Only when that is empty may the disk be read.
    ASSERT_TRUE(screen.waitFor([&] { return !studio->machines->value(0).pendingSetup; }))
        << studio.error().toStdString();
    QFile file(disk);
    EXPECT_TRUE(file.open(QFile::ReadOnly) && file.read(6) == "a disk");
    EXPECT_TRUE(studio->machines->value(0).cloudInitSeedISOPath);
}

TEST_F(CreationSheet, DoesNotWaitForADownloadThatFailedLongAgo) {
    const VMTemplateItem item = *VMTemplateCatalog::find(u"debian-13-arm64");
    // The same kind of job as one under way, except that it carries an error. That must be enough
    // to treat the template as having no image.
    studio->images().downloadJobs =
        QList<VMDownloadJob>{{.sourceURL = QUrl(*item.directISOURL), .errorMessage = "no network"}};
    open(item);
    EXPECT_TRUE(screen.text().contains("nothing to boot"));
    screen.click("Create Virtual Machine");
    created();
    // Nothing is left to wait for, so the machine must not be marked as unfinished.
    EXPECT_FALSE(studio->machines->value(0).pendingSetup);
}

// With PICTURES=FOLDER the pictures are kept there, to be looked at.
TEST_F(CreationSheet, EveryStepFitsInBothLanguages) {
    const QString folder = qEnvironmentVariable("PICTURES");
    // Three templates in two languages and three steps make 18 pages. The Turkish round is also
    // the narrower one, 820 pixels against 1060.
    for (const QString item : {"windows-10-amd64", "debian-13-arm64", "freedos-13"})
        for (const auto& [language, width] : {std::pair(VexoLanguage::en, 1060), {VexoLanguage::tr, 820}}) {
            VexoLanguage::setCurrent(language);
            screen.root.resize(width, 700);
            open(VMTemplateCatalog::find(item));
            for (int step = 0; step < 3; ++step) {
                if (step > 0) screen.click(language == VexoLanguage::en ? "Next" : "İleri");
                // A button fits when its right edge, measured in the window's coordinates, is not
                // beyond the window's width. Hidden buttons are skipped because their place means
                // nothing.
                for (const auto* button : screen.front().findChildren<QAbstractButton*>())
                    if (button->isVisible())
                        EXPECT_LE(button->mapTo(&screen.front(), button->rect().topRight()).x(), screen.front().width())
                            << button->accessibleName().toStdString();
                if (!folder.isEmpty())
                    screen.picture(
                        QString("%1/%2-%3-%4.png").arg(folder, item, VexoLanguage(language).rawValue()).arg(step));
            }
            // Closes the sheet, so that the next open() begins at the first step again.
            screen.key(Qt::Key_Escape);
        }
    // The language is set for the whole process, and the other tests look for English words.
    VexoLanguage::setCurrent(VexoLanguage::en);
}

TEST_F(CreationSheet, TakesTheImageThatTheLibraryHas) {
    const QString image = studio.folder.filePath("Images/ubuntu-24.04-server-cloudimg-amd64.img");
    // The file has to be there before the sheet opens, because the library's look into the folder
    // is what finds it.
    Platform::Files::makeFolder(studio.folder.filePath("Images"));
    Platform::Files::replace(image, "a disk");
    open();
    screen.click(mediaStep);
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Use the Downloaded One"); }));
    EXPECT_FALSE(screen.shows("Download ISO In-App"));
    press("Use the Downloaded One");
    // The existing file is attached by its path, and no download was started for it.
    EXPECT_TRUE(screen.shows(image) && studio->images().downloadJobs->isEmpty());
}

TEST_F(CreationSheet, LooksIntoAnImageWhoseNameTellsNoProcessor) {
    const QString image = studio.folder.filePath("my-server.raw");
    // Makes a small FAT image with mtools, where $0 is the image's path. BOOTAA64.EFI is the name
    // under which UEFI looks for a 64-bit ARM loader, so the name alone tells the processor and
    // any file will do as its content.
    ASSERT_TRUE(runCommand("sh", {"-c", R"(mformat -C -i "$0" -T 8192 ::; mmd -i "$0" ::EFI ::EFI/BOOT
        mcopy -i "$0" /etc/passwd ::EFI/BOOT/BOOTAA64.EFI)",
                                  image})
                    .ok);
    open({}, image);
    screen.key(Qt::Key_Return, Qt::ControlModifier); // before anybody has looked
    // The pretended host is x86_64, so ARM64 can only have come from the look into the image. The
    // early key press therefore has to wait for that look.
    EXPECT_EQ(created().architecture, VMArchitecture::arm64Native);

    // There is no such file to look into and its name gives no hint, so the sheet has to ask.
    open({}, "/images/plain.iso");
    screen.click(mediaStep);
    ASSERT_TRUE(screen.waitFor([&] { return screen.text().contains("which processor this image is for"); }));
    press("ARM64");
    EXPECT_TRUE(screen.shows("plain")) << screen.text().toStdString();
}

// On a slow drive that takes its time.
TEST_F(CreationSheet, ForgetsThePressThatWaitedForAnImageWhenThatIsCleared) {
    const QString slow = studio.folder.filePath("slow-qemu-img"), image = studio.folder.filePath("mine.qcow2");
    // Stands in for qemu-img and runs until a file with its own name plus ".ends" appears, then
    // fails. The test thus decides how long the look into the image takes.
    Platform::Files::replace(slow, "#!/bin/sh\nwhile [ ! -e \"$0.ends\" ]; do sleep 0.1; done\nexit 1\n");
    // Releases the script on every way out, a failed ASSERT included. Otherwise it would go on
    // looping after the test.
    const auto ends = qScopeGuard([&] { Platform::Files::replace(slow + ".ends", ""); });
    QFile::setPermissions(slow, QFile::ReadOwner | QFile::ExeOwner);
    ASSERT_TRUE(runCommand("qemu-img", {"create", "-q", "-f", "qcow2", image, "1M"}).ok);
    // Set only after the real qemu-img has made the disk, and before the sheet opens and starts
    // its look.
    studio->hostCapabilities.change([&](HostVirtualizationCapabilities& host) { host.qemuImgPath = slow; });
    const QString create = "Create Virtual Machine";
    open({}, image);
    screen.click(create);
    EXPECT_FALSE(screen.widget(create)->isEnabled()) << "it waits, and shows that";
    screen.click(mediaStep);
    screen.click("Clear image");
    studio.desktop.choices = {{"/images/plain.iso"}};
    screen.click("Browse…");
    ASSERT_TRUE(screen.waitFor([&] { return screen.text().contains("which processor this image is for"); }));
    // The press was meant for the first image. Clearing that image must drop it, or the sheet
    // would create a machine from plain.iso as soon as it was chosen.
    EXPECT_TRUE(*studio->isCreationSheetPresented) << "nobody has asked for that machine";

    // The same slow image once more, now cleared before the press. Create must neither wait for
    // the abandoned look nor bring the image back.
    studio.desktop.choices = {{image}};
    screen.click("Browse…");
    screen.click("Clear image");
    screen.click(create);
    EXPECT_EQ(created().isoInstallerPath, std::nullopt);
}

TEST_F(CreationSheet, SaysOnEveryStepThatAFileStartsNothing) {
    const QString noise = studio.folder.filePath("holiday.iso");
    // One mebibyte of the same letter: large enough to be read as a disc, yet with nothing in it
    // that could boot.
    Platform::Files::replace(noise, QByteArray(1 << 20, 'x'));
    const QString words = "Nothing on this disc starts a computer: is the download complete?";
    open({}, noise);
    EXPECT_TRUE(screen.waitFor([&] { return screen.shows(words); }));
    // The reason is attached to the button as well, so a screen reader tells it to someone who
    // goes straight there.
    EXPECT_EQ(screen.widget("Create Virtual Machine")->accessibleDescription(), words);
    screen.click(computeStep);
    EXPECT_TRUE(screen.shows(words));
}

TEST_F(CreationSheet, CallsNoDiskBrokenThatItMayNotRead) {
    if (::geteuid() == 0) GTEST_SKIP() << "root may read everything";
    const QString disk = studio.folder.filePath("server.img");
    Platform::Files::replace(disk, QByteArray(1 << 20, 'x'));
    // Takes away every permission, the owner's too, so the file exists but opening it fails.
    QFile::setPermissions(disk, {});
    open({}, disk);
    EXPECT_TRUE(screen.waitFor([&] { return screen.text().contains("You aren't allowed to read this file"); }));
    screen.click("Create Virtual Machine");
    // The machine is made all the same. It remembers which image is still to be copied, instead of
    // the file being reported as damaged.
    const auto setup = created().pendingSetup;
    ASSERT_TRUE(setup);
    EXPECT_EQ(setup->diskImage, disk) << "'Finish Setup' copies it, once it may be read";
}

TEST_F(CreationSheet, LeadsWhoOnlyHearsItFromPageToPage) {
    open();
    const auto focused = [&] { return screen.front().focusWidget()->accessibleName(); };
    EXPECT_TRUE(focused().startsWith("Linux")) << qPrintable(focused());
    EXPECT_TRUE(screen.widget("Create Virtual Machine")->accessibleDescription().startsWith("No image is chosen yet"));
    press("Next");
    // The focus must move into the new page. Left on "Next", it would tell a listener nothing
    // about the change.
    EXPECT_TRUE(screen.front().focusWidget() && !focused().startsWith("Next")) << qPrintable(focused());
    EXPECT_TRUE(screen.waitFor([&] { return screen.widget(computeStep); })) << "a message of its own";
}

TEST_F(CreationSheet, RefusesALoginThatTheGuestWouldNotHave) {
    open({}, "/images/debian-13-generic-amd64.qcow2");
    screen.click(mediaStep);
    screen.type("Default SSH Username", "ali veli");
    EXPECT_TRUE(screen.text().contains("'ali veli' isn't a user name that Linux accepts"));
    // Goes away from the page with the mistake, so the refusal has to lead back to it by itself.
    screen.click("1. System & Template");
    screen.click("Create Virtual Machine");
    EXPECT_TRUE(*studio->isCreationSheetPresented && studio->machines->isEmpty());
    // The field can be found only while its page is shown, so finding it proves that the page
    // changed.
    ASSERT_NE(screen.widget<QLineEdit>("Default SSH Username"), nullptr) << "it leads there";
    screen.type("Default SSH Username", "ali");
    EXPECT_TRUE(screen.text().contains("Log in as 'ali'"));
    screen.key(Qt::Key_Escape);

    open({}, "/images/Win10_22H2_x64.iso");
    screen.click(mediaStep);
    press("Windows Unattend ISO");
    EXPECT_TRUE(screen.text().contains("Log in as 'Admin'")) << "Setup can't create an Administrator";
}

TEST_F(CreationSheet, GivesASecondMachineAPortOfItsOwn) {
    open();
    screen.click("Create Virtual Machine");
    // The first machine gets 2222. As that is then taken, the second sheet must offer 2223 for the
    // same guest port 22.
    EXPECT_EQ(created().portForwards.value(0).hostPort, 2222);
    open();
    screen.click(mediaStep);
    EXPECT_TRUE(screen.text().contains("Taken by other machines: 2222.") && screen.shows("2223 → 22"));
    if (const QString folder = qEnvironmentVariable("PICTURES"); !folder.isEmpty())
        screen.picture(folder + "/second.png");
}

TEST_F(CreationSheet, StartsAfreshFromWhatItWasOpenedWith) {
    open(VMTemplateCatalog::find(u"freebsd-14-arm64"));
    EXPECT_EQ(screen.widget<QLineEdit>("VM Name")->text(), "FreeBSD 14 ARM64");
    screen.type("VM Name", "forgotten");
    // Escape discards the form, so neither the typed name nor the template may turn up in the next
    // sheet.
    screen.key(Qt::Key_Escape);
    EXPECT_FALSE(*studio->isCreationSheetPresented);

    open({}, "/images/Win10_22H2_x64.iso");
    screen.click("Create Virtual Machine");
    EXPECT_EQ(created().name, "Windows 10");
    // One machine, not two: the sheet that was dismissed made nothing.
    EXPECT_EQ(studio->machines->size(), 1);

    open({}, "/images/Win10_22H2_x64.iso");
    // "Windows 10" is in use by now, so the proposed name gets a number.
    EXPECT_TRUE(screen.shows("Windows 10 2"));
}

TEST_F(CreationSheet, KeepsWhatWasTypedUntilTheMachineIsThere) {
    const QString root = studio->settings->vmStorageRootPath;
    // No folder can be made under /proc, not even by root, so creating the machine is sure to
    // fail.
    studio->updateSettings([](VexoVMSettings& settings) { settings.vmStorageRootPath = "/proc"; });
    open();
    screen.type("VM Name", "mine");
    screen.click("Create Virtual Machine");
    ASSERT_TRUE(screen.waitFor([&] { return screen.text().contains("/proc"); }));
    EXPECT_TRUE(studio->machines->isEmpty());

    studio->updateSettings([&](VexoVMSettings& settings) { settings.vmStorageRootPath = root; });
    // The same sheet, with nothing typed again: after a failure the form must still hold the name.
    screen.click("Create Virtual Machine");
    EXPECT_EQ(created().name, "mine");
}

TEST_F(CreationSheet, TakesAnImageThatIsOpenedWhileItIsUpOnce) {
    open({}, "/images/first.iso");
    screen.type("VM Name", "mine");
    open({}, "/images/freebsd.iso");
    // Pressed after the second image has arrived. If the image were applied again later, its
    // FreeBSD name would undo this choice.
    press("Windows");
    screen.click("Create Virtual Machine");
    EXPECT_EQ(created().name, "mine");
    EXPECT_EQ(created().guestOS, VMGuestOS::windows);
    EXPECT_EQ(created().isoInstallerPath, "/images/freebsd.iso");
}

TEST_F(CreationSheet, OpenedAtLaunchItWaitsForTheHostBeforeItCutsTheTemplate) {
    // Blanks the figures that the fixture set, as they are before the host has been examined.
    studio->hostCapabilities = HostVirtualizationCapabilities();
    open({}, "/images/plain.iso");
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("plain.iso"); }));
    // The expected count is worked out from the host as it is by now: a recommended maximum of 2
    // gives "2 vCPU", while 12 gives "4 vCPU", the template's own wish.
    EXPECT_TRUE(screen.shows(QString::number(qMin(studio->hostCapabilities->recommendedMaxCPUCount(), 4)) + " vCPU"));
}

TEST_F(CreationSheet, AKeyAfterItsControlHasGoneDoesNotCloseTheSheet) {
    open();
    screen.click(computeStep); // the filter had the focus
    // The focused filter went away with its page. The Space must not land on some other control
    // that closes the sheet.
    screen.key(Qt::Key_Space);
    EXPECT_TRUE(*studio->isCreationSheetPresented);
}

TEST_F(CreationSheet, CallsNativeWhatIsNativeOnThisHost) {
    open();
    const struct {
        bool isARM, hasKVM;
        QString arm, x86;
    } hosts[] = {{true, true, "ARM64 (QEMU KVM)", "Intel x86_64 (QEMU TCG)"},
                 {true, false, "ARM64 (QEMU TCG)", "Intel x86_64 (QEMU TCG)"},
                 {false, true, "ARM64 (QEMU TCG)", "Intel x86_64 (QEMU KVM)"}};
    for (const auto& row : hosts) {
        studio->hostCapabilities.change([&](HostVirtualizationCapabilities& host) {
            host.isAppleSilicon = row.isARM;
            host.hasVirtualizationEntitlement = row.hasKVM;
        });
        screen.settle();
        EXPECT_TRUE(screen.shows(row.arm) && screen.shows(row.x86)) << screen.text().toStdString();
        EXPECT_EQ(screen.shows("NATIVE"), row.hasKVM);
        // The foreign processor is emulated on each of these hosts, with or without KVM.
        const QString other = row.isARM ? "x86_64" : "ARM64";
        EXPECT_TRUE(screen.shows(other + ": emulated, many times slower"));
    }
    // Continues with the last row, an x86_64 host with KVM and 8 processors. "6c" sets 6, one step
    // to the right gives 7, and "Auto-Optimize" goes back to 6.
    screen.click(computeStep);
    screen.click("6c");
    screen.widget<QAbstractSlider>("Virtual CPU Cores")->setFocus();
    screen.key(Qt::Key_Right);
    EXPECT_TRUE(screen.shows("7 vCPU"));
    EXPECT_FALSE(screen.text().contains("E-Core"));
    press("Auto-Optimize");
    EXPECT_TRUE(screen.shows("6 vCPU") && screen.shows("100"));
}

TEST_F(CreationSheet, OffersTheCommandForTheEmulatorThatIsMissing) {
    studio->hostCapabilities.change([](HostVirtualizationCapabilities& host) { host.qemuX86Path.reset(); });
    open();
    press("Copy Command");
    EXPECT_TRUE(studio.desktop.clipboard.contains("qemu-system-x86"));
    // Only the x86 emulator was removed, so the offer has to vanish once the guest is ARM64.
    press("ARM64 (QEMU TCG)");
    EXPECT_FALSE(screen.shows("Copy Command"));
}

TEST_F(CreationSheet, TheFilterFindsTemplatesByEitherLanguage) {
    open();
    screen.type("Filter distros…", " GÜVENLIK ");
    EXPECT_TRUE(screen.shows("Kali Linux (x86_64)"));
    EXPECT_FALSE(screen.shows("Debian 13 ARM64"));
}

TEST_F(CreationSheet, TheWheelOverASliderScrollsThePage) {
    open();
    screen.click(computeStep);
    auto* slider = screen.widget<QAbstractSlider>("Virtual CPU Cores");
    ASSERT_TRUE(slider);
    const auto place = [&] { return slider->mapTo(&screen.front(), slider->rect().center()); };
    const QPoint before = place();
    screen.scroll(before, 60);
    // The page moved by the full 60 pixels, and the next line shows that the slider under the
    // pointer kept its value.
    EXPECT_EQ(place().y(), before.y() - 60);
    EXPECT_TRUE(screen.shows("4 vCPU"));
}

TEST_F(CreationSheet, ALargeLibraryBuildsOnlyTheChipsInSight) {
    open();
    // That look ends by reporting what it found. If it came after the 5000 entries are set, it
    // would replace them.
    Platform::blockingPool().waitForDone(); // its own look into the empty folder
    screen.settle();
    QList<CachedImageEntry> images;
    for (int i = 0; i < 5000; ++i) images.append({QStringLiteral("/images/%1.img").arg(i), 1000});
    studio->images().cachedImages = images;
    screen.click(mediaStep);
    // Far fewer buttons than images, so the chips out of sight can't have been built.
    EXPECT_LT(screen.front().findChildren<QPushButton*>().size(), 80);

    const QPointF library = screen.find("0.img")->frameInWindow().center();
    for (int pixels : {10'000'000, 1000}) screen.scroll(library, pixels); // the last chips are wider than was guessed
    screen.click("4999.img");
    EXPECT_TRUE(screen.shows("/images/4999.img") && screen.shows("INSTALLER MEDIA"));
    press("Import .img directly");
    EXPECT_TRUE(screen.shows("BOOT DISK IMPORT"));
    // Going backwards is necessary: forwards lie thousands of chips, and tabTo gives up after 120
    // presses.
    press("Clear image", Qt::Key_Backtab); // it stands before the thousands
    EXPECT_TRUE(screen.shows("None yet"));
}

TEST_F(CreationSheet, TakesTheFirstLocalImageThatIsDropped) {
    open();
    screen.click(mediaStep);
    EXPECT_EQ(screen.front().windowHandle()->position(), screen.front().geometry().topLeft()) << "drops count from it";
    // As the desktop does it: to the window, which finds the widget.
    const auto drop = [&](const QList<QUrl>& urls) {
        QMimeData data;
        data.setUrls(urls);
        const QPoint at = screen.find("Browse…")->frameInWindow().center().toPoint() - QPoint(200, 0);
        QDragEnterEvent enter(at, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QCoreApplication::sendEvent(screen.front().windowHandle(), &enter);
        QDropEvent dropped(at, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
        QDragLeaveEvent left;
        // A drop follows only if the window accepted the drag, otherwise the drag leaves. Sending
        // the drop regardless would test something that a desktop doesn't do.
        QCoreApplication::sendEvent(screen.front().windowHandle(),
                                    enter.isAccepted() ? static_cast<QEvent*>(&dropped) : &left);
        screen.settle();
    };
    // One isn't a local file, the other isn't a kind of image that the sheet takes.
    const QList<QUrl> useless{QUrl("https://host.example/a.iso"), QUrl::fromLocalFile("/a.dmg")};
    drop(useless);
    EXPECT_TRUE(screen.shows("None yet"));
    for (const QString name : {"haos_ova-16.3.qcow2.xz", "Windows 7.ova"}) {
        drop({QUrl::fromLocalFile(u'/' + name)});
        EXPECT_TRUE(screen.shows("None yet"));
        EXPECT_TRUE(screen.text().contains(u'\'' + name + "' is packed: unpack it first"))
            << screen.text().toStdString();
    }
    // The two useless ones are passed over and the third is taken, not b.iso after it. Its name
    // also tests an ending in capitals, and a space and a # that must survive the way through a
    // URL.
    drop(useless + QList{QUrl::fromLocalFile("/my #1.QCOW2"), QUrl::fromLocalFile("/b.iso")});
    EXPECT_TRUE(screen.shows("/my #1.QCOW2") && screen.shows("BOOT DISK IMPORT"));
}
