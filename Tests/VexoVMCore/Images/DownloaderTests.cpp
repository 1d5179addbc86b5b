/*
 * Runs the image download service against a small local web server and checks how a download
 * pauses, goes on, fails and ends. The fixture's callback copies each reported job into one field;
 * the tests act through the service, then poll that field, the target folder or the server's log
 * until what they expect has come. Where a test needs a connection to be over, it waits for the
 * log first, since nginx writes a request down when that request ends. One test swaps the service
 * for a new one, and another uses a hand-written server that fails on purpose.
 */
#include "Platform/Security/Hash.h"
#include "Platform/Virtualization/GuestGround.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/WebServers.h"
#include "VexoVMCore/Images/VMImageDownloaderService.h"
#include <gtest/gtest.h>

namespace {

struct Downloader : testing::Test {
    Downloader() {
        server.put("os.iso", image);
        service->onJobUpdated = [this](const VMDownloadJob& reported) { job = reported; };
    }
    VMDownloadJob start(const QString& name = "os.iso") { return service->startDownload("OS", server.url(name), path); }
    bool getsUnderWay() {
        return eventually([&] { return job.bytesWritten > 0; });
    }
    bool completes() {
        // A job also stops being in progress when it fails, so the end of the wait alone is no
        // success.
        return eventually([&] { return !job.isInProgress(); }) && job.isCompleted;
    }
    QStringList files() const { return QDir(QFileInfo(path).path()).entryList(QDir::Files); }

    // Only a download that goes on from a part comes to its end in time.
    const Nginx server{R"(if ($http_range = "") { set $limit_rate 10k; })"};
    // 4 MiB at 10 KiB a second take almost seven minutes, so a request without a Range header is
    // still running when a test pauses or cancels it.
    const QByteArray image = randomFileContents(4 << 20);
    const QTemporaryDir folder;
    // The subfolder doesn't exist at the start, so a download has to make it.
    const QString path = folder.filePath("new folder/os.iso");
    VMDownloadJob job;
    // Declared last and so destroyed first: its callback writes to job, which has to be there as
    // long as the service can report.
    std::unique_ptr<VMImageDownloaderService> service = std::make_unique<VMImageDownloaderService>();
};

} // namespace

TEST_F(Downloader, GoesOnWhereItWasPausedAndHasOneJobForAFile) {
    const QUuid id = start().id;
    ASSERT_TRUE(getsUnderWay());
    // A second start for the same path gives back the running job, as two would write to one file.
    EXPECT_EQ(start().id, id);
    EXPECT_EQ(job.totalBytes, image.size());
    service->pause(id);
    EXPECT_TRUE(job.isPaused);
    EXPECT_TRUE(eventually([&] { return server.log().contains("200"); })); // the connection has ended
    // What has come so far is not yet under the final name, where it could be taken for a whole
    // image.
    EXPECT_FALSE(QFile::exists(path));

    // No wait lies between these calls, so requests are cut off while they begin; the part on disk
    // has to survive that.
    for (int impatience = 0; impatience < 3; ++impatience) service->resume(id), service->pause(id);
    service->resume(id);
    ASSERT_TRUE(completes());
    EXPECT_EQ(job.bytesWritten, image.size());
    EXPECT_EQ(VMImageDownloaderService::computeStreamingSHA256(path), Platform::Security::Sha256::hex(image));
    EXPECT_EQ(files(), QStringList{"os.iso"});
    // An answer to a range is logged as 206. A second 200 would mean that the download had begun
    // again from zero.
    EXPECT_EQ(server.log().count("200 "), 1);
}

TEST(Checksum, IsOfNothingThatAGuestsLinkLeadsTo) { // it might never end
    const QTemporaryDir shared, own;
    Platform::Files::replace(own.filePath("secret"), "mine");
    ASSERT_TRUE(QFile::link(own.filePath("secret"), shared.filePath("os.iso")));
    Platform::GuestGround::set({shared.path()});
    // The registered folders are shared by the whole process, so they are cleared however this
    // test is left.
    const auto forgotten = qScopeGuard([] { Platform::GuestGround::set({}); });
    EXPECT_THROW(VMImageDownloaderService::computeStreamingSHA256(shared.filePath("os.iso")), Platform::Files::Error);
}

