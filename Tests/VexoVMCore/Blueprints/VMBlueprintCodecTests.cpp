/*
 * Checks the YAML form of a stack of machines in both directions. Text from encodeYAML is read by
 * Python's yaml module and by decodeYAML, so a mistake shared by our writer and reader would still
 * show. The other tests give decodeYAML short texts: gaps are filled with defaults, unfamiliar
 * keys are collected in unknownKeys, and contradictory or oversized input throws a Platform::Error
 * whose message is compared in part.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "VexoVMCore/Blueprints/VMBlueprintCodec.h"
#include <gtest/gtest.h>

using namespace VMBlueprintCodec;

// Supplies the architecture for machines that name none. The call inside has two arguments and so
// reaches the codec's function, not this one.
static BlueprintDocument decodeYAML(const QByteArray& text) { return decodeYAML(text, VMArchitecture::arm64Native); }

TEST(Blueprint, AnotherReaderAndOursAgreeOnWhatIsWritten) {
    VMMachineSpec machine = VMMachineSpec::forGuest(VMGuestOS::bsd);
    // Values that plain YAML would misread: a colon, quotes and a # in the name, "0123" as a
    // number, and the stack name "off" as false. They come back as text only if the writer quotes
    // them.
    machine.name = "no: \"Çay\" #1";
    machine.architecture = VMArchitecture::x86_64QEMU;
    machine.networkMode = VMNetworkMode::isolated;
    machine.memoryGB = 3;
    machine.enableRosettaForLinux = false;
    machine.sshUsername = "0123";
    machine.portForwards = {{.hostPort = 2222, .guestPort = 22}, {.hostPort = 1, .guestPort = 2, .enabled = false}};
    const QByteArray text = encodeYAML("off", 7, {machine});

    const auto python = runCommand("/usr/bin/python3", {"-c", R"(
import sys, yaml
d = yaml.safe_load(sys.argv[1]); m = d['vms'][0]
print(repr([d['stack'], d['stagger_seconds'], m['name'], m['arch'], m['ssh_user'], m['headless'], m['ports']]))
)",
                                                        QString::fromUtf8(text)});
    // Only 2222:22 is listed, because the forward that is switched off isn't written.
    EXPECT_EQ(python.output.toStdString(), R"(['off', 7, 'no: "Çay" #1', 'x86_64', '0123', False, ['2222:22']])")
        << qPrintable(python.error);

    const auto document = decodeYAML(text);
    ASSERT_EQ(document.vms.size(), 1);
    // Compares the texts, since writing the decoded document must give the same bytes again. The
    // machine is x86_64 while the fallback is ARM64, so the architecture in the file has to win.
    EXPECT_EQ(encodeYAML(document.stackName, document.staggerSeconds, document.vms).toStdString(), text.toStdString());
}

TEST(Blueprint, WhatIsLeftOutIsAsUsual) {
    const auto document =
        decodeYAML("stagger_seconds:\nvms:\n  - name: a\n    os: Windows\n    ports:\n      - 8080:80\n");
    EXPECT_EQ(document.stackName, "Imported Stack");
    EXPECT_EQ(document.staggerSeconds, 2);
    EXPECT_EQ(document.vms.value(0).memoryGB, VMMachineSpec::forGuest(VMGuestOS::windows).memoryGB);
    EXPECT_EQ(document.vms.value(0).portForwards.value(0).label, "Port 80");
    EXPECT_EQ(document.vms.value(0).storageBus, VMStorageBusType::nvme) << "where its Setup finds a disk";
    // "cpus" occurs in two machines but is reported once, and "stak" precedes it although it
    // stands last in the text.
    EXPECT_EQ(decodeYAML("vms:\n  - {name: a, cpus: 6}\n  - {cpus: 6}\nstak: b").unknownKeys,
              (QStringList{"stak", "cpus"}));
    EXPECT_EQ(decodeYAML("stagger_seconds: 2.5").staggerSeconds, 2);
    // A delay that can't be read as a number is reported with its value, and the file is still
    // accepted.
    EXPECT_EQ(decodeYAML("stagger_seconds: soon").unknownKeys, QStringList{"stagger_seconds: soon"});
    for (const char* empty : {"", "just words", "[1]", "vms:"}) EXPECT_TRUE(decodeYAML(empty).vms.isEmpty()) << empty;
}

TEST(Blueprint, WhatCannotBeMeantIsRefusedWithItsLine) {
    const std::pair<QByteArray, const char*> cases[] = {
        {"stack: a\nvms:\n  - name: a\n   cpu: 2\n", "line 4"},
        {"vms:\n  - name: a\n    network: isolatd\n", "line 3: expected one of nat, bridged, isolated, not 'isolatd'"},
        {"vms:\n  - ports: ['70000:22']\n", "line 2: ports"},
        {"vms:\n  - name: a\n    memory_gb: 16GB\n", "line 3: a whole number is expected, not '16GB'"},
        {"vms:\n  - headless: yes please\n", "line 2: true or false is expected, not 'yes please'"},
        {"vms:\n  - name: [a]\n", "line 2: expected a text"},
        {"vms:\n  - web\n", "line 2: a machine"},
        {"vms:\n  - cpu: 2\n    name: a\n    cpu: 4\n", "line 4: 'cpu' is given twice"},
        {"vms:\n  - name: a\n---\nvms:\n  - name: b\n", "line 4: a file holds one stack"},
        {"a: &a {}\nvms: [" + QByteArray("*a, ").repeated(501) + "]", "at most 500"},
        {"vms:\n  - &a\n    name: " + QByteArray(100'000, 'a') + QByteArray("\n  - *a").repeated(11), "1 MB"},
        {QByteArray(100'000, '['), "line 1"},
        {"stack: \xff\n", "UTF-8"},
        {QByteArray(largestFile + 1, ' '), "1 MB"}};
    for (const auto& [text, problem] : cases)
        EXPECT_THAT([&text = text] { decodeYAML(text); },
                    testing::ThrowsMessage<Platform::Error>(testing::HasSubstr(problem)));
}
