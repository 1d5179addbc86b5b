/*
 * Checks how the form for a new machine turns a person's choices, a template, an image and the
 * host into one request. The tests mostly drive a form through selections and attached images,
 * then read its published fields or the result of requestedMachine(). The form watches the
 * fixture's host value, so a test that assigns a new host must do so before the choice that
 * depends on it. Several tests send one form through a series of images on purpose, because what
 * the last image left behind has to give way while what a person chose has to stay.
 */
#include "VexoVM/Wizard/Form/VMCreationFormState.h"
#include "VexoVM/Wizard/Form/VMResourceLimits.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <gtest/gtest.h>

using enum VMGuestOS;
using enum VMArchitecture;

// Shifting by 30 turns gigabytes into bytes, so 16 becomes 17179869184. The processor count also
// serves as the most a machine may be given, so these hosts never have a lower ceiling than their
// own count.
static HostVirtualizationCapabilities hostOf(qint64 processors, qint64 fastCores, quint64 memoryGB) {
    return {.isAppleSilicon = true,
            .hostCPUCount = processors,
            .performanceCoreCount = fastCores,
            .hostPhysicalMemoryBytes = memoryGB << 30,
            .maxAllowedCPUCount = processors,
            .hasVirtualizationEntitlement = true};
}

struct CreationForm : testing::Test {
    const HostVirtualizationCapabilities host = hostOf(10, 8, 16);
    // Members are built in the order they are declared: this one copies host and form is handed
    // this one, so the three must keep their order. Tests assign to it to move the living form to
    // another host.
    Platform::Published<HostVirtualizationCapabilities> here{host};
    VMCreationFormState form{here};
    // The same sizes as host with only the kind of processor changed, so a different outcome on
    // the two can't come from cores or memory.
    const HostVirtualizationCapabilities pc = [this] {
        auto pc = host;
        pc.isAppleSilicon = false;
        return pc;
    }();
};

// Sizes are processors, memory in GB and disk in GB. The guest matters as much as the tier: micro
// on the same host gives Linux 2 GB and 16 GB of disk, but Windows 4 GB and 128 GB. With 12 fast
// cores out of 16 and 64 GB, pro takes 9 processors and 21 GB, while maxPCore takes all 12 fast
// cores and 32 GB. The last row has no fast cores at all and must still come out with 2
// processors.
TEST_F(CreationForm, TiersScaleWithHostAndGuest) {
    using enum VMWorkloadTier;
    const struct {
        HostVirtualizationCapabilities host;
        VMWorkloadTier tier;
        VMGuestOS os;
        VMMachineSizes sizes;
    } rows[] = {
        {host, micro, linux, {2, 2, 16}},
        {host, micro, macOS, {2, 4, 64}},
        {host, balanced, windows, {4, 6, 128}},
        {host, micro, windows, {2, 4, 128}},
        {host, pro, linux, {6, 8, 64}},
        {host, maxPCore, linux, {8, 8, 128}},
        {hostOf(8, 4, 8), pro, linux, {4, 6, 64}},
        {hostOf(16, 12, 64), pro, linux, {9, 21, 64}},
        {hostOf(16, 12, 64), maxPCore, linux, {12, 32, 128}},
        {hostOf(3, 0, 3), balanced, android, {2, 2, 32}},
    };
    // The pointer difference is the index of the row, which is what a failure prints.
    for (const auto& row : rows) EXPECT_EQ(sizesFor(row.tier, row.os, row.host), row.sizes) << &row - rows;
}

