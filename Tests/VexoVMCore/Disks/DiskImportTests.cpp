/*
 * Tests the import of foreign disk images with the real qemu-img, which also makes most of the
 * images. Each test puts files into a folder beside the machine's, imports one of them as the
 * machine's disk, and then checks the bytes and the size, or the reason of a refusal together with
 * an unchanged machine. Much of it concerns images that name other files, since a backing file or
 * extent could bring in data from outside the image's folder. The rest covers images that are cut
 * off or change while they are read.
 */
#include "Platform/Virtualization/GuestGround.h"
#include "Tests/VexoVMCore/Disks/Machine.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/DiskImport.h"
#include <QProcess>
#include <QThread>
#include <thread>

namespace {

const QString qemuImg = QStringLiteral("/usr/bin/qemu-img");

// A machine with a folder "in" beside its root. There lies source.raw, 10 MiB long, with a few
// bytes of text at 5 MiB and holes around them.
struct Importing : Machine {
    Importing() {
        write(folder.filePath(QStringLiteral("in/source.raw")), 5 * MiB, "from elsewhere");
        truncate(QStringLiteral("source.raw"), 10 * MiB);
        // Covers only the machine's root, so tests may add images to "in" without upsetting the
        // comparison in refusal().
        before = contents(root());
    }
    // Can lengthen a file as well, as the constructor does; the added part reads as zeros.
    void truncate(const QString& name, qint64 size) const { QFile::resize(file(name), size); }
    QString file(const QString& name) const { return folder.filePath(QStringLiteral("in/") + name); }
    // Splits the line at every space and uses no shell. Quotes therefore reach the tool as they
    // are, and no argument may contain a space. Relative names are taken from the folder "in".
    void qemu(const QString& line) const {
        QProcess process;
        process.setWorkingDirectory(folder.filePath(QStringLiteral("in")));
        process.start(qemuImg, line.split(u' '));
        process.waitForFinished(-1);
        ASSERT_EQ(process.exitCode(), 0) << process.readAllStandardError().constData();
    }
    // Returns the size in GB that the disk got, which can be more than was asked for. Without a
    // tool, only what needs no conversion can be taken.
    qint64 take(const QString& name, qint64 sizeGB = 1, std::optional<QString> tool = qemuImg) const {
        return Engine::importPrimaryDiskImage(claim(Use::importing), file(name), spec.diskImagePath(), sizeGB, tool);
    }
    // Says why, after checking that the machine is as it was.
    QString refusal(const QString& name, qint64 sizeGB = 1, std::optional<QString> tool = qemuImg) const {
        QString text;
        try {
            take(name, sizeGB, tool);
        } catch (const Platform::Error& error) {
            text = error.text();
        }
        // Compares the whole root, so a half-written disk or a forgotten temporary file fails the
        // test too. An import that wrongly succeeds is noticed here as well, if it changed the
        // disk.
        EXPECT_EQ(contents(root()), before) << qPrintable(text);
        return text;
    }
    QMap<QString, QByteArray> before;
};

TEST(DiskImport, TakesEveryFormatWhateverItsName) {
    // Each image gets the same name, disk.img, so only its content can tell the format.
    for (const char* format : {"qcow2", "vmdk", "vdi", "vhdx", "raw"}) {
        const Importing machine;
        machine.qemu(QStringLiteral("convert -O %1 source.raw disk.img").arg(QLatin1StringView(format)));
        EXPECT_EQ(machine.take(QStringLiteral("disk.img"), 2), 2) << format;
        EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 5 * Machine::MiB, 14), QByteArray("from elsewhere"))
            << format;
        EXPECT_EQ(Engine::logicalFileSizeBytes(machine.spec.diskImagePath()), 2ll << 30);
        EXPECT_LT(Engine::actualAllocatedBytes(machine.spec.diskImagePath()), Machine::MiB);
    }
}

