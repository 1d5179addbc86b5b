#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/Log/VexoAppVersion.h"
#include "VexoKit/Log/VexoLogEntry.h"
#include <QLoggingCategory>

// An application's log: a file of JSON lines that rotates by size, without the secrets that a message may hold.
// Any thread may log, and none waits for the disk. Reading does wait, for the file and for what was logged before.
class VexoAppLogger {
public:
    using VersionProvider = std::function<VexoAppVersion()>; // asked for every entry, on the thread that logs

    struct Options {
        QString directory; // where the files live; by default the application's folder for logs
        qint64 maxFileBytes = 2 * 1024 * 1024;
        int maxRotatedFiles = 5;
        VersionProvider versionProvider = VexoAppVersion::current;
    };
    VexoAppLogger(const QString& appName, Options options);
    ~VexoAppLogger(); // after all entries are written
    static VexoAppLogger& shared(const QString& appName);

    void log(VexoLogLevel level, const QString& category, const QString& message);
    void debug(const QString& message, const QString& category) { log(VexoLogLevel::debug, category, message); }
    void info(const QString& message, const QString& category) { log(VexoLogLevel::info, category, message); }
    void warn(const QString& message, const QString& category) { log(VexoLogLevel::warn, category, message); }
    void error(const QString& message, const QString& category) { log(VexoLogLevel::error, category, message); }

    // The newest entries of the current file, newest first.
    QList<VexoLogEntry> recentEntries(int limit, VexoLogLevel minimumLevel = VexoLogLevel::debug);
    // The newest entries as people read them, oldest first.
    QString exportPlainText(int limit, VexoLogLevel minimumLevel = VexoLogLevel::debug);
    void revealInFinder(Platform::Desktop& desktop);
    void clear();

    static QString redactSecrets(const QString& text);

    const QString appName, directory, currentFile;
    const qint64 maxFileBytes;
    const int maxRotatedFiles;

private:
    QString rotatedFile(int number) const { return currentFile + u'.' + QString::number(number); }
    void append(const QByteArray& line) const;
    void rotateIfNeeded() const;

    const VersionProvider m_versionProvider;
    const QByteArray m_systemName;
    const QLoggingCategory m_system; // the desktop's own log, where one reads along
    Platform::SerialQueue m_files;   // every access to the files, in order
};