// The picks are a short list and not the whole range: a host with 16 processors offers 14 as its
// highest, and one with 16 GB offers 12 GB although 14 GB can be had. A host with a single GB
// still gets one pick, 2, so the list isn't empty.
TEST_F(CreationForm, QuickPicksStayWithinTheHost) {
    const VMMachineSpec machine{.architecture = x86_64QEMU};
    // Differs from the machine above only in its firmware, which ends the picks at 8 on the host
    // where the other one is offered 14.
    const VMMachineSpec oldPC{.architecture = x86_64QEMU, .bootMode = VMBootMode::legacyBIOS};
    EXPECT_EQ(VMResourceLimits::cpuQuickOptions(hostOf(4, 0, 8), machine), (QList<qint64>{2, 4}));
    EXPECT_EQ(VMResourceLimits::cpuQuickOptions(hostOf(7, 0, 8), machine), (QList<qint64>{2, 4, 5, 6, 7}));
    EXPECT_EQ(VMResourceLimits::cpuQuickOptions(hostOf(16, 0, 8), machine), (QList<qint64>{2, 4, 6, 8, 14}));
    EXPECT_EQ(VMResourceLimits::cpuQuickOptions(hostOf(16, 0, 8), oldPC), (QList<qint64>{2, 4, 6, 8}));
    EXPECT_EQ(VMResourceLimits::ramQuickOptions(host), (QList<qint64>{2, 4, 6, 8, 12}));
    EXPECT_EQ(VMResourceLimits::ramQuickOptions(hostOf(2, 0, 1)), QList<qint64>{2});
    // A machine gets whatever can be chosen.
    for (const auto& [memory, most] : {std::pair{3, 2}, {4, 3}, {16, 14}, {64, 62}}) {
        // Hides the fixture's host inside the loop.
        const HostVirtualizationCapabilities host = hostOf(2, 0, memory);
        EXPECT_GE(most, VMHostFit::mostMemoryGB(host)) << memory;
        // Asking for 1000 GB shows where the cut falls: 3 GB of host memory leaves 2 for the
        // machine and 4 leaves 3, but 16 leaves 14 and 64 leaves 62.
        EXPECT_EQ(VMHostFit::memoryGB({.memoryGB = 1000}, host), most) << memory;
    }
}

// The template wants 8 processors and 16 GB on a host that has 8 of each, and both come down to 6.
// The 500 GB disk is kept as it is, and no tier counts as selected afterwards.
TEST_F(CreationForm, ATemplateIsCutToTheHostButForItsDisk) {
    here = hostOf(8, 0, 8);
    form.applyTemplate({.guestOS = windows, .recommendedCPU = 8, .recommendedRAMGB = 16, .recommendedDiskGB = 500},
                       false);
    const auto request = form.requestedMachine();
    EXPECT_EQ((VMMachineSizes{request.cpuCount, request.memoryGB, request.diskSizeGB}), (VMMachineSizes{6, 6, 500}));
    // The limit for growing may not lie below the size the disk begins with.
    EXPECT_EQ(request.maxAutoExpandDiskGB, 500);
    EXPECT_EQ(request.storageBus, VMStorageBusType::nvme);
    EXPECT_EQ(request.name, "Windows VM");
    EXPECT_EQ(*form.selectedWorkloadTier, std::nullopt);
}

// A name that came from a template is replaced with the next system, so nothing of BSD is left
// once Windows is selected. A name assigned by hand outlives both a new system and a new
// architecture.
TEST_F(CreationForm, ATypedNameSurvivesAnotherSystemAndATemplatesNameDoesNot) {
    form.selectGuestOS(bsd);
    form.selectGuestOS(windows);
    EXPECT_EQ(*form.name, "Windows 11 ARM64");
    // The spaces around it show that effectiveName() trims what was typed.
    form.name = " build box ";
    form.selectGuestOS(linux);
    form.selectArchitecture(x86_64QEMU);
    EXPECT_EQ(form.effectiveName(), "build box");
    // The architecture changes the template as well, to the one for x86_64 of the same system.
    EXPECT_EQ(*form.selectedTemplateID, "ubuntu-2404-amd64");
}

