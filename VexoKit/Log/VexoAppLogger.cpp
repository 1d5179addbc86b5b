/*
 * Builds each entry on the thread that logs, sends a copy to the desktop's log, and leaves the
 * file to a serial queue. Writing, rotating, reading and clearing all pass through that queue, so
 * none of them meets a file that another is halfway through changing. Secrets are masked before
 * the entry is passed on, so both logs get the same masked message. Entries lie one to a line,
 * oldest first, which is what lets recentEntries walk back from the end.
 */
#include "VexoKit/Log/VexoAppLogger.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/Terminal.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include <QRegularExpression>
#include <cstdlib>

using namespace Platform;

// "Vexo VM" gives "vexo-vm", used both for the file's name and for the name in the desktop's log.
static QString slug(const QString& appName) { return appName.toLower().replace(u' ', u'-'); }

// The limits are raised to at least 4096 bytes and one rotated file, which rotateIfNeeded counts
// on. QLoggingCategory keeps the pointer to its name without copying the text, so m_systemName
// must be declared before m_system and live as long.
VexoAppLogger::VexoAppLogger(const QString& appName, Options options)
    : appName(appName)
    , directory(options.directory.isEmpty()
                    ? Files::applicationSupport() + QStringLiteral("/PellandOn/%1/logs").arg(appName)
                    : options.directory)
    , currentFile(directory + u'/' + slug(appName) + QStringLiteral(".log"))
    , maxFileBytes(std::max<qint64>(options.maxFileBytes, 4096))
    , maxRotatedFiles(std::max(options.maxRotatedFiles, 1))
    , m_versionProvider(std::move(options.versionProvider))
    , m_systemName(vexoIdentifier(slug(appName)).toUtf8())
    , m_system(m_systemName.constData(), QtInfoMsg)
    , m_files(QStringLiteral("log")) {}

// Members go in reverse order of declaration. m_files is the last one, so the queue ends while the
// paths and limits that its jobs use still exist.
VexoAppLogger::~VexoAppLogger() = default;

VexoAppLogger& VexoAppLogger::shared(const QString& appName) {
    struct Registry {
        std::mutex mutex;
        QHash<QString, VexoAppLogger*> loggers; // they live as long as the process
    };
    // One logger for each name means one queue for each set of files; two queues on the same files
    // could rotate them under each other. The registry is never deleted, so loggers stay usable
    // while static objects are being destroyed. At a normal exit an empty job is run through each
    // queue, which returns once the entries before it are done.
    static Registry* const registry = [] {
        static auto* made = new Registry;
        std::atexit([] {
            for (auto* logger : std::as_const(made->loggers)) logger->m_files.sync([] {});
        });
        return made;
    }();
    const std::lock_guard lock(registry->mutex);
    auto*& logger = registry->loggers[appName];
    if (!logger) logger = new VexoAppLogger(appName, {});
    return *logger;
}

