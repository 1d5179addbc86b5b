#pragma once
#include "Platform/Foundation/Error.h"
#include <QFuture>
#include <QList>
#include <QMap>
#include <QStringList>
#include <chrono>
#include <functional>
#include <memory>

namespace Platform {

// The one way to run another program. The child leads a process group of its own, has no terminal, and inherits no
// descriptor but its three and those passed on purpose. Debian's QProcess hands down whatever isn't marked.
class ChildProcess {
public:
    // The program could not be started.
    class Error : public Platform::Error {
    public:
        Error(const QString& program, int number);
        int number; // as in errno: ENOENT, EACCES …
    };

    struct Exit {
        int code = 0;   // 128 and the signal's number where a signal ended the child: never 0
        int signal = 0; // 0 where it ended by itself
        bool ok() const { return code == 0; }
    };

    // What a stream of the child is connected to.
    struct Stream {
        std::function<void(const QByteArray&)> handler = {}; // runs on the child's own thread, in order
        int descriptor = -1;                                 // stays the caller's
        // Neither: the null device.
    };

    struct Options {
        QString program; // its path
        QStringList arguments = {};
        QString workingDirectory = {};           // empty: this process's own
        QMap<QString, QString> environment = {}; // laid over this process's own
        int input = -1;                          // a descriptor; otherwise the null device
        Stream output = {};
        Stream error = {};
        QList<int> descriptors = {}; // the child finds them as 3, 4, …
        // Sent to the child when this process ends in whatever way, be it killed. SIGTERM lets a program close its
        // files, SIGKILL is certain.
        int signalWhenApplicationEnds = 0;
        // Whoever ends a session or a service sends SIGTERM, or SIGHUP, to all of its processes at once. Such a child
        // takes no notice, so that this process may end it in its own time; stop() sends it SIGINT.
        bool endsOnlyByUs = false;
    };

    explicit ChildProcess(const Options& options); // throws Error

    // Starts a program that is on its own from then on, such as another application.
    static void startDetached(const QString& program, const QStringList& arguments = {}); // throws Error

    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess(); // stops it, without waiting; no handler runs afterwards

    qint64 pid() const;
    bool isRunning() const;

    // Await it on the main thread; elsewhere result() waits. All output of the child was handled before it is there.
    QFuture<Exit> exit() const;

    // Asks the child and all of its group to end. Kills what is left of them once the child has ended or the grace is
    // over. Returns at once.
    void stop(std::chrono::milliseconds grace = std::chrono::seconds(3));

    // Sends a signal to the child alone; false once it has ended.
    bool signal(int number);

private:
    struct State;
    const std::shared_ptr<State> m_state;
};

} // namespace Platform