// Android has the same x86_64 template on both hosts, and the entry for other systems is a
// different product on each, so a template can't be found by swapping the ending of its ID.
TEST_F(CreationForm, EverySystemBeginsWithTheHostsOwnProcessorWhereItCan) {
    const struct {
        VMGuestOS os;
        QString onARM64, onPC;
    } rows[] = {{linux, "ubuntu-2404-arm64", "ubuntu-2404-amd64"},
                {windows, "windows-11-arm64", "windows-11-amd64"},
                {bsd, "freebsd-14-arm64", "freebsd-14-amd64"},
                {android, "bliss-os-14-amd64", "bliss-os-14-amd64"},
                {other, "home-assistant-arm64", "haiku-amd64"}};
    for (const auto& row : rows) {
        // The round before ended on the PC, so the host has to be set back first.
        here = host;
        form.selectGuestOS(row.os);
        EXPECT_EQ(*form.selectedTemplateID, row.onARM64);
        here = pc;
        // Selected again because the template is picked for the host as it is at the time of the
        // selection.
        form.selectGuestOS(row.os);
        EXPECT_EQ(*form.selectedTemplateID, row.onPC);
    }
    form.selectGuestOS(windows);
    EXPECT_EQ(form.requestedMachine().storageBus, VMStorageBusType::sata) << "which Setup knows";
    EXPECT_FALSE(form.requestedMachine().autoExpandDisk) << "its C: can't";
    // The name tells Linux but no processor, so the PC's own x86_64 is expected. The form still
    // held Windows until here.
    form.attachInstallerPath("plain-debian.iso");
    EXPECT_EQ(form.requestedMachine().tags, (QStringList{"linux", "x86_64"}));
}

// The image changes both system and architecture under choices already made. Memory, disk profile,
// login and the added port must come through, while the tags turn to Windows.
TEST_F(CreationForm, AnImageForAnotherProcessorLeavesWhatAPersonChose) {
    form.selectGuestOS(linux);
    form.chooseMemoryGB(7);
    form.diskIOProfile = VMDiskIOProfile::turbo;
    form.sshUser = "ada";
    form.togglePortPreset("HTTP Web");
    form.attachInstallerPath("Win10_22H2_x64.iso");
    const auto request = form.requestedMachine();
    EXPECT_EQ(request.tags, (QStringList{"windows", "x86_64"}));
    EXPECT_EQ(request.memoryGB, 7);
    EXPECT_EQ(request.diskIOProfile, VMDiskIOProfile::turbo);
    EXPECT_EQ(request.sshUsername, "ada");
    // Windows RDP arrives with the new system, and HTTP Web stays because it was switched on by
    // hand.
    EXPECT_EQ(*form.selectedPortPresets, (QSet<QString>{"Windows RDP", "HTTP Web"}));

    // The counterpart without any choices: here the new system's own 6 GB and login do take over.
    VMCreationFormState untouched(here);
    untouched.selectGuestOS(linux);
    untouched.attachInstallerPath("Win10_22H2_x64.iso");
    EXPECT_EQ(untouched.requestedMachine().memoryGB, 6);
    EXPECT_EQ(*untouched.sshUser, "Administrator");

    // A tier counts as a choice too. Pro means 8 GB for Linux on this host, and the image for
    // another processor leaves it so.
    VMCreationFormState tiered(here);
    tiered.selectGuestOS(linux);
    tiered.applyWorkloadTier(VMWorkloadTier::pro);
    tiered.attachInstallerPath("debian-13-generic-amd64.qcow2");
    EXPECT_EQ(tiered.requestedMachine().memoryGB, 8);
    EXPECT_EQ(*tiered.selectedWorkloadTier, VMWorkloadTier::pro);
}

// The image's name gives no processor, so the architecture is told afterwards through
// imageIsFor(). Moving from arm64 to x86_64 must not lose the template's port, its 32 GB disk or
// its label, nor the port added by hand.
TEST_F(CreationForm, AnImageOfTheChosenTemplateForAnotherProcessorKeepsWhatItPromised) {
    form.applyTemplate(*VMTemplateCatalog::find(u"home-assistant-arm64"), true);
    form.togglePortPreset("HTTP Web");
    form.attachInstallerPath("haos_ova-16.3.qcow2");
    form.imageIsFor(x86_64QEMU, VMBootMode::efi);
    EXPECT_EQ(*form.selectedPortPresets, (QSet<QString>{"Home Assistant", "HTTP Web"}));
    EXPECT_EQ(form.requestedMachine().diskSizeGB, 32);
    EXPECT_EQ(form.requestedMachine().distroLabel, "Home Assistant OS");
}

