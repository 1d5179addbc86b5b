/*
 * Reads the manifest of a plug-in package and brings the package's other files to the installed
 * plug-in. readPluginPackage finds plugin.json in a folder, a lone file or a ZIP, then limits its
 * size, parses and checks it. PluginFiles works apart from that: its constructor fills a staging
 * folder and lists what lies there besides the manifest, and moveIn puts those files in place.
 * moveIn deletes the staging folder, so it can run only once for an object.
 */
#include "VexoVMCore/Plugins/VMPluginPackage.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Guests/Bridge/FolderZip.h"
#include "VexoVMCore/Guests/DroppedFiles.h"
#include <QDirIterator>
#include <archive.h>
#include <archive_entry.h>

// Readers ask for one byte more, 1,048,577, so that mustBeReadable can tell a manifest of exactly
// this size from a longer one that was cut off.
constexpr qint64 largestManifest = 1 << 20;

// Until `take` says that it has enough.
static void eachFileInZip(const QString& path, const std::function<bool(archive*, const QString& name)>& take) {
    // Declared before the archive, so it is closed after it: libarchive reads from this descriptor
    // but doesn't own it.
    const Platform::Descriptor file = OwnFiles::open(Platform::GuestGround::Found(path).path(), O_RDONLY);
    const std::unique_ptr<archive, decltype(&archive_read_free)> zip(archive_read_new(), archive_read_free);
    archive_read_support_format_zip(zip.get());
    archive_entry* entry = nullptr;
    // What can't be opened as a ZIP yields no entries, so the caller sees the same as for a ZIP
    // without a match.
    if (archive_read_open_fd(zip.get(), file.get(), 1 << 16) == ARCHIVE_OK)
        while (archive_read_next_header(zip.get(), &entry) == ARCHIVE_OK)
            if (archive_entry_filetype(entry) != AE_IFDIR &&
                take(zip.get(), QString::fromUtf8(archive_entry_pathname(entry))))
                return;
}

// At the top of the archive, or in one folder there.
static bool isManifest(const QString& nameInZip) {
    // "plugin.json" and "demo/plugin.json" match, "a/b/plugin.json" doesn't.
    static const QRegularExpression place(QStringLiteral(R"(\A([^/]+/)?plugin\.json\z)"));
    return place.match(nameInZip).hasMatch();
}

static QByteArray manifestInZip(const QString& path) {
    std::optional<QByteArray> manifest;
    eachFileInZip(path, [&](archive* zip, const QString& name) {
        if (!isManifest(name)) return false;
        QByteArray bytes(largestManifest + 1, Qt::Uninitialized);
        const la_ssize_t size = archive_read_data(zip, bytes.data(), size_t(bytes.size()));
        // A negative size is a failed read: the search then goes on to the next entry that
        // matches.
        if (size >= 0) manifest = bytes.first(size);
        return size >= 0;
    });
    if (manifest) return *manifest;
    throw Platform::Files::Error(
        path, vexoText("The package holds no readable plugin.json.", "Pakette okunabilir bir plugin.json yok."));
}

PluginFiles::PluginFiles(const QString& package, const QString& installed)
    : m_installed(installed)
    , m_unpacked(installed + "/.unpacked-XXXXXX")
    , m_folder(m_unpacked.filePath("files")) {
    if (QFileInfo(package).isDir())
        DroppedFiles::copy(package, m_folder);
    else if (Platform::GuestGround::openFile(package)->peek(2) == "PK") // else it is a manifest alone
        FolderZip::unpack(Platform::GuestGround::Found(package).path(), m_folder, 256 << 20);
    if (!OwnFiles::exists(m_folder + "/plugin.json")) // all of it is in one folder
        for (const QFileInfo& folder : QDir(m_folder).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
            if (OwnFiles::exists(folder.filePath() + "/plugin.json")) m_folder = folder.filePath();
    // Runs after m_folder is final, because names are cut at its length. They keep their leading
    // slash, as in "/bin/tool", and so can be appended to either folder.
    QDirIterator all(m_folder, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (all.hasNext())
        if (const QString name = all.next().mid(m_folder.size()); name != "/plugin.json") m_names << name;
}

void PluginFiles::moveIn() {
    // Runs on an exception too. Files that were moved before it stay in the installed folder.
    const auto tidy = qScopeGuard([this] { m_unpacked.remove(); });
    for (const QString& name : std::as_const(m_names)) {
        Platform::Files::makeFolder(QFileInfo(m_installed + name).path());
        Platform::Files::moveOver(m_folder + name, m_installed + name);
    }
}

void mustBeReadable(const QString& path, const QByteArray& manifest) {
    if (manifest.size() > largestManifest)
        throw Platform::Files::Error(path,
                                     vexoText("plugin.json is larger than 1 MiB.", "plugin.json 1 MiB'den büyük."));
}

VMPluginManifest readPluginPackage(const QString& path) {
    const bool isThere = Platform::isThere(path);
    const QString place = isThere && QFileInfo(path).isDir() ? path + "/plugin.json" : path;
    if (!isThere || !QFileInfo(place).isFile())
        throw Platform::Files::Error(path, vexoText("No plugin.json was found.", "plugin.json bulunamadı."));
    const auto file = Platform::GuestGround::openFile(place);
    // peek leaves the two bytes in place, so read still starts at the beginning.
    const QByteArray bytes = file->peek(2) == "PK" ? manifestInZip(place) : file->read(largestManifest + 1);
    mustBeReadable(path, bytes);
    try {
        auto manifest = Json::read<VMPluginManifest>(bytes);
        // An empty address counts as none, and must be gone before check sees it.
        if (manifest.webUIURL.value_or(QString()).isEmpty()) manifest.webUIURL.reset();
        manifest.check();
        return manifest;
    } catch (const Platform::Error& error) {
        // Thrown again to name the package that the caller gave.
        throw Platform::Files::Error(path, error.text());
    }
}
