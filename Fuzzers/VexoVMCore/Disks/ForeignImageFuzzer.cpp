/*
 * Opens each input as a disk image of a foreign format, and demands that its description names
 * only files in the image's own folder. That folder is made once and kept, with parts that the
 * seeds refer to, and each input replaces the file "image" in it.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "Tests/Support/Command.h"
#include "VexoVMCore/Disks/Foreign/ForeignImage.h"

// The image lies beside a raw file "a" and a sparse VMDK "b".
static QString madeByQemu(const QTemporaryDir& folder, const QString& name, const QString& arguments) {
    // The line is split at blanks, so neither the folder's path nor an argument may contain one.
    const auto made = runCommand("env", ("-C " + folder.path() + " qemu-img " + arguments + ' ' + name).split(u' '));
    if (!made.ok) qFatal("%s", qPrintable(made.error));
    return folder.filePath(name);
}

static const QTemporaryDir& folderWithParts() {
    static const QTemporaryDir folder;
    if (!QFile::exists(folder.filePath("a"))) {
        // 2048 bytes are four sectors of 512. The descriptors in the seeds count in these: "RW 4"
        // is all of it.
        Fuzzer::written(folder, "a", QByteArray(2048, 'a'));
        madeByQemu(folder, "b", "convert -O vmdk a");
    }
    return folder;
}

QList<QByteArray> Fuzzer::seeds() {
    QList<QByteArray> images{"# Disk DescriptorFile\nparentFileNameHint=\"b\"\nRW 2 FLAT \"a\" 1\n",
                             "# Disk DescriptorFile\nRW 4 SPARSE \"b\"\n", "vhdxfile"};
    for (const char* arguments :
         {"convert -O qcow2 -o cluster_size=512 a", "convert -O qcow2 -o cluster_size=512,compat=0.10 -c a",
          "convert -O qcow2 -o cluster_size=16k,extended_l2=on a", "convert -O qcow2 -o cluster_size=512,data_file=c a",
          "create -f qcow2 -o cluster_size=512 -F vmdk -b b", "convert -O vmdk a", "create -f vdi -o size=1M"})
        images << Platform::Files::read(madeByQemu(folderWithParts(), "seed", arguments));
    return images;
}

void Fuzzer::feed(const QByteArray& input) {
    const QTemporaryDir& folder = folderWithParts();
    const Platform::GuestGround::Found image(written(folder, "image", input));
    // An image of no known format is taken as raw.
    const ForeignImage foreign(image, ForeignImage::formatOf(image.path()).value_or("raw"));
    const QString address = ForeignImage::address(foreign.description());
    static const QRegularExpression file(R"re("filename":"([^"]*)")re");
    // The canonical path has links and ".." resolved, so a name that only looks local doesn't
    // pass.
    for (const QRegularExpressionMatch& named : file.globalMatch(address))
        demand(QFileInfo(QFileInfo(named.captured(1)).canonicalFilePath()).dir() == QDir(folder.path()),
               "an image names only files beside it");
}