QString VexoAppLogger::redactSecrets(const QString& text) {
    // The order matters. "token: Bearer abcdefgh123" first becomes "token: Bearer [REDACTED]", and
    // the last rule then masks the word "Bearer" too. Were the last rule first, it would take
    // "Bearer" for the value, and the bearer rule would no longer find what follows. In the last
    // rule each form of value puts its opening quote into group 2, and the closing quote isn't
    // matched, so password="a b" becomes password="[REDACTED]".
    static const std::pair<QRegularExpression, QString> rules[] = {
        {QRegularExpression(QStringLiteral(R"((?i)(bearer\s+)[A-Za-z0-9._~+/=\-]{8,})")),
         QStringLiteral("\\1[REDACTED]")},
        {QRegularExpression(QStringLiteral(R"(\bsk-[A-Za-z0-9_\-]{10,}\b)")), QStringLiteral("[REDACTED_KEY]")},
        {QRegularExpression(QStringLiteral(R"(\bAIza[A-Za-z0-9_\-]{16,}\b)")), QStringLiteral("[REDACTED_KEY]")},
        // The name may be quoted, and so may the value: in JSON, in a command line, in JSON within a text.
        {QRegularExpression(
             QStringLiteral(R"((?is)((?:api[_-]?key|token|secret|password)\\*["']?\s*[=:]\s*))"
                            R"((?|(\\+")(?:(?!\\").)*+|(")(?:[^"\\]++|\\.)*+|(')(?:[^'\\]++|\\.)*+|()[^\s,;"']+))")),
         QStringLiteral("\\1\\2[REDACTED]")},
    };
    QString masked = text;
    for (const auto& [pattern, replacement] : rules) masked.replace(pattern, replacement);
    return masked;
}

void VexoAppLogger::log(VexoLogLevel level, const QString& category, const QString& message) {
    // Version, id and time are taken here and not in the queued job, so they tell of the moment of
    // logging even when the disk lags behind.
    const VexoAppVersion version = m_versionProvider();
    const VexoLogEntry entry{.id = QUuid::createUuid().toString(QUuid::WithoutBraces).toUpper(),
                             .timestamp = QDateTime::currentDateTimeUtc().toString(Qt::ISODateWithMs),
                             .level = level,
                             .category = category,
                             // People read the file itself too, also whoever is sent it.
                             .message = redactSecrets(Terminal::visible(vexoTextInEnglish(message))),
                             .version = version.shortVersion,
                             .build = version.buildNumber};

    const QString line = QStringLiteral("[%1] %2").arg(category, entry.message);
    switch (level) {
    case VexoLogLevel::debug: qCDebug(m_system).noquote() << line; break;
    case VexoLogLevel::info: qCInfo(m_system).noquote() << line; break;
    // Both go out as critical in the desktop's log; the file still tells them apart by the entry's
    // level.
    case VexoLogLevel::warn:
    case VexoLogLevel::error: qCCritical(m_system).noquote() << line; break;
    }

    // The job holds the finished bytes but only a pointer to the logger, which must therefore
    // outlive it. Compact JSON with a single newline at its end keeps the entry on one line.
    m_files.async([this, bytes = Json::write(entry, {.pretty = false}).trimmed() + '\n'] {
        try {
            Files::makePrivateFolder(directory); // messages name machines, files and people
            // The size is checked before the entry is added, so a file may pass the limit by its
            // last line; the next entry then starts a new file.
            rotateIfNeeded();
            append(bytes);
        } catch (const std::exception& error) {
            Terminal::complain(QStringLiteral("[VexoAppLogger:%1] write failed: %2").arg(appName, errorText(error)));
        }
    });
}

void VexoAppLogger::append(const QByteArray& line) const {
    QFile file(currentFile);
    // Without a buffer, a full disk shows in the result of write itself and not first when the
    // file is closed.
    if (!file.open(QIODevice::Append | QIODevice::Unbuffered, Files::privateFile)) throw Files::Error(file);
    const qint64 size = file.size();
    if (file.write(line) == line.size()) return;
    // The error is taken down before resize, which could replace it with its own.
    const Files::Error problem(file);
    file.resize(size); // half a line would spoil the next one
    throw problem;
}

void VexoAppLogger::rotateIfNeeded() const {
    // A file that doesn't exist yet has size 0 and stays out of this.
    if (QFileInfo(currentFile).size() < maxFileBytes) return;
    // QFile::rename won't replace an existing file, so the oldest goes first and the others move
    // up from the highest number down. With five files, .5 is removed, .4 becomes .5 and so on to
    // .1, which leaves .1 free for the current file.
    QFile::remove(rotatedFile(maxRotatedFiles));
    for (int number = maxRotatedFiles - 1; number >= 1; --number)
        QFile::rename(rotatedFile(number), rotatedFile(number + 1));
    QFile::rename(currentFile, rotatedFile(1));
}

QList<VexoLogEntry> VexoAppLogger::recentEntries(int limit, VexoLogLevel minimumLevel) {
    QByteArray bytes;
    // Only the reading holds up the queue; the parsing comes after it. A file that can't be opened
    // leaves no bytes and gives an empty list.
    m_files.sync([&] {
        QFile file(currentFile);
        if (file.open(QIODevice::ReadOnly)) bytes = file.readAll();
    });
    QList<VexoLogEntry> entries;
    // For "a\nb\n" the first round finds the empty piece after the last newline, which is no
    // entry, then come "b" and "a", and end drops to -1. Only entries that reach minimumLevel
    // count towards the limit, so a rare level may take the walk through the whole file.
    for (qsizetype end = bytes.size(); end > 0 && entries.size() < limit;) {
        const qsizetype start = bytes.lastIndexOf('\n', end - 1) + 1;
        const QByteArray line = bytes.sliced(start, end - start);
        end = start - 1;
        try {
            // A torn character costs itself, not the entry.
            auto entry = Json::read<VexoLogEntry>(QString::fromUtf8(line).toUtf8());
            if (entry.level >= minimumLevel) entries.append(std::move(entry));
        } catch (const Json::Error&) {
        }
    }
    return entries;
}

QString VexoAppLogger::exportPlainText(int limit, VexoLogLevel minimumLevel) {
    QStringList lines;
    // Prepending turns the newest-first list round. The values go into arg in a single call, so a
    // "%1" within a message stays as it is.
    for (const auto& entry : recentEntries(limit, minimumLevel))
        lines.prepend(QStringLiteral("[%1] [%2] [v%3#%4] [%5] %6")
                          .arg(entry.timestamp, label(entry.level), entry.version, entry.build, entry.category,
                               Terminal::message(entry.message)));
    return lines.join(u'\n');
}

void VexoAppLogger::revealInFinder(Desktop& desktop) {
    // Before the first entry there may be no folder, and then there would be nothing to show.
    QDir().mkpath(directory);
    desktop.reveal(QFileInfo::exists(currentFile) ? currentFile : directory);
}

void VexoAppLogger::clear() {
    // Entries queued before this call are written first and then removed with the rest; later ones
    // start a new file.
    m_files.sync([&] {
        QFile::remove(currentFile);
        for (int number = 1; number <= maxRotatedFiles; ++number) QFile::remove(rotatedFile(number));
    });
}