// Each row starts with Linux, makes a choice and then attaches a Windows image. Only the number a
// person picked is carried over: 8 GB chosen gives 4 processors and 8 GB, where an untouched form
// gives 4 and 6. Micro is dropped, although balanced stays selected, and rows that name no tier
// expect none.
TEST_F(CreationForm, SizesOfOneSystemDontGoToAnother) {
    const struct {
        std::function<void(VMCreationFormState&)> choose;
        VMMachineSizes sizes; // of Windows
        std::optional<VMWorkloadTier> tier;
    } rows[] = {
        {[](auto&) {}, {4, 6, 128}},
        {[](auto& form) { form.chooseMemoryGB(8); }, {4, 8, 128}},
        {[](auto& form) { form.chooseCPUCount(6); }, {6, 6, 128}},
        {[](auto& form) { form.applyWorkloadTier(VMWorkloadTier::micro); }, {4, 6, 128}},
        {[](auto& form) { form.applyWorkloadTier(VMWorkloadTier::balanced); }, {4, 6, 128}, VMWorkloadTier::balanced},
        {[](auto& form) {
             form.applyWorkloadTier(VMWorkloadTier::micro);
             form.attachInstallerPath("debian-13-amd64.iso");
             // Typed after the tier and after another image, the 5 GB alone survive. The
             // processors come from Windows and not from micro, which would have given 2.
             form.chooseMemoryGB(5);
         },
         {4, 5, 128}},
    };
    for (const auto& row : rows) {
        // A form of its own for each row, hiding the fixture's, so that one row's choices can't
        // reach the next.
        VMCreationFormState form(here);
        form.selectGuestOS(linux);
        row.choose(form);
        form.attachInstallerPath("Win11_24H2_x64.iso");
        const VMMachineSizes sizes{*form.cpuCount, *form.memoryGB, *form.diskSizeGB};
        EXPECT_EQ(sizes, row.sizes) << &row - rows;
        EXPECT_EQ(*form.selectedWorkloadTier, row.tier) << &row - rows;
    }
}

// Words in a name can mislead. The disk with "from macOS" in its name is tagged as Linux, and the
// .ipsw is tagged arm64 although its name says x64. A name that tells nothing, such as plain.img,
// falls back to Linux on the host's arm64.
TEST_F(CreationForm, AnImagesNameDecidesSystemArchitectureAndUse) {
    const struct {
        QString file;
        QStringList tags;
        // Whether the file becomes the boot disk instead of the installer. The ending alone
        // doesn't settle it: of the three .img files only the cloud image is imported.
        bool isImported;
    } rows[] = {
        {"ubuntu-24.04-live-server-amd64.iso", {"linux", "x86_64"}, false},
        {"ubuntu-24.04-server-cloudimg-arm64.img", {"linux", "arm64"}, true},
        {"Win7_Ultimate_x64.iso", {"windows", "x86_64", "bios"}, false},
        {"26100.1742.240906-0331.ge_release_svc_refresh_SERVER_EVAL_x64FRE_en-us.iso", {"windows", "x86_64"}, false},
        {"Windows 7 x64.vmdk", {"windows", "x86_64", "bios"}, true},
        {"Accounts (from macOS) amd64.vmdk", {"linux", "x86_64"}, true},
        {"haos_generic-aarch64-13.2.QCOW2", {"other", "arm64"}, true},
        {"FreeBSD-14.2-RELEASE-arm64-aarch64-disc1.iso", {"bsd", "arm64"}, false},
        {"FreeDOS-1.3.img", {"other", "x86_64", "bios"}, false},
        {"Bliss-v14.iso", {"android", "x86_64"}, false},
        {"Restore-x64.ipsw", {"macos", "arm64"}, false},
        {"plain.img", {"linux", "arm64"}, false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.file.toStdString());
        VMCreationFormState form(here);
        const QString path = "/raw/windows-amd64/" + row.file; // folders say nothing
        form.attachInstallerPath(path);
        const auto request = form.requestedMachine();
        EXPECT_EQ(request.tags, row.tags);
        // The path must turn up in exactly one of the two places, so the next line asks that the
        // other be empty.
        EXPECT_EQ(row.isImported ? form.bootDiskImportPath() : request.isoInstallerPath, path);
        EXPECT_EQ(row.isImported ? request.isoInstallerPath : form.bootDiskImportPath(), std::nullopt);
    }
}