TEST(DiskImport, ContentTellsWhereANameDoesNot) {
    using enum Engine::ImageKind;
    const Importing machine;
    machine.qemu(QStringLiteral("convert -O qcow2 source.raw debian13"));
    machine.qemu(QStringLiteral("convert -O qcow2 source.raw installer.iso"));
    // With the two bytes after it, this fills a 512-byte sector that ends in a boot signature.
    // Disks have it and so do installers made for USB sticks, so here the name decides: the same
    // bytes are a disk as "server" and a disc as "stick.img".
    const QByteArray start(510, '\0');
    machine.write(machine.file(QStringLiteral("server")), 0, start + "\x55\xaa");
    machine.write(machine.file(QStringLiteral("stick.img")), 0, start + "\x55\xaa"); // perhaps an installer's
    // ISO 9660 keeps its first volume descriptor in sector 16, and the identifier starts one byte
    // in: 16 * 2048 + 1 = 32769.
    machine.write(machine.file(QStringLiteral("disc")), 32769, "CD001");
    machine.write(machine.file(QStringLiteral("notes.txt")), 0, "nothing");
    for (const auto& [name, kind] : {std::pair{"debian13", disk},
                                     {"installer.iso", disk},
                                     {"server", disk},
                                     {"stick.img", disc},
                                     {"disc", disc},
                                     {"notes.txt", none},
                                     {"nowhere", none}})
        EXPECT_EQ(Engine::imageKind(machine.file(QString::fromLatin1(name))), kind) << name;
}

TEST(DiskImport, NeverShrinksAndRefusesWhatItCannotDo) {
    const Importing machine;
    machine.qemu(QStringLiteral("create -q -f qcow2 x.qcow2 1M"));
    // Nothing in the content tells a format, so the name's suffix counts, in capitals too. The
    // complaint expected below is about qcow2.
    Machine::write(machine.file(QStringLiteral("bad.QCOW2")), 0, "no image at all");
    EXPECT_TRUE(machine.refusal(QStringLiteral("source.raw"), 5000)
                    .startsWith(QStringLiteral("Invalid virtual disk size: 5000")));
    EXPECT_TRUE(
        machine.refusal(QStringLiteral("none.raw")).startsWith(QStringLiteral("Virtual disk image not found at ")));
    EXPECT_TRUE(
        machine.refusal(QStringLiteral("x.qcow2"), 1, {}).startsWith(QStringLiteral("qemu-img was not found.")));
    EXPECT_EQ(machine.refusal(QStringLiteral("x.qcow2"), 1, QStringLiteral("/bin/false")),
              QStringLiteral("Disk image operation failed: Process exited with code 1."));
    EXPECT_TRUE(machine.refusal(QStringLiteral("bad.QCOW2")).contains(QStringLiteral("not in qcow2 format")));
    // One byte more than 3 GiB doesn't fit into the 2 GB asked for, nor into 3. The size is
    // rounded up to 4 and the image is not cut.
    machine.truncate(QStringLiteral("source.raw"), (3ll << 30) + 1);
    EXPECT_EQ(machine.take(QStringLiteral("source.raw"), 2), 4);
}

TEST(DiskImport, ImagesMayNameOnlyFilesBesideThem) {
    const Importing machine;
    const QString secret = machine.folder.filePath(QStringLiteral("secret"));
    // 65536 bytes are 128 sectors of 512 bytes, the length that the changed extent line below
    // gives.
    Machine::write(secret, 0, QByteArray(65536, 's'));
    machine.qemu(QStringLiteral("create -q -f qcow2 -F raw -b %1 backing.qcow2").arg(secret));
    // Harmless by itself: its backing file lies beside it, but that one's own backing file does
    // not. The check has to follow the whole chain.
    machine.qemu(QStringLiteral("create -q -f qcow2 -F qcow2 -b backing.qcow2 chain.qcow2"));
    // With -u the tool doesn't open the backing file, so it can be something other than a path,
    // here a JSON description.
    machine.qemu(QStringLiteral("create -q -f qcow2 -u -F raw -b json:{\"driver\":\"raw\"} address.qcow2 1M"));
    machine.qemu(QStringLiteral("create -q -f qcow2 -o data_file=%1.data data.qcow2 1M").arg(secret));
    machine.qemu(QStringLiteral("create -q -f vmdk -o subformat=monolithicFlat flat.vmdk 1M"));
    QByteArray descriptor = Platform::Files::read(machine.file(QStringLiteral("flat.vmdk")));
    Machine::write(machine.file(QStringLiteral("extent.vmdk")), 0,
                   descriptor.replace("flat-flat.vmdk", secret.toUtf8()).replace("RW 2048", "RW 128"));
    // The link lies in the folder and its target doesn't, so judging by the name alone would let
    // it through.
    QFile::link(secret, machine.file(QStringLiteral("link.raw")));
    machine.qemu(QStringLiteral("create -q -f qcow2 -F raw -b link.raw link.qcow2"));
    for (const char* name :
         {"backing.qcow2", "chain.qcow2", "address.qcow2", "data.qcow2", "extent.vmdk", "link.qcow2"})
        EXPECT_TRUE(machine.refusal(QLatin1StringView(name)).contains(QStringLiteral("outside its own folder")))
            << name;

    EXPECT_EQ(machine.take(QStringLiteral("flat.vmdk")), 1);
    // Three spellings of one file inside the folder: bare, with a leading dot and absolute. Each
    // has to be allowed.
    for (const QString& base :
         {QStringLiteral("source.raw"), QStringLiteral("./source.raw"), machine.file(QStringLiteral("source.raw"))}) {
        machine.qemu(QStringLiteral("create -q -f qcow2 -F raw -b %1 good.qcow2").arg(base));
        EXPECT_EQ(machine.take(QStringLiteral("good.qcow2")), 1) << qPrintable(base);
        EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 5 * Machine::MiB, 4), QByteArray("from"));
    }
}

