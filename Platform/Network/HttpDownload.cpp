#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Preferences.h"
#include "Platform/Foundation/PromisedRoom.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Foundation/Writeback.h"
#include "Platform/Network/Http.h"
#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QDirIterator>
#include <QFile>
#include <QMutex>
#include <QThread>
#include <fcntl.h>
#include <sys/stat.h>

namespace Platform::Http {
namespace {

QString partPath(const QString& path) { return path + QStringLiteral(".part"); }

// Where a part came from, and how the server tells that version from others.
struct Origin {
    QUrl url;
    QString version;
    static void fields(auto& f) {
        f.required("url", &Origin::url);
        f.required("version", &Origin::version);
    }
};

// By the path of the whole file. They stand among the user's settings: guests may write beside the parts.
using Origins = QMap<QString, Origin>;
const QString originsKey = QStringLiteral("partialDownloads");

Origins origins() { return Preferences::get<Origins>(originsKey).value_or(Origins()); }

void changeOrigins(const std::function<void(Origins&)>& change) {
    static QMutex mutex;
    const QMutexLocker lock(&mutex);
    Origins changed = origins();
    change(changed);
    Preferences::set(originsKey, changed);
}

// Earlier versions kept them beside the parts, where a link may lead to what never ends. So they are looked for once.
void adoptEarlierParts(const QString& folder) {
    if (!Preferences::value(originsKey).isUndefined() || !isThere(folder)) return;
    changeOrigins([&](Origins& known) {
        const QString ending = QStringLiteral(".part.json");
        for (QDirIterator files(folder, {u'*' + ending}, QDir::Files); files.hasNext() && known.size() < 100;) {
            const QString path = files.next();
            const Descriptor file(
                ::open(QFile::encodeName(path).constData(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
            QByteArray bytes(64 << 10, Qt::Uninitialized);
            bytes.truncate(qMax<qsizetype>(0, ::read(file.get(), bytes.data(), size_t(bytes.size()))));
            try {
                known.insert(path.chopped(ending.size()), Json::read<Origin>(bytes));
                QFile::remove(path);
            } catch (const Json::Error&) { // it is somebody else's
            }
        }
    });
}

QString versionOf(const Head& head) {
    const QByteArray tag = head.headers.value("etag");
    return QString::fromLatin1(tag.startsWith('"') ? tag : head.headers.value("last-modified"));
}

struct Part {
    explicit Part(const QString& path) : file(path) {}
    QFile file;
    QString version; // of what the file holds
    std::optional<Writeback> writeback;
    PromisedRoom room;

    // On a full drive Qt empties no file whose buffer it can't write.
    bool open(QIODevice::OpenMode which) { return file.open(QIODevice::ReadWrite | QIODevice::Unbuffered | which); }
    // Guests may write in its folder too, where a link of that name would lead to another file.
    bool isInItsPlace() const {
        struct stat named {
        }, opened{};
        return ::lstat(QFile::encodeName(file.fileName()).constData(), &named) == 0 &&
               ::fstat(file.handle(), &opened) == 0 && named.st_ino == opened.st_ino && named.st_dev == opened.st_dev;
    }
    [[noreturn]] void fail() const { throw Files::Error(file); }
    void promiseRoom(qint64 bytes) { room = PromisedRoom(file.handle(), bytes); }
    void write(const QByteArray& bytes) {
        const qint64 position = file.pos();
        room.extend(file.handle(), bytes.size());
        if (file.write(bytes) != bytes.size()) {
            const Files::Error problem(file);
            const bool isFull = file.error() == QFile::NoError || file.error() == QFile::ResourceError;
            if (isFull) file.resize(0); // machines stand still while their drive is full
            throw problem;
        }
        room.wrote(bytes.size());
        if (!writeback) writeback.emplace(file.handle(), position);
        writeback->wrote(position, bytes.size());
    }
};
using SharedPart = std::shared_ptr<Part>; // a copy goes to each piece of work on other threads

// After a power cut a file may end in zeros that nobody sent, on ext4 in 32 MB of them. So the download goes on some
// way before its end, or from where this run has left it.
SharedPart openPart(const QString& path, const QUrl& url, std::optional<qint64> left) {
    constexpr qint64 onItsWayToTheDisk = 96 << 20;
    const auto part = std::make_shared<Part>(partPath(path));
    const Origin origin = origins().value(path);
    if (origin.url != url || !part->open(QIODevice::ExistingOnly) || !part->isInItsPlace()) return part;
    part->version = origin.version;
    const qint64 size = part->file.size();
    if (!part->file.seek(qBound(0, left.value_or(size - onItsWayToTheDisk), size))) part->fail();
    return part;
}

void startAnew(const SharedPart& part, const QString& path, const QUrl& url, const QString& version) {
    part->file.close();
    discardPartialDownload(path);
    if (!part->open(QIODevice::NewOnly)) part->fail();
    if (!version.isEmpty()) changeOrigins([&](Origins& known) { known.insert(path, {url, version}); });
}

void complete(const SharedPart& part, const QString& path) {
    if (!part->file.resize(part->file.pos())) part->fail();
    // Another computer may have begun the same file anew, in a folder that both have in the network.
    if (!part->isInItsPlace()) throw Files::Error(part->file.fileName(), systemError(EBUSY));
    part->file.close();
    if (part->file.error() != QFile::NoError) part->fail(); // some drives say only now that they had no room
    Files::moveOver(part->file.fileName(), path);
    changeOrigins([&](Origins& known) { known.remove(path); });
}

QCoro::Task<> receive(Request request, QString path, Progress progress) {
    const QUrl url = request.url;
    static QMap<QString, qint64> left; // how far this run has got with each
    const auto before = left.contains(path) ? std::optional(left.take(path)) : std::nullopt;
    const SharedPart part = co_await inBackground(openPart, path, url, before);
    qint64 received = part->file.pos(); // there is no file before the server has agreed
    auto kept = qScopeGuard([&] {
        if (part->file.isOpen() && part->file.error() == QFile::NoError) left.insert(path, received);
    });
    request.headers.insert("Accept-Encoding", "identity"); // a part of something packed is of no use
    Request whole = request;
    if (received > 0) {
        request.headers.insert("Range", "bytes=" + QByteArray::number(received) + '-');
        request.headers.insert("If-Range", part->version.toLatin1());
    }
    auto stream = co_await open(std::move(request));
    const QString version = versionOf(stream->head());
    const bool isOfAnother = stream->head().status == 206 && !version.isEmpty() && version != part->version;
    const bool isAllThere = stream->head().status == 416; // the part was all, or too much
    if (isOfAnother || isAllThere) stream = co_await open(std::move(whole));
    const Head head = stream->head();
    if (!head.ok())
        throw Error(Error::Kind::refused,
                    translated("The server %1 refuses the download (HTTP %2).").arg(head.url.host()).arg(head.status),
                    {}, head.status);
    // As a network does that wants a login first, and a mirror that has moved.
    if (head.headers.value("content-type").startsWith("text/html"))
        throw Error(Error::Kind::refused,
                    translated("The server %1 sends a web page in place of the file.").arg(head.url.host()));
    const bool goesOn = head.status == 206;
    if (goesOn && !head.headers.value("content-range").startsWith("bytes " + QByteArray::number(received) + '-'))
        throw Error(Error::Kind::refused,
                    translated("The server %1 sends another part than was asked for.").arg(head.url.host()));
    if (!goesOn || received == 0) {
        received = 0;
        co_await inBackground(startAnew, part, path, url, versionOf(head));
    }
    qint64 total = stream->expectedSize() < 0 ? -1 : received + stream->expectedSize();
    if (goesOn) total = qMax(total, head.headers.value("content-range").split('/').last().toLongLong());
    co_await inBackground(&Part::promiseRoom, part, qMax(stream->expectedSize(), 0));
    const auto lastReport = qScopeGuard([&] { progress(received, total); }); // also of one that breaks off
    for (QDeadlineTimer nextReport;;) {
        if (nextReport.hasExpired()) {
            progress(received, total);
            nextReport.setRemainingTime(20);
        }
        const QByteArray bytes = co_await stream->read();
        if (bytes.isEmpty()) break;
        co_await inBackground(&Part::write, part, bytes);
        received += bytes.size();
    }
    if (received < total) // some send less than they were asked for
        throw Error(Error::Kind::unreachable,
                    translated("The server %1 ended the transfer early.").arg(head.url.host()));
    kept.dismiss();
    co_await inBackground(complete, part, path);
}

// A fast line brings thousands of small pieces a second: they would keep the window's thread busy, and wait for it.
void onDownloadThread(std::function<void()> work) {
    static auto* const thread = new QThread;
    static auto* const context = [] {
        auto* made = new QObject;
        made->moveToThread(thread);
        thread->start();
        qAddPostRoutine([] {
            thread->quit();
            thread->wait();
        });
        return made;
    }();
    QMetaObject::invokeMethod(context, std::move(work), Qt::QueuedConnection);
}

} // namespace

QCoro::Task<> download(Request request, QString path, Progress progress) {
    // The other thread speaks through the main thread's queue: in order, and of its end last.
    struct Listener {
        Progress progress;
        Failure failure = {};
        Wakeup ended = {};
    } listener{std::move(progress)};
    const auto run = [](Request request, QString path, Listener* listener) -> QCoro::Task<> {
        const Progress report = [listener](qint64 received, qint64 total) {
            if (listener->progress) onMainThread([=] { listener->progress(received, total); });
        };
        listener->failure = co_await Failure::of(receive(request, path, report));
        onMainThread([listener] { listener->ended.wake(); });
    };
    onDownloadThread([=, &listener] { spawn(run(request, path, &listener)); });
    co_await listener.ended;
    if (listener.failure) listener.failure.rethrow();
}

void discardPartialDownload(const QString& path) {
    QFile::remove(partPath(path));
    changeOrigins([&](Origins& known) { known.remove(path); });
}

QList<PartialDownload> partialDownloads(const QString& usualFolder) {
    adoptEarlierParts(usualFolder);
    QList<PartialDownload> found;
    const Origins known = origins();
    for (const auto& [path, origin] : known.asKeyValueRange())
        if (isThere(partPath(path))) found.append({origin.url, path, QFileInfo(partPath(path)).size()});
    return found;
}

} // namespace Platform::Http