// One form takes the images in turn, so every step also proves that the name and login of the
// image before are gone. Their order is part of the test.
TEST_F(CreationForm, AnImageGoesByItsOwnSystemUnlessAPersonTypedOtherwise) {
    const std::pair<const char*, QStringList> inTurn[] = {
        {"ubuntu-24.04-server-cloudimg-arm64.img", {"Ubuntu 24.04 LTS Server ARM64", "ubuntu"}},
        {"ubuntu-24.04.2-desktop-amd64.iso", {"Ubuntu", "ubuntu"}},
        {"debian-12-genericcloud-amd64.qcow2", {"Debian", "debian"}},
        {"Arch-Linux-x86_64-cloudimg.qcow2", {"Arch Linux", "arch"}},
        {"Fedora-Cloud-Base-41.aarch64.qcow2", {"Fedora", "fedora"}},
        {"ubuntu-22.04.5-live-server-amd64.iso", {"Ubuntu", "ubuntu"}},
        {"FreeBSD-14.2-RELEASE-amd64-disc1.iso", {"FreeBSD 14 (x86_64)", "freebsd"}},
        {"OPNsense-25.1-dvd-amd64.iso", {"OPNsense", "root"}},
        {"Win11_24H2_English_x64.iso", {"Windows 11 (x86_64)", "Administrator"}},
        {"FD13LIVE.iso", {"FreeDOS", "root"}}};
    for (const auto& [image, nameAndLogin] : inTurn) {
        form.attachInstallerPath(image);
        EXPECT_EQ((QStringList{form.effectiveName(), *form.sshUser}), nameAndLogin) << image;
    }
    // From here on name and login are typed and stay, but the label still follows the image.
    form.name = "mine";
    form.sshUser = "ada";
    form.attachInstallerPath("debian-13-generic-arm64.qcow2");
    EXPECT_EQ((QStringList{form.effectiveName(), *form.sshUser, *form.distroLabel}),
              (QStringList{"mine", "ada", "Debian"}));
}

// A disk with a name of somebody's own gets the user's login, even when it mentions a system, as
// debian13.qcow2 does. The longer name of a Debian cloud image gives that image's login instead.
// The same disk comes twice, to show that "ada" returns after "debian".
TEST_F(CreationForm, WhoBringsADiskIsOfferedTheirOwnLogin) {
    const QByteArray user = qgetenv("USER");
    // The form was built before this line, so the login has to be looked up when an image arrives.
    // The old value is put back at the end because the environment belongs to the whole process.
    qputenv("USER", "ada");
    for (const auto& [image, login] : {std::pair("/images/oldserver.qcow2", "ada"),
                                       {"/images/debian13.qcow2", "ada"},
                                       {"/images/debian-13-generic-amd64.qcow2", "debian"},
                                       {"/images/oldserver.qcow2", "ada"},
                                       {"/images/kali-linux-2026.3-qemu-amd64.qcow2", "kali"},
                                       {"/images/FreeBSD.qcow2", "freebsd"},
                                       {"/images/ubuntu-24.04-live-server-amd64.iso", "ubuntu"}}) {
        form.attachInstallerPath(image);
        EXPECT_EQ(*form.sshUser, login) << image;
    }
    form.attachInstallerPath("/images/oldserver"); // whose content tells that it is a disk
    // Without an ending the name can't mark the file as a disk, so the flag is set directly before
    // the boot loaders are reported.
    form.importAsBootDisk = true;
    form.imageStartsBy({.byBIOS = true});
    EXPECT_EQ(*form.sshUser, "ada");
    // While the disk is attached the template doesn't bring its login. It shows only once the disk
    // is detached.
    form.applyTemplate(*VMTemplateCatalog::find(u"debian-13-amd64"), true);
    EXPECT_EQ(*form.sshUser, "ada");
    form.detachInstaller();
    EXPECT_EQ(*form.sshUser, "debian");
    qputenv("USER", user);
}

