/*
 * Checks the built-in list of systems that can be downloaded, row by row and then as it is ordered
 * for a given host. The first test gathers ids, file names and port labels in sets to find
 * duplicates and names that lead nowhere. The second asks for the list as two kinds of host would
 * see it.
 */
#include "Platform/Foundation/Enum.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include <QSet>
#include <QUrl>
#include <gtest/gtest.h>

TEST(TemplateCatalog, EveryRowCanBeUsedAsItStands) {
    QSet<QString> ids, files, ports;
    for (const auto& preset : VMPortForwardRule::quickPresets()) ports += preset.label;
    for (const VMTemplateItem& item : VMTemplateCatalog::allTemplates()) {
        SCOPED_TRACE(item.id.toStdString());
        ids += item.id;
        EXPECT_EQ(QUrl(item.officialDownloadURL).scheme(), "https");
        for (const QString& label : item.defaultPortPresetLabels.value_or(QStringList()))
            EXPECT_TRUE(ports.contains(label));
        // A legacy BIOS exists just for the emulated PC.
        if (item.defaultBootMode == VMBootMode::legacyBIOS) EXPECT_EQ(item.architecture, VMArchitecture::x86_64QEMU);
        if (!item.directISOURL) continue;
        const QUrl address(*item.directISOURL);
        const QString file = address.fileName();
        EXPECT_EQ(address.scheme(), "https");
        EXPECT_FALSE(files.contains(file)) << "all downloads share one folder";
        files += file;
        // Holds both ways: an ARM image says so in its file name, and an image for a PC must not.
        EXPECT_EQ(file.contains("arm64") || file.contains("aarch64"), item.architecture == VMArchitecture::arm64Native);
    }
    // A set drops duplicates, so a repeated id makes it smaller than the list.
    EXPECT_EQ(ids.size(), VMTemplateCatalog::allTemplates().size());
}

TEST(TemplateCatalog, BeginsWithTheHostsOwnProcessor) {
    for (const bool isARM64 : {true, false}) {
        const HostVirtualizationCapabilities host{.isAppleSilicon = isARM64, .supportsMacOSGuests = true};
        const auto isOwn = [&](const VMTemplateItem& item) {
            return item.architecture == VMHostFit::ownArchitecture(host);
        };
        const auto items = VMTemplateCatalog::templatesFor(host);
        EXPECT_EQ(items.size(), VMTemplateCatalog::allTemplates().size());
        // A list without one fitting row would also count as partitioned, so the first row is
        // looked at as well.
        EXPECT_TRUE(std::ranges::is_partitioned(items, isOwn) && isOwn(items.first()));
        for (const VMGuestOS os : Platform::allCases<VMGuestOS>())
            EXPECT_EQ(VMTemplateCatalog::usual(os, host).guestOS, os);
    }
}
