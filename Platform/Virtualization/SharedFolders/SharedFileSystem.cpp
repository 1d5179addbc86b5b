/*
 * Spreads the guest's requests over the shared folders, each of which has a SharedTree, and plays
 * the root folder that holds them. A request goes to the tree that its node number or, for a
 * lookup in the root, its name belongs to; what no tree claims is performed here. setFolders and
 * close both replace the list of trees through renew. The lock covers only the lists: requests
 * work on copies of the shared pointers, so a replaced tree lives on until its last user lets go.
 */
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/DriveAnswers.h"
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

// The folder that holds all shared ones; it exists in the guest only. What is in it is decided on the host.
static fuse_attr attributesOfRoot() {
    struct stat status {};
    status.st_ino = FUSE_ROOT_ID;
    status.st_mode = S_IFDIR | 0755;
    status.st_nlink = 2;
    // Our own ids, which attributesOf turns into those of the guest's first person.
    status.st_uid = ::geteuid();
    status.st_gid = ::getegid();
    status.st_blksize = 4096;
    return FileProtocol::attributesOf(status);
}

SharedFileSystem::Trees SharedFileSystem::trees() const {
    const std::lock_guard guard(m_lock);
    return m_trees;
}

void SharedFileSystem::setFolders(const QList<SharedFolder>& folders) {
    {
        // Held for this block only, since renew takes the same lock and a std::mutex can't be
        // taken twice by one thread.
        const std::lock_guard guard(m_lock);
        m_folders = folders;
    }
    renew(true);
}

void SharedFileSystem::close() {
    m_isMounted = false;
    // Equal folders get new trees too, under new numbers, so node numbers from before the
    // unmounting find no tree.
    renew(false);
}

// By the folders as they are now: a guest may close them at any time, also while the person takes one from it.
void SharedFileSystem::renew(bool keepsFiles) {
    Trees former, next;
    {
        const std::lock_guard guard(m_lock);
        for (const SharedFolder& folder : m_folders) {
            if (!isPlain(folder.name.toUtf8())) continue;
            // A folder that compares equal keeps its tree and so its open files; the number is
            // counted up only for a new tree.
            const auto same = std::ranges::find(m_trees, folder, [](const auto& tree) { return tree->folder; });
            next.push_back(keepsFiles && same != m_trees.end() ? *same
                                                               : std::make_shared<SharedTree>(folder, ++m_lastTree));
        }
        // Copies next, which is still needed for the comparison below, and takes the former trees
        // out, so that none is destroyed under the lock.
        former = std::exchange(m_trees, next);
    }
    // Closing a file waits for its drive.
    for (auto& tree : former)
        if (tree->hasOpenFiles() && std::ranges::find(next, tree) == next.end() &&
            !driveAnswers(tree->folder.path, std::chrono::seconds(1)))
            inThreadOfItsOwn([tree = std::move(tree)] {});
}

bool SharedFileSystem::hasOpenFiles() const {
    return std::ranges::any_of(trees(), [](const auto& tree) { return tree->hasOpenFiles(); });
}

std::shared_ptr<SharedTree> SharedFileSystem::treeOf(QByteArrayView request) const {
    fuse_in_header header{};
    if (request.size() < qsizetype(sizeof header)) return {};
    memcpy(&header, request.data(), sizeof header);
    const QByteArrayView name = request.sliced(sizeof header);
    const bool isByName = header.nodeid == FUSE_ROOT_ID && header.opcode == FUSE_LOOKUP;
    // The name in a request ends with a null byte, hence the one added here; the comparison is
    // exact, also in upper and lower case.
    for (const auto& tree : trees())
        if (isByName ? name == tree->folder.name.toUtf8() + '\0' : SharedTree::treeOf(header.nodeid) == tree->tree)
            return tree;
    return {};
}

QString SharedFileSystem::folderOf(QByteArrayView request) const {
    const auto tree = treeOf(request);
    return tree ? tree->folder.path : QString();
}

QByteArray SharedFileSystem::answer(QByteArrayView request, qsizetype room) {
    // The tree writes the whole reply, header included, so its answer must not pass through
    // answerTo again.
    if (const auto tree = treeOf(request)) return tree->answer(request, room);
    return answerTo(request, room, [this](const auto& header, Arguments& arguments, qsizetype room) {
        return perform(header, arguments, room);
    });
}