// The machine is called after the file, without folder and ending. That name holds when the
// processor is learnt and another system is selected, and gives way only to the next image.
TEST_F(CreationForm, AnImageThatTellsNoSystemGivesTheMachineItsName) {
    form.attachInstallerPath("/moved/Work Server.vmdk");
    EXPECT_EQ(form.effectiveName(), "Work Server");
    EXPECT_FALSE(form.distroLabel->contains("Ubuntu"));
    form.imageIsFor(x86_64QEMU, VMBootMode::efi);
    form.selectGuestOS(windows);
    EXPECT_EQ(form.effectiveName(), "Work Server");
    form.attachInstallerPath("Accounts x64.vdi");
    EXPECT_EQ(form.effectiveName(), "Accounts x64");
    form.attachInstallerPath("debian-13-generic-amd64.qcow2");
    EXPECT_TRUE(form.effectiveName().startsWith("Debian")) << qPrintable(form.effectiveName());

    form.applyTemplate(*VMTemplateCatalog::find(u"debian-13-arm64"), true);
    // An installer with a vague name is treated differently from a disk: the template chosen
    // before it keeps naming the machine.
    form.attachInstallerPath("netinst.iso");
    EXPECT_EQ(form.effectiveName(), "Debian 13 ARM64") << "its installer, as far as anybody knows";
}

// What the image can start by outweighs its name, which says arm64 here, and the system, template
// or architecture selected afterwards.
TEST_F(CreationForm, AnImagesBootLoadersDecideTheFirmwareWhateverIsChosenLater) {
    here = pc;
    const auto choices = {
        std::function([&] { form.selectGuestOS(windows); }),
        std::function([&] { form.applyTemplate(*VMTemplateCatalog::find(u"kali-amd64"), true); }),
        std::function([&] { form.selectArchitecture(x86_64QEMU); }),
    };
    form.attachInstallerPath("Disk Doctor arm64.iso");
    // Starting by BIOS alone leaves x86_64 with the legacy firmware as the expected pair.
    form.imageStartsBy({.byBIOS = true});
    for (const auto& choose : choices) {
        choose();
        EXPECT_EQ(std::pair(*form.architecture, *form.bootMode), std::pair(x86_64QEMU, VMBootMode::legacyBIOS));
    }
    // The one selection that may contradict the image is an architecture named outright.
    form.selectArchitecture(arm64Native);
    EXPECT_EQ(*form.architecture, arm64Native) << "a person's own choice";
    // With the image gone its hold on the firmware must end too, or Windows would still get the
    // legacy BIOS.
    form.detachInstaller();
    form.selectGuestOS(windows);
    EXPECT_EQ(*form.bootMode, VMBootMode::efi);
}

// By its name alone an .img like this would pass for an installer. The boot entry that the image
// needs is what makes it a boot disk.
TEST_F(CreationForm, AnInstalledSystemsImageIsImportedWhateverItIsCalled) {
    here = pc;
    form.attachInstallerPath("server.img");
    form.imageStartsBy({.byUEFI = {x86_64QEMU}, .needsEntry = R"(\EFI\DEBIAN\SHIMX64.EFI)"});
    EXPECT_EQ(form.bootDiskImportPath(), "server.img");
}