TEST(DiskImport, ReferencesAreCheckedAsTheToolWouldReadThem) {
    const Importing machine;
    // Runs a line in the folder "in", which the script gets as $1. With -e, the first command that
    // fails ends the script and so fails the test.
    const auto inShell = [&](const char* line) {
        const QString script = QStringLiteral("cd \"$1\"; ") + QString::fromUtf8(line);
        EXPECT_EQ(QProcess::execute(QStringLiteral("bash"), {"-ec", script, "bash", machine.file({})}), 0) << line;
    };
    inShell("mkdir ../away; yes secret | head -c 1M | tee ../secret ../away/source.raw >/dev/null; mkfifo pipe");
    // The first image names its backing file by a byte that isn't valid UTF-8. Decoded and encoded
    // again, it becomes the replacement character, and a harmless file of that name is there to
    // mislead a check. The second goes through a link outside the folder to an image inside it;
    // that image's own "source.raw" is looked up beside the link, where another file waits. The
    // pipe would block a check that opened it, as nobody writes to it.
    const std::pair<const char*, const char*> hostile[] = {
        {"bytes.qcow2", R"(ln -s ../secret $'\xff'; cp source.raw $'\xef\xbf\xbd'
                           qemu-img create -q -f qcow2 -F raw -b $'\xff' bytes.qcow2)"},
        {"behind.qcow2", R"(qemu-img create -q -f qcow2 -F raw -b source.raw middle.qcow2
                            ln -s ../in/middle.qcow2 ../away/link
                            qemu-img create -q -f qcow2 -F qcow2 -b ../away/link behind.qcow2)"},
        {"pipe.vmdk", R"(printf '# Disk DescriptorFile\ncreateType="vmfs"\nRW 8 FLAT "pipe" 0\n' >pipe.vmdk)"},
        {"lines.vmdk",
         R"(printf '# Disk DescriptorFile\ncreateType="vmfs"\nRW\n8\nFLAT\n"../secret" 0\n' >lines.vmdk)"},
        // A sparse file of no size is read as its embedded descriptor, also where it is an extent itself.
        {"nested.vmdk", R"(qemu-img create -q -f vmdk inner.vmdk 1M
                           sed -i 's/"monolithicSparse"/"monolithicFlat"  /; s,SPARSE "inner.vmdk",FLAT "../secret" 0 ,' inner.vmdk
                           dd if=/dev/zero of=inner.vmdk bs=1 seek=12 count=8 conv=notrunc status=none
                           printf '# Disk DescriptorFile\ncreateType="vmfs"\nRW 8 SPARSE "inner.vmdk"\n' >nested.vmdk)"},
    };
    for (const auto& [name, line] : hostile) {
        inShell(line);
        EXPECT_TRUE(machine.refusal(QLatin1StringView(name)).contains(u"outside its own folder")) << name;
    }

    // Left to itself, the tool looks for a data file in its working folder.
    inShell("qemu-img convert -O qcow2 -o data_file=secret,data_file_raw=on source.raw data.qcow2");
    const QString workingFolder = QDir::currentPath();
    // The working folder holds a "secret" of its own, full of the word secret. The data file meant
    // by the image is the one beside it, which begins with zeros, so the first six bytes tell
    // which was read.
    QDir::setCurrent(machine.folder.path());
    EXPECT_EQ(machine.take(QStringLiteral("data.qcow2")), 1);
    // The working folder belongs to the whole process, so it has to be put back for later tests.
    QDir::setCurrent(workingFolder);
    EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 0, 6), QByteArray(6, 0));
    EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 5 * Machine::MiB, 4), QByteArray("from"));

    // The colon could pass for the end of a protocol's name, and the accent needs the right
    // encoding. The child reaches its data through a parent that is itself split into a descriptor
    // and an extent.
    inShell("mkdir 12:00; cd 12:00; qemu-img convert -O vmdk -o subformat=twoGbMaxExtentSparse ../source.raw é.vmdk;"
            "qemu-img create -q -f vmdk -F vmdk -b é.vmdk child.vmdk");
    // The previous import left "from" at this place. Overwriting it makes sure that the bytes read
    // below come from the next one.
    Machine::write(machine.spec.diskImagePath(), 5 * Machine::MiB, "none");
    EXPECT_EQ(machine.take(QStringLiteral("12:00/child.vmdk")), 1);
    EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 5 * Machine::MiB, 4), QByteArray("from"));
}