QByteArray SharedFileSystem::perform(const fuse_in_header& header, Arguments& arguments, qsizetype room) {
    switch (header.opcode) {
    case FUSE_INIT: return begin(arguments);
    case FUSE_DESTROY: return close(), QByteArray();
    // One batch may name nodes of several trees, so each entry becomes a FORGET request of its own
    // and finds its tree through answer. A count larger than the entries sent ends in a Refusal,
    // with the earlier ones already forgotten.
    case FUSE_BATCH_FORGET:
        for (auto count = arguments.record<fuse_batch_forget_in>().count; count > 0; --count) {
            const auto one = arguments.record<fuse_forget_one>();
            answer(bytes(fuse_in_header{.opcode = FUSE_FORGET, .nodeid = one.nodeid}, one.nlookup), room);
        }
        return {};
    }
    // The requests above concern no single node and so come before this check. What fails it is a
    // number no tree claims, such as one from a replaced tree.
    require(header.nodeid == FUSE_ROOT_ID, ESTALE);
    switch (header.opcode) {
    // A name that is shared has already gone to its tree in answer.
    case FUSE_LOOKUP: throw Refusal{ENOENT};
    case FUSE_GETATTR: {
        fuse_attr_out out{};
        out.attr_valid = validity;
        out.attr = attributesOfRoot();
        return bytes(out);
    }
    case FUSE_STATFS: {
        fuse_statfs_out out{};
        out.st.bsize = out.st.frsize = 4096;
        out.st.namelen = NAME_MAX;
        return bytes(out);
    }
    // No handle is kept, as list needs only the place; that leaves nothing to release either.
    case FUSE_OPENDIR: return bytes(fuse_open_out{.fh = FUSE_ROOT_ID, .open_flags = 0});
    case FUSE_READDIR:
    case FUSE_READDIRPLUS: {
        const auto wanted = arguments.record<fuse_read_in>();
        return list(wanted.offset, std::min<qsizetype>(wanted.size, room), header.opcode == FUSE_READDIRPLUS);
    }
    case FUSE_RELEASEDIR:
    case FUSE_FSYNCDIR: return {};
    case FUSE_SETATTR:
    case FUSE_CREATE:
    case FUSE_MKDIR:
    case FUSE_MKNOD:
    case FUSE_SYMLINK:
    case FUSE_LINK:
    case FUSE_UNLINK:
    case FUSE_RMDIR:
    case FUSE_RENAME:
    case FUSE_RENAME2: throw Refusal{EPERM};
    }
    throw Refusal{ENOSYS}; // the guest doesn't ask for it again
}

QByteArray SharedFileSystem::begin(Arguments& arguments) {
    struct Offer { // later kernels say more
        quint32 major, minor, maxReadahead, flags;
    };
    const auto offered = arguments.record<Offer>();
    fuse_init_out out{};
    out.major = FUSE_KERNEL_VERSION;
    out.minor = 31; // the first version that virtual machines spoke
    // Tells only our version and leaves m_isMounted as it is: a kernel with a newer major one asks
    // again with ours.
    if (offered.major != out.major) return bytes(out);
    require(offered.minor >= out.minor, EPROTO);
    // Only what the guest offered may be switched on.
    out.flags = offered.flags & (FUSE_ASYNC_READ | FUSE_ATOMIC_O_TRUNC | FUSE_BIG_WRITES | FUSE_AUTO_INVAL_DATA |
                                 FUSE_DO_READDIRPLUS | FUSE_READDIRPLUS_AUTO | FUSE_PARALLEL_DIROPS | FUSE_MAX_PAGES);
    out.max_readahead = offered.maxReadahead;
    out.max_write = longestWrite;
    // 1048576 / 4096 = 256 pages, enough for the longest write.
    out.max_pages = longestWrite / 4096;
    out.time_gran = 1;
    m_isMounted = true;
    return bytes(out);
}

// Those that are there. The guest looks each up when it wants to know more: one whose drive is silent would hold up
// all.
QByteArray SharedFileSystem::list(quint64 place, qsizetype size, bool withAttributes) const {
    const Trees trees = this->trees();
    for (const auto& tree : trees) driveAnswers(tree->folder.path, std::chrono::seconds(0)); // all at once
    QByteArray listed;
    // The place is an index into the trees as they are now. If the second of three is absent, the
    // first carries off 1, and reading on from 1 skips to the third with off 3. A place past the
    // end gives an empty list, which tells the guest it is complete.
    for (; place < trees.size(); ++place) {
        const SharedFolder& folder = trees[place]->folder;
        if (!isThere(folder.path, std::chrono::seconds(1))) continue;
        const QByteArray name = folder.name.toUtf8();
        // Stops before anything of the entry is written, as a partial one would be unreadable; the
        // guest goes on from the last off it got.
        if (listed.size() + listedSize(name, withAttributes) > size) break;
        if (withAttributes) {
            // The node number stays 0, so the guest counts no lookup and owes no forget for it.
            fuse_entry_out entry{};
            entry.attr = attributesOfRoot(); // Windows believes them
            listed += bytes(entry);
        }
        // The type is the file type from the mode's upper bits: 0x4000 >> 12 = 4, a folder.
        // addToList fills in namelen.
        addToList(listed, name, {.ino = ~0ull, .off = place + 1, .namelen = 0, .type = S_IFDIR >> 12});
    }
    return listed;
}

} // namespace Platform
