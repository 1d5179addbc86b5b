#pragma once
#include "Platform/Foundation/Error.h"
#include <QMap>
#include <QStringList>
#include <functional>
#include <stop_token>

struct VexoProcessResult {
    qint32 exitCode = 0; // 128 and the signal's number where a signal ended the program
    QByteArray stdout;   // its end, unless all was asked for
    QByteArray stderr;   // the last 32 KiB
    bool stdoutWasCut = false;
    QString stdoutString() const { return QString::fromUtf8(stdout); }
    QString stderrString() const { return QString::fromUtf8(stderr); }
};

class VexoProcessError : public Platform::Error {
public:
    enum class Kind { binaryNotFound, nonZeroExit, cancelled };
    static VexoProcessError binaryNotFound(const QString& name);
    static VexoProcessError nonZeroExit(qint32 code, const QString& said);
    static VexoProcessError cancelled();
    const Kind kind;

private:
    VexoProcessError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};

// Stops a run from another thread. Copies stand for the same cancellation.
class VexoProcessCancellation {
public:
    void cancel() { m_source.request_stop(); }
    bool isCancelled() const { return m_source.stop_requested(); }
    operator std::stop_token() const { return m_source.get_token(); }

private:
    std::stop_source m_source;
};

// Runs short-lived tools to their end.
namespace VexoProcessRunner {

inline constexpr qsizetype keptByDefault = 32 * 1024;

struct Options {
    QString workingDirectory = {};           // empty: this process's own
    QMap<QString, QString> environment = {}; // laid over this process's own
    QByteArray input = {};                   // what the program reads; it touches no disk
    qsizetype keptStdout = keptByDefault;
    bool captureFullStdout = false;
    std::stop_token cancellation = {};
    std::stop_token interruption = {}; // ends the program too, but what it wrote until then is its result
    std::function<void(const QString&)> onOutput = {}; // both streams as they come, on a thread of the run's own
};

// Waits for the program, so never on the main thread. An exit code other than 0 is a result like any other. Throws
// Platform::ChildProcess::Error when the program can't be started, and VexoProcessError when the run was cancelled.
VexoProcessResult run(const QString& executable, const QStringList& arguments, const Options& options = {});

} // namespace VexoProcessRunner