// Thousands would take all of the stack, and the studio with it.
TEST(DiskImport, AChainOfHundredsOfImagesIsRefused) {
    const Importing machine;
    machine.qemu(QStringLiteral("create -q -f qcow2 -u -F qcow2 -b 00001 00000 1M"));
    // The start of the image is enough, as it holds the header and the name of the backing file.
    const QByteArray image = Platform::Files::read(machine.file(QStringLiteral("00000"))).left(1024);
    // All names have five digits, so replacing one by another keeps the length that the image's
    // header states.
    const auto name = [](int number) { return QString::number(number).rightJustified(5, u'0'); };
    // Image 00000 names 00001 and so on up to 00299, which names 00300, a file that doesn't exist.
    // The expected reason shows that the chain is refused for its length before its end is
    // reached.
    for (int number = 0; number < 300; ++number)
        Machine::write(machine.file(name(number)), 0, QByteArray(image).replace("00001", name(number + 1).toUtf8()));
    EXPECT_TRUE(machine.refusal(name(0)).endsWith(u"Too many open files"));

    // A large disk in as many pieces is none.
    machine.qemu(QStringLiteral("create -q -f vmdk -o subformat=twoGbMaxExtentSparse whole.vmdk 1M"));
    QByteArray pieces = "# Disk DescriptorFile\nversion=1\nCID=fffffffe\nparentCID=ffffffff\n"
                        "createType=\"twoGbMaxExtentSparse\"\n";
    for (int number = 0; number < 300; ++number) {
        // The added "s" keeps these names apart from the chain's images, which are still there and
        // which QFile::copy wouldn't overwrite.
        QFile::copy(machine.file(QStringLiteral("whole-s001.vmdk")), machine.file(name(number) + u's'));
        // Each piece has 2048 sectors, or 1 MiB, so 300 of them make 300 MiB and fit into 1 GB.
        // Many files side by side have to be accepted where a long chain isn't.
        pieces += "RW 2048 SPARSE \"" + name(number).toUtf8() + "s\"\n";
    }
    Machine::write(machine.file(QStringLiteral("pieces.vmdk")), 0, pieces);
    EXPECT_EQ(machine.take(QStringLiteral("pieces.vmdk")), 1);
}

