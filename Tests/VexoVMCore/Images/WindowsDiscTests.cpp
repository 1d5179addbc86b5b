/*
 * Builds small installation discs with genisoimage and checks which Windows name is read from
 * them. A helper makes a file with just the header fields and the list of systems that the reader
 * needs, and the test puts it on a disc under different names.
 */
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Command.h"
#include "VexoVMCore/Images/WindowsDisc.h"
#include <QStringEncoder>
#include <QTemporaryDir>
#include <QtEndian>
#include <gtest/gtest.h>

// The form in which Windows Setup keeps its systems, without them.
static QByteArray systemsCalled(const QString& name) {
    const QByteArray list =
        QStringEncoder(QStringEncoder::Utf16LE)
            .encode(QString("<WIM><IMAGE INDEX=\"1\"><NAME>" + name + "</NAME></IMAGE><IMAGE INDEX=\"2\"/></WIM>"));
    QByteArray file = "MSWIM" + QByteArray(5000, 0);
    // The list follows the 5005 bytes made above. Its length goes to offset 72, with a 2 in the
    // top byte that a reader has to mask off, and its position, 5005, goes to offset 80.
    qToLittleEndian<quint64>(quint64(list.size()) | 2ull << 56, file.data() + 72);
    qToLittleEndian<quint64>(quint64(file.size()), file.data() + 80);
    return file + list;
}

TEST(WindowsDisc, TellsWhatItInstallsWhateverItIsCalled) {
    const QTemporaryDir folder;
    const auto disc = [&](const QString& file, const QByteArray& contents) {
        const QString sources = folder.filePath("disc/sources"), image = folder.filePath("download.iso");
        // Clears the previous call's files, or an earlier install.wim would still be found.
        QDir(sources).removeRecursively();
        QDir().mkpath(sources);
        // The wanted file has to be found among a hundred others.
        for (int i = 0; i < 100; ++i) Platform::Files::replace(sources + "/other " + QString::number(i), "-");
        Platform::Files::replace(sources + u'/' + file, contents);
        EXPECT_TRUE(runCommand("genisoimage", {"-quiet", "-udf", "-o", image, folder.filePath("disc")}).ok);
        return windowsOnDisc(image);
    };
    EXPECT_EQ(disc("install.wim", systemsCalled("Windows 11 Home")), "Windows 11 Home");
    EXPECT_EQ(disc("install.esd", systemsCalled("Windows 10 Pro")), "Windows 10 Pro");
    // Damaged contents, a wrong file name and a missing disc give an empty name rather than an
    // error.
    EXPECT_EQ(disc("install.wim", "damaged"), "");
    EXPECT_EQ(disc("linux", systemsCalled("Windows 11 Home")), "");
    EXPECT_EQ(windowsOnDisc(folder.filePath("missing")), "");
}
