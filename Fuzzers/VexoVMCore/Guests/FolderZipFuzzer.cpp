/*
 * Unpacks each input as a zip archive inside a temporary folder, then looks at what has appeared
 * on the disk.
 */
#include "Fuzzers/Support/Packed.h"
#include "VexoVMCore/Guests/Bridge/FolderZip.h"

QList<QByteArray> Fuzzer::seeds() {
    const QList<std::pair<QByteArray, QByteArray>> files{
        {"a/", ""}, {"a/./b", "text"}, {"c\\.d", QByteArray(900, 'x')}};
    return {packed("zip", files), packed("zip", files, "compression=store,zip64"), packed("zip", {})};
}

void Fuzzer::feed(const QByteArray& input) {
    const QTemporaryDir folder;
    // Runs when unpack throws as well, and before the folder is removed. The two names allowed are
    // "upload" and "unpacked".
    const auto check = qScopeGuard([&] {
        demand(namesIn(folder.path()).size() <= 2, "nothing is made beside the folder");
        for (QDirIterator made(folder.path(), QDir::AllEntries | QDir::Hidden | QDir::System,
                               QDirIterator::Subdirectories);
             made.hasNext();)
            demand(!made.nextFileInfo().isSymLink(), "no link is made");
    });
    FolderZip::unpack(written(folder, "upload", input), folder.filePath("unpacked"), 1 << 16);
}
