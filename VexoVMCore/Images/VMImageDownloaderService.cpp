#include "VexoVMCore/Images/VMImageDownloaderService.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Network/Http.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Host/VexoChecksum.h"
#include "VexoVMCore/Images/TransferFailure.h"
#include "VexoVMCore/Images/TransferPatience.h"
#include <QDir>
#include <QElapsedTimer>

using Platform::inBackground;
namespace Http = Platform::Http;

// The job says what the user wants; one task at a time brings the file in line with it.
struct VMImageDownloaderService::Transfer : std::enable_shared_from_this<Transfer> {
    VMDownloadJob job;
    std::stop_source interruption;
    bool hasTask = false;
    bool mustDiscard = false;
    QElapsedTimer sinceReport;

    // True when it is time to tell of it.
    bool count(qint64 received, qint64 total) {
        constexpr qint64 reportInterval = 250;
        const bool isFirst = !sinceReport.isValid();
        if (!isFirst && sinceReport.elapsed() < reportInterval) return false;
        if (!isFirst) {
            const double speed = double(received - job.bytesWritten) * 1000 / double(sinceReport.elapsed());
            job.speedBytesPerSec = job.speedBytesPerSec > 0 ? 0.7 * job.speedBytesPerSec + 0.3 * speed : speed;
        }
        job.bytesWritten = received;
        job.totalBytes = total;
        sinceReport.start();
        return true;
    }
};

VMImageDownloaderService::~VMImageDownloaderService() {
    for (const auto& [destination, transfer] : m_transfers) transfer->interruption.request_stop();
}

VMDownloadJob VMImageDownloaderService::startDownload(const QString& title, const QUrl& source,
                                                      const QString& destinationPath) {
    const QString destination = QDir::cleanPath(destinationPath);
    std::shared_ptr<Transfer>& transfer = m_transfers[destination];
    if (transfer && unfinished(transfer->job.id) && !transfer->job.errorMessage && transfer->job.sourceURL == source) {
        resume(transfer->job.id);
        return transfer->job;
    }
    const QUuid id = transfer ? transfer->job.id : QUuid::createUuid();
    if (!transfer) transfer = std::make_shared<Transfer>();
    transfer->interruption.request_stop(); // of another source
    transfer->job = {.id = id, .title = title, .sourceURL = source, .destinationPath = destination};
    changed(*transfer);
    return transfer->job;
}

QCoro::Task<> VMImageDownloaderService::findUnfinished(QString usualFolder) {
    for (const Http::PartialDownload& part : co_await inBackground(Http::partialDownloads, usualFolder)) {
        std::shared_ptr<Transfer>& transfer = m_transfers[part.path];
        if (transfer) continue; // somebody was quicker
        transfer = std::make_shared<Transfer>();
        transfer->job = {.id = QUuid::createUuid(),
                         .title = QFileInfo(part.path).fileName(),
                         .sourceURL = part.url,
                         .destinationPath = part.path,
                         .bytesWritten = part.size,
                         .isPaused = true};
        changed(*transfer);
    }
}

void VMImageDownloaderService::pause(const QUuid& id) {
    Transfer* transfer = unfinished(id);
    if (!transfer || !transfer->job.isInProgress()) return;
    transfer->job.isPaused = true;
    changed(*transfer);
}

void VMImageDownloaderService::resume(const QUuid& id) {
    Transfer* transfer = unfinished(id);
    if (!transfer || transfer->job.isInProgress()) return;
    transfer->job.isPaused = false;
    transfer->job.errorMessage.reset();
    changed(*transfer);
}

void VMImageDownloaderService::cancel(const QUuid& id) {
    Transfer* transfer = unfinished(id);
    if (!transfer) return;
    transfer->job.isCancelled = transfer->mustDiscard = true;
    transfer->job.isPaused = false;
    transfer->job.errorMessage.reset();
    changed(*transfer);
}

QString VMImageDownloaderService::computeStreamingSHA256(const QString& path) {
    const auto file = Platform::GuestGround::openFile(path); // a guest's link or pipe might never end
    return VexoChecksum::sha256(QStringLiteral("/proc/self/fd/%1").arg(file->handle()), 4 << 20);
}

VMImageDownloaderService::Transfer* VMImageDownloaderService::unfinished(const QUuid& id) {
    for (const auto& [destination, transfer] : m_transfers)
        if (transfer->job.id == id && !transfer->job.isCompleted && !transfer->job.isCancelled) return transfer.get();
    return nullptr;
}

void VMImageDownloaderService::changed(Transfer& transfer) {
    if (!transfer.job.isInProgress()) {
        transfer.job.speedBytesPerSec = 0;
        transfer.interruption.request_stop();
    }
    if (onJobUpdated) onJobUpdated(transfer.job);
    if (!transfer.hasTask) Platform::spawn(run(transfer.shared_from_this()));
}

QCoro::Task<> VMImageDownloaderService::run(std::shared_ptr<Transfer> transfer) {
    VMDownloadJob& job = transfer->job;
    transfer->hasTask = true;
    while (transfer->mustDiscard || job.isInProgress()) {
        if (std::exchange(transfer->mustDiscard, false)) {
            co_await inBackground(Http::discardPartialDownload, job.destinationPath);
            continue;
        }
        const auto failure = co_await Platform::Failure::of(fetch(transfer));
        if (failure && transfer->interruption.stop_requested()) continue;
        if (failure) {
            job.errorMessage = failure.text();
        } else { // whatever was asked in its last moment
            job.isCompleted = true;
            job.isPaused = job.isCancelled = false;
        }
        changed(*transfer);
    }
    transfer->hasTask = false;
}

QCoro::Task<> VMImageDownloaderService::fetch(std::shared_ptr<Transfer> transfer) {
    transfer->interruption = {};
    const QString path = transfer->job.destinationPath;
    const Http::Request request{.url = transfer->job.sourceURL, .cancellation = transfer->interruption.get_token()};
    co_await inBackground(Platform::Files::makeFolder, QFileInfo(path).absolutePath());
    qint64 size = 0, most = 0;
    TransferPatience patience;
    const auto progress = [&](qint64 received, qint64 total) {
        size = received;
        if (received > most) patience.hasNews();
        most = std::max(most, received);
        // It is interrupted when the service ends, too.
        if (!request.cancellation.stop_requested() && transfer->count(received, total)) changed(*transfer);
    };
    for (;;) {
        transfer->sinceReport.invalidate();
        const auto failure = co_await Platform::Failure::of(Http::download(request, path, progress));
        if (!failure) break;
        transfer->job.speedBytesPerSec = 0;
        if (!request.cancellation.stop_requested()) changed(*transfer);
        try {
            co_await patience.outlast(failure, request.cancellation);
        } catch (const Http::Error& error) {
            throw Platform::Error(explained(error, request.url.host()));
        }
    }
    transfer->job.bytesWritten = transfer->job.totalBytes = size;
}