// The guest acts after the image was checked and before the tool opens it.
TEST(DiskImport, AGuestThatChangesItsImageMeanwhileBringsNothingElseIn) {
    // Moves the file that was already checked aside and puts a link to the secret in its place,
    // under the same name.
    const char* const swap = "mv source.raw aside; ln -s ../secret source.raw";
    for (const auto& [name, attack] :
         {std::pair("image.qcow2", swap), {"image.vmdk", swap}, {"image.vmdk", "cat evil.vmdk >image.vmdk"}}) {
        const Importing machine;
        Platform::GuestGround::set({machine.file({})});
        // The setting is shared by the whole process, so it is reset however the round ends.
        const auto forgotten = qScopeGuard([] { Platform::GuestGround::set({}); });
        const QString secret = machine.folder.filePath(QStringLiteral("secret"));
        // As long as source.raw, 10 MiB, so that the size doesn't give the exchange away.
        Machine::write(secret, 0, QByteArray(10 << 20, 's'));
        machine.qemu(QStringLiteral("create -q -f qcow2 -F raw -b source.raw image.qcow2"));
        // The two descriptors differ only in the file they name. In the third case the second is
        // written over the first, so the image itself changes and not what it refers to.
        for (const auto& [vmdk, part] : {std::pair("image.vmdk", QStringLiteral("source.raw")), {"evil.vmdk", secret}})
            Machine::write(machine.file(QLatin1StringView(vmdk)), 0,
                           "# Disk DescriptorFile\nversion=1\nCID=fffffffe\nparentCID=ffffffff\ncreateType=\"vmfs\"\n"
                           "RW 2048 FLAT \"" +
                               part.toUtf8() + "\" 0\n");
        // Stands in for the tool: it makes the change first and then becomes the real qemu-img
        // with the same arguments. That puts the change after the import's check and before the
        // tool opens the image.
        const QString tool = machine.file(QStringLiteral("tool"));
        Platform::Files::replace(tool, "#!/bin/sh\ncd " + machine.file({}).toUtf8() + "\n" + attack +
                                           "\nexec qemu-img \"$@\"\n");
        QFile::setPermissions(tool, QFile::ReadOwner | QFile::ExeOwner);
        EXPECT_TRUE(machine.refusal(QLatin1StringView(name), 1, tool).contains(u"was changed while it was read"))
            << name << ": " << attack;
    }
    const Importing machine;
    Platform::GuestGround::set({machine.file({})});
    const auto forgotten = qScopeGuard([] { Platform::GuestGround::set({}); });
    // Here nothing changes during the import. A link that leads out of such a folder is refused
    // from the start, with a reason of its own.
    QFile::link(QStringLiteral("/etc/hostname"), machine.file(QStringLiteral("link.raw")));
    EXPECT_TRUE(machine.refusal(QStringLiteral("link.raw")).contains(u"out of a folder that guests can change"));
}

TEST(DiskImport, ADownloadThatIsStillUnderWayIsRefused) {
    const Importing machine;
    const QString image = machine.file(QStringLiteral("source.raw"));
    // The write lands right at the end of the 10 MiB image and makes it longer while it is being
    // copied.
    const auto goesOn = [&](qint64, qint64) { Machine::write(image, 10 * Machine::MiB, "the next piece"); };
    EXPECT_THROW(Engine::importPrimaryDiskImage(machine.claim(), image, machine.spec.diskImagePath(), 4, {},
                                                {.progress = goesOn}),
                 VMDiskError);
    EXPECT_EQ(Machine::contents(machine.root()), machine.before);
}

TEST(DiskImport, WhoTidiesUpMeanwhileLosesNothing) {
    for (const bool isDeleted : {false, true}) {
        const Importing machine;
        const QString image = machine.file(QStringLiteral("source.raw"));
        // Runs at each report, but only the first finds the file; later calls fail without effect.
        // The data stays readable through a descriptor that is already open, so losing the name
        // must not count as a change to the image.
        const auto tidy = [&](qint64, qint64) {
            isDeleted ? QFile::remove(image) : QFile::rename(image, image + u'2');
        };
        EXPECT_EQ(Engine::importPrimaryDiskImage(machine.claim(Use::importing), image, machine.spec.diskImagePath(), 1,
                                                 {}, {.progress = tidy}),
                  1);
        EXPECT_FALSE(QFile::exists(image));
        EXPECT_EQ(Machine::read(machine.spec.diskImagePath(), 5 * Machine::MiB, 4), QByteArray("from"));
    }
}

