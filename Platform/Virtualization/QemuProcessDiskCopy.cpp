#include "Platform/Virtualization/QemuProcess.h"
#include "Platform/Virtualization/VirtualMachineError.h"
#include <QCoroTimer>
#include <QJsonArray>

namespace Platform {

static constexpr auto copyName = "disk-copy"; // of the job and of its target

QCoro::Task<> QemuProcess::copyDisk(QString disk, QString target) {
    Q_ASSERT(!m_isCopying);
    m_isCopying = true;
    m_isCopyCancelled = false;
    const auto ended = atExit([this] { m_isCopying = false; });

    QString node;
    const QJsonArray nodes = (co_await command("query-named-block-nodes", {{"flat", true}})).toArray();
    for (const QJsonValue candidate : nodes)
        if (candidate["drv"] == "raw" && candidate["file"] == disk) node = candidate["node-name"].toString();
    if (node.isEmpty()) throw VirtualMachineError(disk + " isn't a disk of this machine.");

    const QJsonObject file{{"driver", "file"}, {"filename", target}, {"discard", "unmap"}};
    co_await command("blockdev-add",
                     {{"driver", "raw"}, {"node-name", copyName}, {"discard", "unmap"}, {"file", file}});
    const Failure failure = co_await Failure::of(mirror(node));
    co_await command("blockdev-del", {{"node-name", copyName}});
    if (failure) failure.rethrow();
}

// A mirror that is let go of once it has caught up. A backup job would fill the holes, and pass a failure of the target
// on to the guest.
QCoro::Task<> QemuProcess::mirror(QString node) {
    co_await command("blockdev-mirror", {{"job-id", copyName},
                                         {"device", node},
                                         {"target", copyName},
                                         {"sync", "full"},
                                         {"copy-mode", "write-blocking"}, // it catches up however fast the guest writes
                                         {"auto-dismiss", false}});
    QJsonObject job;
    for (bool isEnding = false; job["status"] != "concluded";) {
        co_await QCoro::sleepFor(std::chrono::milliseconds(50));
        job = (co_await command("query-jobs")).toArray().at(0).toObject();
        if (isEnding || (job["status"] != "ready" && !m_isCopyCancelled)) continue;
        // Refused only when the job is ending by itself.
        isEnding =
            !co_await Failure::of(command("block-job-cancel", {{"device", copyName}, {"force", m_isCopyCancelled}}));
    }
    co_await command("job-dismiss", {{"id", copyName}});
    if (m_isCopyCancelled) throw VirtualMachineError(translated("The copy of the disk was given up."));
    if (job.contains("error")) throw VirtualMachineError(job["error"].toString());
}

QCoro::Task<> QemuProcess::cancelDiskCopy() {
    m_isCopyCancelled = true;
    co_await until(*this, withoutLimit, [this] { return !m_isCopying; });
}

} // namespace Platform
