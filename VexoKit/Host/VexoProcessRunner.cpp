#include "VexoKit/Host/VexoProcessRunner.h"
#include "Platform/Foundation/ChildProcess.h"
#include "VexoKit/Texts/VexoText.h"
#include <QStringDecoder>
#include <csignal>

VexoProcessError VexoProcessError::binaryNotFound(const QString& name) {
    return {Kind::binaryNotFound,
            vexoText(QStringLiteral("Required executable '") + name + QStringLiteral("' was not found."),
                     QStringLiteral("Gerekli '") + name + QStringLiteral("' aracı bulunamadı."))};
}

VexoProcessError VexoProcessError::nonZeroExit(qint32 code, const QString& stderr) {
    const QString text = stderr.trimmed();
    return {Kind::nonZeroExit, text.isEmpty() ? QStringLiteral("Process exited with code %1.").arg(code) : text};
}

VexoProcessError VexoProcessError::cancelled() {
    return {Kind::cancelled, vexoText(QStringLiteral("Operation cancelled."), QStringLiteral("İşlem iptal edildi."))};
}

namespace VexoProcessRunner {
namespace {

constexpr qsizetype tailLimit = 32 * 1024;

struct Capture {
    QByteArray& bytes;
    const bool all;
    const std::function<void(const QString&)>& listener;
    QStringDecoder decoder{QStringDecoder::Utf8}; // keeps a character that is split between two pieces

    void operator()(const QByteArray& piece) {
        bytes += piece;
        if (!all && bytes.size() > tailLimit) bytes = bytes.right(tailLimit);
        if (!listener) return;
        if (const QString text = decoder.decode(piece); !text.isEmpty()) listener(text);
    }
};

} // namespace

VexoProcessResult run(const QString& executable, const QStringList& arguments, const Options& options) {
    if (options.cancellation.stop_requested()) throw VexoProcessError::cancelled();
    VexoProcessResult result;
    Capture output{result.stdout, options.captureFullStdout, options.onOutput};
    Capture error{result.stderr, false, options.onOutput};
    Platform::ChildProcess child({.program = executable,
                                  .arguments = arguments,
                                  .workingDirectory = options.workingDirectory,
                                  .environment = options.environment,
                                  .output = {.handler = std::ref(output)},
                                  .error = {.handler = std::ref(error)},
                                  .signalWhenApplicationEnds = SIGTERM});
    {
        const std::stop_callback stop(options.cancellation, [&] { child.stop(); });
        result.exitCode = child.exit().result().code;
    }
    if (options.cancellation.stop_requested()) throw VexoProcessError::cancelled();
    return result;
}

} // namespace VexoProcessRunner
