/*
 * Starts a program, collects what it writes and waits for its end, and builds the errors that
 * callers report. run() hands each stream to a Capture of its own, which keeps the tail and passes
 * decoded text to the listener; input goes in through a file held in memory. Cancelling throws
 * away the result, while an interruption ends the program and still returns what it wrote.
 */
#include "VexoKit/Host/VexoProcessRunner.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "VexoKit/Texts/VexoText.h"
#include <QStringDecoder>
#include <csignal>
#include <sys/mman.h>

VexoProcessError VexoProcessError::binaryNotFound(const QString& name) {
    return {Kind::binaryNotFound,
            vexoText("Required executable '{0}' was not found.", "Gerekli '{0}' aracı bulunamadı.", {name})};
}

// The tool's own last words are preferred; the exit code is named only when there are none.
VexoProcessError VexoProcessError::nonZeroExit(qint32 code, const QString& said) {
    const QString text = Platform::lastWords(said);
    return {Kind::nonZeroExit,
            text.isEmpty() ? vexoText("Process exited with code {0}.", "İşlem {0} koduyla sonlandı.", {code}) : text};
}

VexoProcessError VexoProcessError::cancelled() {
    return {Kind::cancelled, vexoText("Operation cancelled.", "İşlem iptal edildi.")};
}

namespace VexoProcessRunner {
namespace {

struct Capture {
    QByteArray& bytes;
    const qsizetype limit;
    const std::function<void(const QString&)>& listener;
    QStringDecoder decoder{QStringDecoder::Utf8}; // keeps a character that is split between two pieces
    bool wasCut = false;

    void operator()(const QByteArray& piece) {
        bytes += piece;
        // With a limit of 32768, 32000 bytes kept and a new piece of 1000 make 33000, so the
        // oldest 232 go.
        if (bytes.size() > limit) {
            bytes = bytes.right(limit);
            wasCut = true;
        }
        if (!listener) return;
        if (const QString text = decoder.decode(piece); !text.isEmpty()) listener(text);
    }

    // What is left of a line may be the rest of a secret, which nobody would know any more to mask it.
    void dropPartOfLine() {
        if (const qsizetype end = bytes.indexOf('\n'); wasCut && end < 4096) bytes.remove(0, end + 1);
    }
};

Platform::Descriptor fileInMemory(const QByteArray& bytes) {
    if (bytes.isEmpty()) return {};
    Platform::Descriptor file(::memfd_create("input", MFD_CLOEXEC));
    // Writing at offset 0 with pwrite leaves the file position at the start, where the program
    // begins to read.
    if (!file || ::pwrite(file.get(), bytes.constData(), size_t(bytes.size()), 0) != bytes.size())
        throw Platform::Error(Platform::systemError());
    return file;
}

} // namespace

VexoProcessResult run(const QString& executable, const QStringList& arguments, const Options& options) {
    if (options.cancellation.stop_requested()) throw VexoProcessError::cancelled();
    VexoProcessResult result;
    const Platform::Descriptor input = fileInMemory(options.input);
    const qsizetype kept = options.captureFullStdout ? std::numeric_limits<qsizetype>::max() : options.keptStdout;
    // The captures write straight into result, and the child gets them by std::ref, so that the
    // wasCut read below is the one its handlers set.
    Capture output{result.stdout, kept, options.onOutput};
    Capture error{result.stderr, keptByDefault, options.onOutput};
    Platform::ChildProcess child({.program = executable,
                                  .arguments = arguments,
                                  .workingDirectory = options.workingDirectory,
                                  .environment = options.environment,
                                  .input = input.get(),
                                  .output = {.handler = std::ref(output)},
                                  .error = {.handler = std::ref(error)},
                                  .signalWhenApplicationEnds = SIGTERM});
    {
        const auto stop = [&] { child.stop(); };
        // A stop requested before this line runs the callback at once, so none is lost between the
        // check above and here. Leaving the block unregisters both and waits for one still running
        // on another thread, so child isn't touched by them after that.
        const std::stop_callback cancelled(options.cancellation, stop), interrupted(options.interruption, stop);
        result.exitCode = child.exit().result().code;
    }
    if (options.cancellation.stop_requested()) throw VexoProcessError::cancelled();
    output.dropPartOfLine();
    error.dropPartOfLine();
    result.stdoutWasCut = output.wasCut;
    return result;
}

} // namespace VexoProcessRunner
