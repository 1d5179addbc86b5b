#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "VexoVMCore/Machines/VMDownloadJob.h"
#include <functional>
#include <map>

// Downloads images of operating systems, on the main thread. A file appears under its name when it is whole.
class VMImageDownloaderService : public Platform::TaskOwner {
public:
    ~VMImageDownloaderService(); // what has come stays, for the next download of the same file

    std::function<void(const VMDownloadJob& job)> onJobUpdated;

    // A file has one job: asking for it again lets that one go on, or start anew when it has ended.
    VMDownloadJob startDownload(const QString& title, const QUrl& source, const QString& destinationPath);
    // What an earlier run has left becomes paused jobs: it may be large, and nobody else shows it.
    QCoro::Task<> findUnfinished(QString usualFolder);
    void pause(const QUuid& id);
    void resume(const QUuid& id); // after a failure too
    void cancel(const QUuid& id); // throws away what has come

    static QString computeStreamingSHA256(const QString& path); // blocks

private:
    struct Transfer;
    Transfer* unfinished(const QUuid& id);
    void changed(Transfer& transfer);
    QCoro::Task<> run(std::shared_ptr<Transfer> transfer);
    QCoro::Task<> fetch(std::shared_ptr<Transfer> transfer);

    std::map<QString, std::shared_ptr<Transfer>> m_transfers; // by destination
};
