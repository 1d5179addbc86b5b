#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include <QByteArray>
#include <QHash>
#include <atomic>
#include <deque>
#include <linux/fuse.h>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

struct stat;

namespace Platform {

// The host's folders as one file system, in the protocol in which a Linux kernel asks for files. The guest is not
// trusted: no request leads out of a folder, not by a link either. Files belong to the guest's first person where they
// are ours, and what the guest makes is ours. Debian's virtiofsd wants to be root.
class SharedFileSystem {
public:
    // Takes effect at once, also for what is open. A folder that isn't there, or that a guest has led elsewhere, is
    // looked for whenever the guest wants it: its drive may come later, or come back.
    void setFolders(const QList<SharedFolder>& folders);

    // Answers one request in at most `room` bytes; an empty answer is none.
    QByteArray answer(QByteArrayView request, qsizetype room);

    // The guest has unmounted it, or is gone: it keeps no file open any longer.
    void close();
    bool isMounted() const { return m_isMounted; }
    bool hasOpenFiles() const { return m_openFiles > 0; }

private:
    struct Folder {
        QString name, path;
        bool readOnly = false;
        Descriptor root; // none while it isn't there, or no longer shared
    };
    struct Node { // a file or folder that the guest knows by its number
        std::shared_ptr<Folder> folder;
        quint64 parent = 0;
        QByteArray name;
        quint64 device = 0, inode = 0;
        quint64 lookups = 0;  // how often the guest was told its number
        quint64 children = 0; // known ones need the way to them
        bool gone = false;    // deleted, or replaced by another of its name
    };
    struct Handle {
        std::shared_ptr<Folder> folder;
        quint64 node = 0;
        Descriptor file; // or folder, but for the one that holds all shared ones
        quint64 place = 0;
        QByteArray records; // of a folder, as the system lists it from that place on
    };
    class Arguments;
    using Key = std::pair<quint64, QByteArray>;

    void lookAgain(Folder& folder);
    void lead(Folder& folder, Descriptor root);
    QByteArray perform(const fuse_in_header& header, Arguments& arguments, qsizetype room);
    void forgetAll();
    QByteArray begin(Arguments& arguments);
    QByteArray lookUp(quint64 parent, const QByteArray& name);
    fuse_entry_out enter(quint64 parent, const QByteArray& name, const Descriptor* opened = nullptr);
    void forget(quint64 number, quint64 count);
    void dropUnused(quint64 number);
    QByteArray attributes(quint64 number, const Handle* handle);
    QByteArray setAttributes(quint64 number, const fuse_setattr_in& wanted);
    QByteArray open(quint64 number, int flags);
    QByteArray create(quint64 parent, const QByteArray& name, int flags, mode_t mode);
    QByteArray make(quint64 parent, const QByteArray& name, quint32 operation, mode_t mode, const QByteArray& target);
    QByteArray remove(quint64 parent, const QByteArray& name, int flags);
    QByteArray rename(quint64 parent, const QByteArray& name, quint64 newParent, const QByteArray& newName,
                      quint32 flags);
    QByteArray link(quint64 number, quint64 parent, const QByteArray& name);
    QByteArray openFolder(quint64 number);
    QByteArray list(quint64 handle, quint64 place, qsizetype size, bool withAttributes);
    static QByteArrayView recordsFrom(Handle& handle, quint64 place);

    Node& node(quint64 number);
    Handle& handle(quint64 number);
    QByteArray path(const Node& node);
    Descriptor reach(quint64 number, int flags); // opens what a number stands for
    Descriptor reachFolder(quint64 number, bool toChange);
    void status(quint64 number, struct stat& status);
    void detach(quint64 parent, const QByteArray& name);
    quint64 addHandle(Handle handle);

    std::atomic<bool> m_isMounted = false; // these two are read without the lock, which a slow disk may hold
    std::atomic<size_t> m_openFiles = 0;
    std::mutex m_lock;
    std::vector<std::shared_ptr<Folder>> m_folders;
    QHash<quint64, Node> m_nodes;
    std::map<Key, quint64> m_byName;
    std::map<quint64, Handle> m_handles;
    std::deque<quint64> m_gone; // the last ones to be deleted
    quint64 m_lastNode = FUSE_ROOT_ID, m_lastHandle = 0;
};

} // namespace Platform
