/*
 * Pulls packed disk images from registries on this computer and checks the machine that comes out,
 * or that nothing stays behind. The first tests try the reference parser and the layer decoder by
 * themselves. The others build a TestTartImage, spoil it if need be, publish it to nginx, a Docker
 * registry or a hand-written server, and call the fixture's pull(), which waits for the engine and
 * passes its exception on. Server logs then tell which blobs were asked for, and progress reports
 * tell what was counted.
 */
#include "Tests/Support/SmallDrive.h"
#include "Tests/VexoVMCore/Images/TestTartImage.h"
#include "VexoVMCore/Disks/SparseFile.h"
#include "VexoVMCore/Images/TartLayerDecoder.h"
#include "VexoVMCore/Images/TartOCIPullEngine.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QStorageInfo>
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::ThrowsMessage;

namespace {

// What repeats across blocks, what can't be packed, a hole, and an end within a block.
QByteArray variedDisk() {
    // 1500000 bytes that repeat every 50000, 700000 random ones, 5 MiB of zeros and 7 more make
    // 7442887 bytes, or eight layers of 1 MiB with the last one short. The repeats lie less than
    // 64 KiB apart, so a block can refer back into the one before it.
    return randomFileContents(50'000).repeated(30) + randomFileContents(700'000) + QByteArray(5 << 20, 0) + "the end";
}

struct Pull : testing::Test {
    VMMachineSpec pull(const QString& reference) {
        return await(TartOCIPullEngine::pullAndCreateMachine(reference, options));
    }
    QStringList leftBehind() const {
        // Hidden entries count too, so a temporary file with a leading dot doesn't go unnoticed.
        return QDir(storage.path()).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    }

    QTemporaryDir storage;
    // Takes its path from storage, which therefore has to be declared before it.
    TartOCIPullEngine::Options options{.storageRoot = storage.path(),
                                       .host = {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30}};
};

} // namespace

TEST(ImageReference, NamesARegistryThatIsReachedByHTTPSUnlessItIsThisComputer) {
    // Space around the text is dropped and a missing tag becomes "latest". Plain HTTP is for
    // localhost and ::1; "localhost.example" merely begins like one of them and gets HTTPS.
    const std::pair<QString, QString> addresses[] = {
        {" registry.example/a/b-c:1.0_x\n", "https://registry.example/v2/a/b-c/1.0_x"},
        {"registry.example:5000/a", "https://registry.example:5000/v2/a/latest"},
        {"localhost.example/a", "https://localhost.example/v2/a/latest"},
        {"localhost:5000/a", "http://localhost:5000/v2/a/latest"},
        {"[::1]:5000/a:b", "http://[::1]:5000/v2/a/b"}};
    for (const auto& [text, address] : addresses) {
        const auto reference = OCIImageReference::parse(text);
        EXPECT_EQ(reference.address(reference.tag).toString(), address);
    }
    // Refused are a missing host, path or tag, a step up with "..", a query, a user name, a port
    // above 65535 and a scheme in front.
    for (const char* text : {"", "linux", "host/", "host/a:", "host/../a", "host/a?b", "localhost@host/a",
                             "host:99999/a", "https://host/a"})
        EXPECT_THROW(OCIImageReference::parse(text), OCIError) << text;
}