// A copy that is small, or shares its blocks with the image, is done between two pieces.
TEST(DiskImport, ADownloadThatPausesBetweenItsPiecesIsRefused) {
    const Importing machine;
    const QString image = machine.file(QStringLiteral("source.raw"));
    // After the first write, each further one puts the same bytes in the same place. Size and
    // content then stay equal, and only the file's times show that somebody is still writing. The
    // thread is stopped and joined before the machine's folder goes, as it is declared after it.
    const std::jthread download([&](std::stop_token stop) {
        for (; !stop.stop_requested(); QThread::msleep(100)) Machine::write(image, 10 * Machine::MiB, "the next piece");
    });
    // Starts the import about midway between two writes, which are 100 ms apart. A quick copy
    // would end before the next one, so comparing the file just before and after the copy wouldn't
    // be enough.
    QThread::msleep(50);
    EXPECT_TRUE(machine.refusal(QStringLiteral("source.raw")).contains(u"was changed while it was read"));
}

TEST(DiskImport, OtherFormatsThatWereCutOffAreRefused) {
    // The file to be cut is not always the image: for the flat and the split vmdk it is the extent
    // that holds the data, while the descriptor stays whole.
    const struct {
        const char *format, *image, *data, *reason;
    } rows[] = {{"vdi", "a.vdi", "a.vdi", "cut off"},
                {"vdi -o static=on", "a.vdi", "a.vdi", "cut off"},
                {"vmdk", "a.vmdk", "a.vmdk", "cut off"},
                {"vmdk -o subformat=monolithicFlat", "a.vmdk", "a-flat.vmdk", "cut off"},
                {"vmdk -o subformat=twoGbMaxExtentSparse", "a.vmdk", "a-s001.vmdk", "cut off"},
                {"vhdx", "a.vhdx", "a.vhdx", "truncated"}};
    for (const auto& row : rows) {
        Importing machine;
        machine.qemu(QStringLiteral("convert -O %1 source.raw %2").arg(row.format, row.image));
        // The whole image has to be accepted first, so that the refusal below can only come from
        // the missing quarter.
        EXPECT_EQ(machine.take(row.image), 1) << row.format;
        machine.truncate(row.data, QFileInfo(machine.file(row.data)).size() * 3 / 4);
        QFile::resize(machine.spec.diskImagePath(), 8 * Machine::MiB); // a refusal compares every byte
        // The successful import and the shortening have changed the disk, so the state that
        // refusal() compares with is taken anew.
        machine.before = machine.contents(machine.root());
        EXPECT_TRUE(machine.refusal(row.image).contains(QLatin1StringView(row.reason))) << row.format;
    }
}

TEST(DiskImport, AQcow2ThatWasCutOffIsRefused) {
    // These variants lay out their data and tables differently: the current version, compressed
    // clusters, the old version with the smallest clusters, and extended L2 entries.
    for (const char* options : {"-o compat=1.1", "-c", "-o compat=0.10,cluster_size=512", "-o extended_l2=on"}) {
        const Importing machine;
        // Gives the image enough real data to cut into: 65536 numbers of 4 bytes are 256 KiB, and
        // 512 KiB as hex digits. Those still compress, but not to nearly nothing as zeros would.
        // The fixed seed yields the same bytes in each run.
        QList<quint32> noise(65536);
        QRandomGenerator(1).generate(noise.begin(), noise.end());
        Machine::write(machine.file(QStringLiteral("source.raw")), 6 * Machine::MiB,
                       QByteArray(reinterpret_cast<const char*>(noise.constData()), noise.size() * 4).toHex());
        machine.qemu(QStringLiteral("convert -O qcow2 %1 source.raw whole.qcow2").arg(QLatin1StringView(options)));
        const QByteArray whole = Platform::Files::read(machine.file(QStringLiteral("whole.qcow2")));
        // Cuts off just the last 1024 bytes, then half, then all but the first 1000 bytes, so the
        // loss is tiny in one case and takes nearly everything in another.
        for (const qsizetype size : {whole.size() - 1024, whole.size() / 2, qsizetype(1000)}) {
            Platform::Files::replace(machine.file(QStringLiteral("cut.qcow2")), whole.left(size));
            EXPECT_TRUE(machine.refusal(QStringLiteral("cut.qcow2")).contains(u"cut off")) << options << ' ' << size;
        }
        // The uncut image has to pass, which shows that the check doesn't simply refuse this
        // variant.
        EXPECT_EQ(machine.take(QStringLiteral("whole.qcow2")), 1) << options;
    }
}

} // namespace