// The images alternate between needing a seed and not, so the switch has to go off again as well
// as on. Among the Windows files only the Windows 11 disc gets one, not the Windows 10 disc or the
// ready disk.
TEST_F(CreationForm, WhatNeedsASeedBringsItAlongAndTakesItAway) {
    const std::pair<const char*, bool> inTurn[] = {{"ubuntu-24.04-server-cloudimg-arm64.img", true},
                                                   {"my-old-server.qcow2", false}, // a seed would rename it
                                                   {"debian-13-generic-amd64.qcow2", true},
                                                   {"debian-13-nocloud-amd64.qcow2", false},
                                                   {"Win11_25H2_Turkish_x64.iso", true},
                                                   {"Win10_22H2_German_x64.iso", false},
                                                   {"Windows 11.vhdx", false},
                                                   {"Rocky-9-GenericCloud-Base.latest.aarch64.qcow2", true}};
    for (const auto& [image, isSeeded] : inTurn) {
        form.attachInstallerPath(image);
        EXPECT_EQ(*form.autoProvisionSeedISO, isSeeded) << image;
    }
    // The image before had turned it on, so this is a real change by hand, and the next cloud
    // image must respect it.
    form.autoProvisionSeedISO = false;
    form.attachInstallerPath("Arch-Linux-x86_64-cloudimg.qcow2");
    EXPECT_FALSE(*form.autoProvisionSeedISO) << "turned off by hand";
}

// The file's name doesn't say which Windows it holds, so imageInstalls() delivers that later. The
// edition is left out of the machine's name: "Windows 11 Home" becomes "Windows 11".
TEST_F(CreationForm, ADiscOfWindowsIsWhatItSaysWhateverItIsCalled) {
    here = pc;
    form.attachInstallerPath("26100.1742.240906-0331.ge_release_svc_refresh_CLIENT_CONSUMER_x64FRE_de-de.iso");
    form.imageInstalls("Windows 11 Home");
    EXPECT_TRUE(*form.autoProvisionSeedISO);
    EXPECT_EQ(form.effectiveName(), "Windows 11");
    // A new image must not inherit the seed that the last disc's content had switched on.
    form.attachInstallerPath("download.iso");
    EXPECT_FALSE(*form.autoProvisionSeedISO);
    form.selectGuestOS(linux);
    // The content wins over Linux selected just before, yet Windows 10 brings no seed.
    form.imageInstalls("Windows 10 Pro");
    EXPECT_EQ(form.effectiveName(), "Windows 10");
    EXPECT_FALSE(*form.autoProvisionSeedISO);
}

// The form remembers choices that don't apply at the moment, and only the request leaves them out.
// So the same settings can be missing from one request and present in the next, once the
// architecture, firmware or network mode fits.
TEST_F(CreationForm, ChoicesThatAreHiddenStayOutOfTheRequest) {
    form.headlessByDefault = true;
    form.enableNestedVirt = true;
    form.bridgedInterfaceID = "br0";
    // On arm64 this firmware leaves no trace in the tags and doesn't hinder headless. It starts to
    // matter with x86_64 below.
    form.bootMode = VMBootMode::legacyBIOS;
    auto request = form.requestedMachine();
    EXPECT_EQ(request.tags, (QStringList{"linux", "arm64", "headless"}));
    EXPECT_TRUE(request.enableNestedVirtualization);
    EXPECT_EQ(request.bridgedInterfaceID, std::nullopt);

    form.architecture = x86_64QEMU;
    EXPECT_FALSE(form.requestedMachine().headlessByDefault) << "in QEMU's own window";
    form.bootMode = VMBootMode::efi;
    EXPECT_TRUE(form.requestedMachine().headlessByDefault && form.requestedMachine().enableNestedVirtualization);

    form.guestOS = windows;
    here = HostVirtualizationCapabilities{.bridgedInterfaces = {{"virbr0"}}};
    // Only in this mode does the interface chosen at the start reach the request, and it is still
    // br0 although the host now lists virbr0.
    form.selectNetworkMode(VMNetworkMode::bridged);
    request = form.requestedMachine();
    EXPECT_FALSE(request.headlessByDefault) << "an installer needs its window";
    EXPECT_FALSE(request.enableNestedVirtualization || request.enableRosettaForLinux);
    EXPECT_EQ(request.bridgedInterfaceID, "br0");
}

