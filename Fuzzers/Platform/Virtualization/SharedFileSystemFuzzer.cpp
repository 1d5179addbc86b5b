/*
 * Plays a guest that sends file requests to SharedFileSystem, and checks that it can neither read
 * nor change what it shouldn't. Each input runs against a new host folder with a writable share, a
 * read-only share and a "secret" that isn't shared. The fixed steps in "opening" come first, so
 * that an input can use known node and handle numbers at once. After each step the reply is
 * checked for size and for leaks, and at the end the state of the protected files is compared with
 * that from the start.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "Platform/Virtualization/SharedFolders/SharedFileSystem.h"
#include "Tests/Support/Bytes.h"
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

namespace {

// An input is a row of these, each followed by its arguments.
struct Step {
    // Single bytes leave no padding, so any four bytes of input make a valid step. The room for a
    // reply counts in units of 8 bytes, and size is the length of the arguments that follow.
    quint8 operation, node, room, size;
};

// Grants the largest room, 255 * 8 = 2040 bytes. The arguments may have at most 255 bytes, or
// their size would wrap around.
QByteArray step(fuse_opcode operation, quint8 node, const QByteArray& arguments = {}) {
    return bytesOf(Step{quint8(operation), node, 255, quint8(arguments.size())}) + arguments;
}
QByteArray name(const char* text) { return QByteArray(text) + '\0'; }

// What the guest knows, and has open, when its input begins: eight numbers of each folder.
enum Node : quint8 {
    // These depend on the order of the lookups in "opening": within the writable share its root
    // comes first, then a, b and c. So "next" is the number that the first node made by a seed
    // will get.
    root = FUSE_ROOT_ID,
    writable = 9,
    writableFile,
    linkToFolder,
    linkToFile,
    next,
    fixed = 17,
    fixedFile
};
// Spreads one byte over the share (bits 40 and up) and the number within it: 10 gives 1 << 40 | 2,
// and 17 gives 2 << 40 | 1. Only 32 values differ, so random bytes often hit a node that exists.
constexpr quint64 numberOf(quint8 node) { return quint64(node / 8 % 4) << 40 | node % 8; }
// Handles follow the same scheme but are counted apart from nodes. "opening" opens the file a and
// then the list in the writable share, which makes them 1 and 2 there, and leaves 3 for what a
// seed opens next.
const quint64 writableHandle = numberOf(9), listHandle = numberOf(10), nextHandle = numberOf(11),
              fixedHandle = numberOf(17);
const QByteArray opening = step(FUSE_LOOKUP, root, name("open")) + step(FUSE_LOOKUP, root, name("fixed")) +
                           step(FUSE_LOOKUP, writable, name("a")) + step(FUSE_LOOKUP, fixed, name("a")) +
                           step(FUSE_LOOKUP, writable, name("b")) + step(FUSE_LOOKUP, writable, name("c")) +
                           step(FUSE_OPEN, writableFile, bytesOf(fuse_open_in{.flags = O_RDWR})) +
                           step(FUSE_OPEN, fixedFile, bytesOf(fuse_open_in{})) + step(FUSE_OPENDIR, writable);

// All but the time of the last reading.
QByteArray stateOfWhatIsProtected(const QTemporaryDir& host) {
    QByteArray state;
    for (const char* path : {".", "fixed", "fixed/a", "secret", "secret/a"}) {
        // Zeroed for each path, so a file that has vanished gives zeros, which differ from its
        // earlier state.
        struct stat status {};
        ::lstat(QFile::encodeName(host.filePath(path)).constData(), &status);
        state +=
            bytesOf(status.st_ino, status.st_mode, status.st_nlink, status.st_size, status.st_mtim, status.st_ctim);
    }
    return state;
}

// A guest may take away its folders' permissions, and give them names that Qt can't spell.
void removeGuestsFolder(const std::filesystem::path& folder) {
    // Must come first: without these rights the folder can be neither listed nor emptied.
    permissions(folder, std::filesystem::perms::owner_all);
    // The status is that of a link itself, so a link to a folder isn't followed out of the share.
    for (const auto& inner : std::filesystem::directory_iterator(folder))
        if (is_directory(inner.symlink_status())) removeGuestsFolder(inner);
    remove_all(folder);
}

} // namespace

QList<QByteArray> Fuzzer::seeds() {
    const fuse_setattr_in everything{.valid = FATTR_MODE | FATTR_SIZE | FATTR_MTIME | FATTR_ATIME, .mode = 0700};
    const fuse_setattr_in ofHandle{
        .valid = FATTR_FH | FATTR_UID | FATTR_MODE | FATTR_SIZE, .fh = writableHandle, .mode = 0600, .uid = 1000};
    const fuse_setattr_in ofFixedHandle{.valid = FATTR_FH | FATTR_MODE, .fh = fixedHandle};
    const fuse_read_in reading{.fh = fixedHandle, .size = 100}, listing{.fh = listHandle, .size = 1000};
    // Each seed starts from a new folder, so "next" and nextHandle are free again. Some go for
    // awkward states: a file is asked about after its name is gone while its handle is still open,
    // a folder is removed after files were moved and linked into it, and a lookup goes through a
    // new link to the secret.
    return {step(FUSE_INIT, 0, bytesOf(7, 36, 0, -1)) + step(FUSE_STATFS, root) + step(FUSE_STATFS, fixed) +
                step(FUSE_DESTROY, 0),
            step(FUSE_SETATTR, writableFile, bytesOf(everything)) + step(FUSE_SETATTR, writableFile, bytesOf(ofHandle)),
            step(FUSE_SETATTR, fixedFile, bytesOf(ofFixedHandle)),
            step(FUSE_READ, fixed, bytesOf(reading)) + step(FUSE_READLINK, linkToFile) +
                step(FUSE_LSEEK, fixed, bytesOf(fuse_lseek_in{.fh = fixedHandle, .whence = SEEK_HOLE})),
            step(FUSE_READDIR, writable, bytesOf(listing)) + step(FUSE_READDIRPLUS, writable, bytesOf(listing)) +
                step(FUSE_READDIRPLUS, root, bytesOf(listing)),
            step(FUSE_CREATE, writable, bytesOf(fuse_create_in{.flags = O_RDWR, .mode = 0600}) + name("d")) +
                step(FUSE_WRITE, writable, bytesOf(fuse_write_in{.fh = nextHandle, .size = 4}) + "text") +
                step(FUSE_FALLOCATE, writable, bytesOf(fuse_fallocate_in{.fh = nextHandle, .length = 100})) +
                step(FUSE_FSYNC, writable, bytesOf(fuse_fsync_in{.fh = nextHandle})) +
                step(FUSE_UNLINK, writable, name("d")) + step(FUSE_GETATTR, next, bytesOf(fuse_getattr_in{})) +
                step(FUSE_RELEASE, writable, bytesOf(fuse_release_in{.fh = nextHandle})),
            step(FUSE_MKDIR, writable, bytesOf(fuse_mkdir_in{.mode = 0700}) + name("d")) +
                step(FUSE_RENAME, writable, bytesOf(fuse_rename_in{numberOf(next)}) + name("a") + name("e")) +
                step(FUSE_LINK, next, bytesOf(fuse_link_in{numberOf(writableFile)}) + name("f")) +
                step(FUSE_RENAME2, writable,
                     bytesOf(fuse_rename2_in{.newdir = numberOf(writable)}) + name("d") + name("g")) +
                step(FUSE_RMDIR, writable, name("g")) + step(FUSE_FORGET, next, bytesOf(fuse_forget_in{1})),
            step(FUSE_SYMLINK, writable, name("d") + name("../secret")) + step(FUSE_LOOKUP, next, name("a")) +
                step(FUSE_MKNOD, writable, bytesOf(fuse_mknod_in{.mode = S_IFIFO | 0600}) + name("e")) +
                step(FUSE_BATCH_FORGET, 0,
                     bytesOf(fuse_batch_forget_in{.count = 1}, fuse_forget_one{numberOf(writable), 1}))};
}

void Fuzzer::feed(const QByteArray& input) {
    const QTemporaryDir host;
    // The secret file holds the host folder's own path. One search of each reply thus finds both a
    // read of the secret and a path of the host that slips out.
    for (const QString folder : {"open", "fixed", "secret"}) {
        Platform::Files::makeFolder(host.filePath(folder));
        written(host, folder + "/a", folder == "secret" ? host.path().toUtf8() : "text");
    }
    // Links that lead out of the share are there from the start, so an input needn't make one
    // first.
    QFile::link("../secret", host.filePath("open/b"));
    QFile::link("../secret/a", host.filePath("open/c"));
    const QByteArray before = stateOfWhatIsProtected(host);

    Platform::SharedFileSystem files;
    files.setFolders({{"open", host.filePath("open"), false}, {"fixed", host.filePath("fixed"), true}});
    QBuffer steps;
    steps.setData(opening + input);
    steps.open(QIODevice::ReadOnly);
    // Ends when fewer than four bytes are left. Arguments cut short by the end of the input are
    // passed on as they are.
    for (Step asked; steps.read(reinterpret_cast<char*>(&asked), sizeof asked) == sizeof asked;) {
        // The remainder keeps random bytes near the operations that exist: 65 becomes 1, a lookup.
        const fuse_in_header header{.opcode = asked.operation % 64u, .nodeid = numberOf(asked.node)};
        const QByteArray reply = files.answer(bytesOf(header) + steps.read(asked.size), asked.room * 8);
        demand(reply.size() <= asked.room * 8, "a reply fits its room");
        demand(!reply.contains(host.path().toUtf8()), "what isn't shared isn't read");
    }
    demand(stateOfWhatIsProtected(host) == before, "what is read-only, or isn't shared, stays as it is");
    // Only this folder can be changed by the guest. The rest is left to QTemporaryDir.
    removeGuestsFolder(host.filePath("open").toStdString());
}