TEST_F(Downloader, ThrowsAwayWhatWasCancelled) {
    start();
    ASSERT_TRUE(getsUnderWay());
    service->cancel(job.id);
    // A late resume must not bring a cancelled job back.
    service->resume(job.id);
    EXPECT_TRUE(eventually([&] { return files().isEmpty(); }));
    EXPECT_TRUE(job.isCancelled);
    EXPECT_FALSE(job.errorMessage);
}

TEST_F(Downloader, LeavesWhatHasComeToTheNextLaunch) {
    start();
    ASSERT_TRUE(getsUnderWay());
    // Copied first, because the callback goes away with the service that holds it.
    const auto report = service->onJobUpdated;
    service = std::make_unique<VMImageDownloaderService>();
    service->onJobUpdated = report;
    ASSERT_TRUE(eventually([&] { return server.log().contains("200"); }));
    // Emptied so that what is checked below can only come from the search, not from the earlier
    // service's reports.
    job = {};
    await(service->findUnfinished(QFileInfo(path).path()));
    EXPECT_TRUE(job.isPaused);
    EXPECT_GT(job.bytesWritten, 0);
    const QUuid found = job.id;
    EXPECT_EQ(start().id, found);
    ASSERT_TRUE(completes());
    // Compared inside EXPECT_TRUE, so a mismatch doesn't print megabytes of image.
    EXPECT_TRUE(Platform::Files::read(path) == image);
}

// As when a laptop sleeps for a while, or the server restarts.
TEST_F(Downloader, GoesOnAfterWhatPasses) {
    // The first answer promises 4194304 bytes, sends 2097152 and hangs up; the second is a 503; a
    // third that asks from byte 2097152 gets the other half as a 206.
    QTcpServer breaking;
    ASSERT_TRUE(breaking.listen(QHostAddress::LocalHost));
    int asked = 0;
    QObject::connect(&breaking, &QTcpServer::newConnection, [&] {
        QTcpSocket* const peer = breaking.nextPendingConnection();
        QObject::connect(peer, &QTcpSocket::readyRead, peer, [&, peer] {
            static const QRegularExpression range("Range: bytes=(\\d+)-");
            const auto match = range.match(QString::fromLatin1(peer->readAll()));
            // Without a Range header the capture is empty and reads as 0, so the rest is the whole
            // image.
            const QByteArray from = match.captured(1).toLatin1(), rest = image.mid(from.toLongLong());
            // This counts the request, so it has to come before the check for the first one
            // further down.
            const QByteArray status = ++asked == 2 ? "503 Busy" : match.hasMatch() ? "206 Partial Content" : "200 OK";
            peer->write("HTTP/1.1 " + status + "\r\nETag: \"1\"\r\nContent-Range: bytes " + from +
                        "-\r\nContent-Length: " + QByteArray::number(rest.size()) + "\r\n\r\n" +
                        (asked == 1 ? rest.left(rest.size() / 2) : rest));
            peer->disconnectFromHost();
        });
    });
    service->startDownload("OS", QString("http://127.0.0.1:%1/os.iso").arg(breaking.serverPort()), path);
    ASSERT_TRUE(completes()) << qPrintable(job.errorMessage.value_or(""));
    EXPECT_TRUE(Platform::Files::read(path) == image);
    EXPECT_EQ(asked, 3);
}

TEST_F(Downloader, TakesNoWebPageForAnImage) {
    const Nginx network("default_type text/html;");
    network.put("os.iso", "<html>Please log in");
    service->startDownload("OS", network.url("os.iso"), path);
    EXPECT_FALSE(completes());
    EXPECT_TRUE(job.errorMessage.value_or("").contains("web page"));
    EXPECT_FALSE(QFile::exists(path));
}

TEST_F(Downloader, ReportsAFailureAndTriesAgain) {
    // The server doesn't have this file yet, so the first try ends with a 404.
    start("late.iso");
    EXPECT_FALSE(completes());
    EXPECT_TRUE(job.errorMessage.value_or("").contains("404"));
    EXPECT_FALSE(QFile::exists(path));
    server.put("late.iso", "here now");
    // Resuming works for a failed job as for a paused one, and under the same id.
    service->resume(job.id);
    ASSERT_TRUE(completes());
    EXPECT_EQ(Platform::Files::read(path), "here now");
}
