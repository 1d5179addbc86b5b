#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "Platform/Virtualization/SharedFolders/FileProtocol.h"
#include <QHash>
#include <atomic>
#include <deque>
#include <map>
#include <mutex>

namespace Platform {

// One shared folder as a guest sees it: the files that it knows, and those that it has open. A folder that isn't there,
// or that a guest has led elsewhere, is looked for whenever the guest wants it: its drive may come later, or come back.
class SharedTree : FileProtocol {
public:
    // All numbers that it gives out begin with its own.
    SharedTree(const SharedFolder& folder, quint64 tree)
        : folder(folder)
        , tree(tree)
        , m_lastNode(tree << ownBits)
        , m_lastHandle(tree << ownBits) {}
    static quint64 treeOf(quint64 number) { return number >> ownBits; }
    const SharedFolder folder;
    const quint64 tree;

    QByteArray answer(QByteArrayView request, qsizetype room); // waits for the folder's drive
    bool hasOpenFiles() const { return m_openFiles > 0; }

    // It keeps no more of them for a guest, which may ask for them only to use up our memory.
    static inline qint64 mostNames = 1'000'000;

private:
    static constexpr int ownBits = 40;
    struct Node { // a file or folder that the guest knows by its number
        quint64 parent = 0;
        QByteArray name;
        quint64 device = 0, inode = 0;
        bool isFile = false;  // or a link
        quint64 lookups = 0;  // how often the guest was told its number
        quint64 children = 0; // known ones need the way to them
        bool gone = false;    // deleted, or replaced by another of its name
    };
    struct Handle {
        quint64 node = 0;
        Descriptor file; // or folder
        quint64 place = 0;
        QByteArray records; // of a folder, as the system lists it from that place on
    };
    using Key = std::pair<quint64, QByteArray>;

    void lookAgain();
    void lead(Descriptor root);
    QByteArray perform(const fuse_in_header& header, Arguments& arguments, qsizetype room);
    QByteArray lookUp(quint64 parent, const QByteArray& name);
    fuse_entry_out enter(quint64 parent, const QByteArray& name, const Descriptor* opened = nullptr);
    void forget(quint64 number, quint64 count);
    void forgetFiles();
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

    std::atomic<size_t> m_openFiles = 0; // read without the lock, which a silent drive may hold
    std::mutex m_lock;
    Descriptor m_root;        // none while the folder isn't there
    bool m_isRefused = false; // a guest has led it elsewhere, and the log says so
    QHash<quint64, Node> m_nodes;
    std::map<Key, quint64> m_byName;
    std::map<quint64, Handle> m_handles;
    std::deque<quint64> m_gone; // numbers of what was deleted lately
    quint64 m_lastNode, m_lastHandle;
    quint64 m_oldest = m_lastNode; // node that may be forgotten
};

} // namespace Platform