// Spaces alone count as empty, so the request falls back to the login of the selected system.
TEST_F(CreationForm, AnEmptiedLoginIsTheUsualOneOfTheSystem) {
    form.selectGuestOS(bsd);
    form.sshUser = "  ";
    EXPECT_EQ(form.requestedMachine().sshUsername, "freebsd");
}

// The second SSH undoes the first, so that rule is there because the form began with it. An
// unknown label yields no rule.
TEST_F(CreationForm, PortsComeInTheOrderOfTheirTable) {
    for (const char* label : {"SSH", "Windows RDP", "unknown", "SSH"}) form.togglePortPreset(label);
    const auto rules = form.activePortForwardRules();
    ASSERT_EQ(rules.size(), 2);
    // The ID is compared with itself because it isn't known beforehand. What matters is that the
    // two rules differ in it, as checked last.
    EXPECT_EQ(rules[0], (VMPortForwardRule{rules[0].id, "SSH", 2222, 22, false, true}));
    EXPECT_EQ(rules[1].guestPort, 3389);
    EXPECT_NE(rules[0].id, rules[1].id);
}

// Each port moves up to the next free one: 2222 and 2223 are taken, so SSH gets 2224, and Windows
// RDP passes 3390 to reach 3391. The set of presets has no order of its own, so the order expected
// here is the table's.
TEST_F(CreationForm, APortThatLeadsToAnotherMachineMakesRoom) {
    form.takenPorts = QSet<quint16>{2222, 2223, 3389, 3390, 5432};
    form.selectedPortPresets = QSet<QString>{"SSH", "PostgreSQL", "Windows RDP"};
    QList<quint16> ports;
    for (const auto& rule : form.activePortForwardRules()) ports += rule.hostPort;
    EXPECT_EQ(ports, (QList<quint16>{2224, 5433, 3391}));
}

// Six paths make five shares, because the second is the first one spelled differently. The second
// Work becomes Work_2, so the folder really called Work_2 has to become Work_2_2. The root has no
// name to take and is called Share.
TEST_F(CreationForm, EveryFolderIsSharedOnceUnderANameOfItsOwn) {
    for (const char* path : {"/a/My Projects", "/a/./My Projects/", "/a/Work", "/b/Work", "/c/Work_2", "/"})
        form.addSharedFolder(path);
    EXPECT_EQ(namesInGuest(*form.sharedFolders), (QStringList{"My Projects", "Work", "Work_2", "Work_2_2", "Share"}));
}

// The machine first takes all 10 processors and 14 of the 16 GB, along with a bus and disk profile
// the advisor can improve on, which yields four recommendations. Optimizing must satisfy the same
// audit in a single call.
TEST_F(CreationForm, OptimizingLeavesNothingToAdvise) {
    form.cpuCount = 10;
    form.memoryGB = 14;
    form.storageBus = VMStorageBusType::nvme;
    form.diskIOProfile = VMDiskIOProfile::safe;
    EXPECT_EQ(VMPerformanceAdvisor::audit(form.requestedMachine(), host).recommendations.size(), 4);
    form.applyAutoOptimize();
    EXPECT_EQ(VMPerformanceAdvisor::audit(form.requestedMachine(), host).score, 100);
    // The disk's size isn't a thing to be tuned, and is still 32 GB afterwards.
    EXPECT_EQ(*form.diskSizeGB, 32);
}
