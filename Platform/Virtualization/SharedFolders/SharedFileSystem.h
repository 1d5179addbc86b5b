#pragma once
#include "Platform/Virtualization/SharedFolders/SharedTree.h"
#include <memory>
#include <vector>

namespace Platform {

// The host's folders as one file system, in the protocol in which a Linux kernel asks for files. The guest is not
// trusted: no request leads out of a folder, not by a link either. Files belong to the guest's first person where they
// are ours, and what the guest makes is ours. Debian's virtiofsd wants to be root.
class SharedFileSystem : FileProtocol {
public:
    // Takes effect at once, also for what is open.
    void setFolders(const QList<SharedFolder>& folders);

    // Answers one request in at most `room` bytes; an empty answer is none. It may wait for the drive of one folder,
    // for ever where that is silent, and then only whoever asks for the same folder waits too.
    QByteArray answer(QByteArrayView request, qsizetype room);
    QString folderOf(QByteArrayView request) const; // its path; nothing for a request that waits for none

    // The guest has unmounted it, or is gone: it keeps no file open any longer.
    void close();
    bool isMounted() const { return m_isMounted; }
    bool hasOpenFiles() const;
    std::atomic<bool> isBeingTakenOut = false; // from a guest that runs on

private:
    using Trees = std::vector<std::shared_ptr<SharedTree>>;
    Trees trees() const;
    std::shared_ptr<SharedTree> treeOf(QByteArrayView request) const;
    void renew(bool keepsFiles);
    QByteArray perform(const fuse_in_header& header, Arguments& arguments, qsizetype room);
    QByteArray begin(Arguments& arguments);
    QByteArray list(quint64 place, qsizetype size, bool withAttributes) const;

    std::atomic<bool> m_isMounted = false;
    mutable std::mutex m_lock; // nobody waits for a drive with it
    QList<SharedFolder> m_folders;
    Trees m_trees; // of the folders
    quint64 m_lastTree = 0;
};

} // namespace Platform