TEST(LayerDecoder, UnpacksChainedBlocksHoweverTheyAreCut) {
    const QByteArray disk = variedDisk(), stream = packedLayer(disk);
    // 7 bytes are less than a block's header, so one header is spread over several calls; 70001
    // are more than the largest block here, so a piece holds the end of one and the start of the
    // next; the last size gives the whole stream at once.
    for (const qsizetype piece : {qsizetype(7), qsizetype(70'001), stream.size()}) {
        QByteArray unpacked;
        TartLayerDecoder decoder([&](QByteArrayView bytes) { unpacked.append(bytes); });
        for (qsizetype at = 0; at < stream.size(); at += piece) decoder.add(stream.mid(at, piece));
        decoder.finish();
        EXPECT_TRUE(unpacked == disk) << piece;
    }
}

TEST(LayerDecoder, RefusesWhatIsNoWholeStream) {
    // The length 10 is passed because a zero byte stands among these, and a C string would end
    // there.
    const QByteArray good = packedLayer(QByteArray(1000, 'a')), beforeItsStart("\x10x\xff\x00\x50tail.", 10);
    // In turn: the end mark is missing, a byte follows it, the first mark is an unknown one, the
    // header promises 1001 bytes where 1000 come out, it promises 1 GiB, and a block refers to
    // what lies before its start. mid(8) drops the old mark and unpacked size but keeps the packed
    // size.
    const QByteArray streams[] = {good.chopped(4),
                                  good + "x",
                                  "bvx2" + good,
                                  "bv41" + littleEndian(1001) + good.mid(8),
                                  "bv41" + littleEndian(1 << 30) + good.mid(8),
                                  "bv41" + littleEndian(10) + littleEndian(10) + beforeItsStart + "bv4$"};
    for (const QByteArray& stream : streams) {
        TartLayerDecoder decoder([](QByteArrayView) {});
        // The comma puts both calls into one expression, since some faults show while bytes are
        // added and a missing end shows when the stream is finished.
        EXPECT_THROW((decoder.add(stream), decoder.finish()), OCIError) << stream.toHex().constData();
    }
}

TEST_F(Pull, MakesAMachineOfAnImageInARealRegistry) {
    const DockerRegistry registry;
    const QByteArray disk = variedDisk();
    const QString reference = TestTartImage(disk).publish(registry);
    TartPullProgress last;
    options.onProgress = [&](const TartPullProgress& progress) { last = progress; };

    const VMMachineSpec machine = pull(reference);
    // Name and tag come from the reference "team/box:1.0", and 3221225472 bytes of memory are 3
    // GB.
    EXPECT_EQ(std::tuple(machine.name, machine.cpuCount, machine.memoryGB, machine.sshUsername),
              std::tuple(QString("box 1.0"), 2, 3, QString("admin")));
    QFile file(machine.diskImagePath());
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    // Compares just the length of the original, because the machine's disk may be larger than what
    // was packed.
    EXPECT_TRUE(file.read(disk.size()) == disk);
    EXPECT_EQ(file.size(), machine.diskSizeBytes());
    // About 2.2 million bytes are not zeros. If the 5 MiB of zeros were written out instead of
    // left as a hole, the file would take more than 3 MiB.
    EXPECT_LT(SparseFile::size(file.fileName()).allocated, 3 << 20);
    EXPECT_EQ(QDir(machine.bundlePath).entryList(QDir::Files | QDir::Hidden), QStringList{"disk.img"});
    // Progress counts the eight disk layers, whereas the manifest below lists ten: the
    // configuration, the disk layers and the nvram.
    EXPECT_EQ(std::tuple(last.completedLayers, last.totalLayers, last.bytesDownloaded),
              std::tuple(8, 8, last.totalCompressedBytes));

    EXPECT_EQ(await(OCIRegistryPullEngine::inspectRemoteManifest(reference)).layers.size(), 10);
    EXPECT_THAT([&] { pull(registry.host() + "/team/box:2.0"); }, ThrowsMessage<OCIError>(HasSubstr("404")));
}

TEST_F(Pull, AnswersTheChallengeAndShowsTheTokenToNoOtherHost) {
    const Nginx store;
    // The token is given for exactly this service and scope. With it the registry answers for the
    // manifest but sends requests for blobs on to the other server.
    const Nginx registry(R"(
        location = /token { if ($args != "service=test&scope=repository:team/box:pull") { return 400; }
                            return 200 '{"access_token": "secret"}'; }
        location /v2 {
            add_header WWW-Authenticate 'Bearer realm="http://HOST/token",service="test"' always;
            if ($http_authorization != "Bearer secret") { return 401; }
            if ($uri ~ /blobs/) { return 307 http://)" +
                         store.host() + "$uri; } }");
    TestTartImage image(variedDisk());
    // The store needs the same blobs, as the redirect keeps the path and changes just the host.
    image.publish(store);
    options.customName = " Mine ";
    EXPECT_EQ(pull(image.publish(registry)).name, "Mine");
    EXPECT_TRUE(store.log().contains("/blobs/"));
    // The token was given for the registry, so it must not travel along with the redirect.
    EXPECT_FALSE(store.log().contains("secret"));

    // A realm at another host over plain HTTP is refused, though the one above, on this computer,
    // was accepted.
    const Nginx careless(R"(add_header WWW-Authenticate 'Bearer realm="http://tokens.example/"' always; return 401;)");
    EXPECT_THAT([&] { pull(careless.host() + "/a"); }, ThrowsMessage<OCIError>(HasSubstr("not safe")));
}

TEST_F(Pull, RefusesWhatCannotRunBeforeItFetchesADisk) {
    const auto configured = [](const QByteArray& fields) {
        return TestTartImage("disk", 4, R"({"cpuCount": 1, "memorySize": 1, )" + fields + '}');
    };
    const auto changed = [](auto change) {
        TestTartImage image("disk");
        // Index 0 is the configuration, so 1 is the first disk layer.
        change(image.layers[1]);
        return image;
    };
    // Each image is paired with words that its error must contain, so that it isn't refused for
    // some other reason. The size 9000000000000000000 still fits a signed 64-bit number; it is the
    // limit on disks that has to stop it. The last digest would lead out of its folder if it were
    // used as a path.
    std::pair<const char*, TestTartImage> images[] = {
        {"macOS", configured(R"("os": "darwin")")},
        {"not raw", configured(R"("os": "linux", "diskFormat": "asif")")},
        {"architecture", configured(R"("os": "linux", "arch": "riscv64")")},
        {"disk.v1", changed([](auto& layer) { layer.mediaType = TestTartImage::tart + "disk.v1"; })},
        {"container", changed([](auto& layer) { layer.mediaType = "application/vnd.oci.image.layer.v1.tar+gzip"; })},
        {"4096 GB",
         changed([](auto& layer) { layer.annotations[TestTartImage::unpackedSize] = "9000000000000000000"; })},
        {"impossible", changed([](auto& layer) { layer.digest = "../../other"; })}};
    const Nginx registry;
    // Not const, because publishing adds the configuration's blob to the image.
    for (auto& [reason, image] : images) {
        const QString reference = image.publish(registry);
        EXPECT_THAT([&] { pull(reference); }, ThrowsMessage<OCIError>(HasSubstr(reason)));
    }
    // Packing the same bytes again gives the same digest, so the log can be searched for the disk
    // that should not have been fetched.
    EXPECT_FALSE(registry.log().contains(TestTartImage::digest(packedLayer("disk"))));
    EXPECT_EQ(leftBehind(), QStringList());
}

TEST_F(Pull, LeavesNothingOfADamagedImage) {
    using Image = TestTartImage;
    // Each fault gets the image and one of its disk layers. The first flips a bit and keeps the
    // length. The second turns "cpuCount":2 into 8, which is still valid and within the host's
    // limit, so the checksum alone can tell. The third leaves the packed bytes right and the
    // unpacked digest wrong. The sizes are then off by one, or say 1000 where 100000 bytes come
    // out.
    const std::pair<const char*, void (*)(Image&, OCILayerDescriptor&)> faults[] = {
        {"checksum", [](Image& image, auto& layer) { image.blobs[layer.digest].data()[100] ^= 1; }},
        {"checksum", [](Image& image, auto&) { image.blobs[image.layers[0].digest].replace("2,", "8,"); }},
        {"checksum", [](Image&, auto& layer) { layer.annotations[Image::unpackedDigest] = Image::digest("other"); }},
        {"larger", [](Image&, auto& layer) { --layer.size; }},
        {"smaller", [](Image&, auto& layer) { ++layer.size; }},
        {"larger", [](Image&, auto& layer) { layer.annotations[Image::unpackedSize] = "1000"; }},
        {"404", [](Image& image, auto& layer) { image.blobs.remove(layer.digest); }}};
    const Nginx registry;
    for (const auto& [reason, spoil] : faults) {
        // Six disk layers of 100000 bytes at indexes 1 to 6. The fault at 5 lets others arrive
        // first, so there is something to clean up.
        Image image(randomFileContents(600'000), 100'000);
        spoil(image, image.layers[5]);
        const QString reference = image.publish(registry);
        EXPECT_THAT([&] { pull(reference); }, ThrowsMessage<OCIError>(HasSubstr(reason)));
        EXPECT_EQ(leftBehind(), QStringList());
    }
}

// As when a laptop sleeps for a while, or the registry restarts.
TEST_F(Pull, GoesOnAfterWhatPasses) {
    const QByteArray disk = variedDisk();
    TestTartImage image(disk);
    // Made before the server answers, since this call also stores the configuration's blob.
    const QByteArray manifest = image.manifest();
    QTcpServer registry;
    ASSERT_TRUE(registry.listen(QHostAddress::LocalHost));
    QStringList asked;
    QObject::connect(&registry, &QTcpServer::newConnection, [&] {
        QTcpSocket* const peer = registry.nextPendingConnection();
        QObject::connect(peer, &QTcpSocket::readyRead, peer, [&, peer] {
            // Takes the path from the request line and then its last part, which is a digest for a
            // blob and "1.0" for the manifest.
            const QString what = QString::fromLatin1(peer->readAll()).section(u' ', 1, 1).section(u'/', -1);
            // The tag is no key among the blobs, so it falls back to the manifest.
            const QByteArray body = image.blobs.value(what, manifest);
            // The first request for one layer gets half of what its header promises, and the first
            // for another gets a 503. Layers 4 to 7 are nothing but zeros and share one digest, so
            // the 503 goes to whichever of them is asked for first.
            const bool isFirst = !asked.contains(what), breaks = isFirst && what == image.layers[3].digest;
            const QByteArray status = isFirst && what == image.layers[5].digest ? "503 Service Unavailable" : "200 OK";
            asked << what;
            peer->write("HTTP/1.1 " + status + "\r\nContent-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" +
                        (breaks ? body.left(body.size() / 2) : body));
            peer->disconnectFromHost();
        });
    });
    TartPullProgress last;
    options.onProgress = [&](const TartPullProgress& progress) { last = progress; };
    const VMMachineSpec machine = pull(QString("127.0.0.1:%1/team/box:1.0").arg(registry.serverPort()));
    QFile file(machine.diskImagePath());
    ASSERT_TRUE(file.open(QFile::ReadOnly));
    EXPECT_TRUE(file.read(disk.size()) == disk);
    // One manifest, one configuration, eight disk layers and two repeats make 12, which is the ten
    // listed layers and 2. The nvram is not fetched.
    EXPECT_EQ(asked.size(), image.layers.size() + 2) << "only what failed comes again";
    // The half that came before the break must not be counted twice.
    EXPECT_EQ(last.bytesDownloaded, last.totalCompressedBytes);
}

TEST_F(Pull, ThatCannotFitIsntBegun) {
    const SmallDrive drive(10);
    if (!drive) GTEST_SKIP() << "Only root can mount a drive.";
    const Nginx registry;
    TestTartImage image(randomFileContents(16 << 20));
    options.storageRoot = drive.path();
    EXPECT_THROW(pull(image.publish(registry)), Platform::Error);
    // The refusal has to come before the first disk layer is asked for.
    EXPECT_FALSE(registry.log().contains(image.layers[1].digest));
    // The room set aside for the failed pull is given back. An empty optional compares less than a
    // number, so it would fail here too.
    EXPECT_GT(Platform::PromisedRoom::left(drive.path()), 9 << 20);
}

// Unpacked, the first layers take more than their part of it.
TEST_F(Pull, KeepsRoomForWhatIsStillToCome) {
    const SmallDrive drive(200);
    if (!drive) GTEST_SKIP() << "Only root can mount a drive.";
    QByteArray disk;
    // The second 16 KiB of each pair repeat the first, so a layer takes about twice as much room
    // on the drive as it took to download.
    for (int i = 0; i < 1000; ++i) disk += randomFileContents(16 << 10).repeated(2);
    const Nginx registry;
    options.storageRoot = drive.path();
    int looks = 0;
    options.onProgress = [&](const TartPullProgress& progress) {
        if (progress.completedLayers == 0) return;
        // What is free but no longer to be had is what running work has been promised.
        const qint64 free = QStorageInfo(drive.path()).bytesAvailable(),
                     promised = free - *Platform::PromisedRoom::left(drive.path());
        // The promise has to cover the packed bytes still to come, with 2 MiB of tolerance.
        EXPECT_GT(promised, progress.totalCompressedBytes - progress.bytesDownloaded - (2 << 20));
        ++looks;
    };
    pull(TestTartImage(disk).publish(registry));
    // Makes sure that the check above has really run, as it sits in a callback.
    EXPECT_GT(looks, 10);
}

TEST_F(Pull, LeavesNothingWhenItIsStopped) {
    // At this rate a layer of 1 MiB takes some 50 seconds, so the pull is still under way when the
    // stop is asked for.
    const Nginx registry("limit_rate 20k;");
    std::stop_source stop;
    options.stop = stop.get_token();
    options.onProgress = [&](const TartPullProgress& progress) {
        // Once the stop is requested, no further progress may be reported.
        EXPECT_FALSE(stop.stop_requested());
        if (progress.bytesDownloaded > 0) stop.request_stop();
    };
    EXPECT_THROW(pull(TestTartImage(randomFileContents(6 << 20)).publish(registry)), VMDiskWorkStopped);
    EXPECT_EQ(leftBehind(), QStringList());
}
