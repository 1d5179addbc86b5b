/*
 * Starts a program with chosen descriptors and follows it to its end. The constructor prepares all
 * the child needs, has one lasting thread fork it, and learns through a status pipe whether exec
 * worked. From then on a detached thread runs State::watch(), which hands output to the handlers,
 * kills the group when its grace is over, reaps the child and finishes the future. That thread
 * shares State with the ChildProcess, so it can outlast it. stop() only sends signals, sets a
 * deadline and wakes the thread.
 */
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Clock.h"
#include "Platform/Foundation/Descriptor.h"
#include <QFile>
#include <QProcessEnvironment>
#include <QPromise>
#include <QThreadPool>
#include <csignal>
#include <fcntl.h>
#include <future>
#include <linux/close_range.h>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

namespace Platform {
namespace {

Descriptor opened(const QString& program, int descriptor) {
    if (descriptor < 0) throw ChildProcess::Error(program, errno);
    return Descriptor(descriptor);
}

struct Pipe {
    explicit Pipe(const QString& program) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw ChildProcess::Error(program, errno);
        read = Descriptor(ends[0]);
        write = Descriptor(ends[1]);
    }
    Descriptor read, write;
};

// A list of C strings for exec.
class Strings {
public:
    void append(const QString& text) { m_texts.append(QFile::encodeName(text)); }
    char** get() {
        m_pointers.clear();
        // The pointers lead into m_texts, so they are collected after the last append, and this
        // object must live until the child has called exec.
        for (QByteArray& text : m_texts) m_pointers.append(text.data());
        m_pointers.append(nullptr);
        return m_pointers.data();
    }

private:
    QList<QByteArray> m_texts;
    QList<char*> m_pointers;
};

// All that the child needs until it becomes the program: till then it works in this process's memory, and may neither
// ask for more nor change any.
struct Launch {
    const char* program;
    char** arguments;
    char** environment;
    const char* workingDirectory;
    const int* descriptors; // sources of 0, 1, 2, 3, …, all above the targets
    int count;
    int status;
    int deathSignal;
    bool endsOnlyByUs;
    pid_t parent;
};

// Not inlined: what it keeps on the stack lies apart from what the caller goes on with.
[[noreturn, gnu::noinline]] void becomeProgram(const Launch& launch) {
    ::setsid();
    if (launch.deathSignal) {
        ::prctl(PR_SET_PDEATHSIG, launch.deathSignal);
        if (::getppid() != launch.parent) ::_exit(127); // it ended before the line above
    }
    // Exec resets handled signals but leaves ignored ones ignored, so what this process ignores
    // would stay ignored in the program.
    for (int number = 1; number < NSIG; ++number) ::signal(number, SIG_DFL);
    sigset_t blocked; // and not ignored: a program that handles them would hear them again
    ::sigemptyset(&blocked);
    // The mask outlives exec. SIGINT stays open, as it is the signal with which stop() ends such a
    // child.
    if (launch.endsOnlyByUs)
        for (const int number : {SIGTERM, SIGHUP}) ::sigaddset(&blocked, number);
    ::sigprocmask(SIG_SETMASK, &blocked, nullptr);
    // After a failure the remaining steps are skipped, so errno still tells of the step that
    // failed.
    bool ready = !launch.workingDirectory || ::chdir(launch.workingDirectory) == 0;
    // The sources lie at count or above, so no dup2 overwrites one that is still to be copied. The
    // copies lose the close-on-exec mark and so reach the program.
    for (int target = 0; ready && target < launch.count; ++target)
        ready = ::dup2(launch.descriptors[target], target) == target;
    // This only marks the descriptors: the status pipe must stay open in case execve fails, and
    // closes by itself if it succeeds.
    ready = ready && ::close_range(unsigned(launch.count), ~0u, CLOSE_RANGE_CLOEXEC) == 0;
    if (ready) ::execve(launch.program, launch.arguments, launch.environment);
    // Execve returns only on failure. The parent reads this number from the pipe and throws it as
    // Error.
    const int problem = errno;
    [[maybe_unused]] const auto written = ::write(launch.status, &problem, sizeof problem);
    ::_exit(127);
}

// The signal for a parent's end is sent when the thread that forked ends. So one thread that never ends forks all. It
// copies nothing: with a studio's memory, that would cost more than most programs that it starts.
pid_t forkOnLastingThread(const Launch& launch) {
    // The pool is never deleted and its thread never expires; if the thread ended, children with a
    // death signal would get it while the application still runs.
    static QThreadPool* pool = [] {
        auto* made = new QThreadPool;
        made->setMaxThreadCount(1);
        made->setExpiryTimeout(-1);
        return made;
    }();
    std::promise<pid_t> promise;
    pool->start([&] {
        sigset_t all, before;
        ::sigfillset(&all);
        ::pthread_sigmask(SIG_SETMASK, &all, &before); // no handler of ours runs in the child
        // The thread stands still until the child has called exec or _exit, and the caller waits
        // for the promise, so everything that launch points to stays valid.
        const pid_t pid = ::vfork();
        if (pid == 0) becomeProgram(launch);
        // Saved before the next call can change errno. A failure travels as a negative number:
        // EAGAIN, 11, arrives as -11.
        const int problem = errno;
        ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
        promise.set_value(pid > 0 ? pid : -problem);
    });
    return promise.get_future().get();
}

} // namespace

ChildProcess::Error::Error(const QString& program, int number)
    : Platform::Error(program + QStringLiteral(": ") + systemError(number))
    , number(number) {}

struct ChildProcess::State {
    struct Source {
        Descriptor descriptor;
        std::function<void(const QByteArray&)> handler;
    };

    pid_t pid = -1;
    int endingSignal = SIGTERM;
    Descriptor process;
    Descriptor wake;
    Source sources[2];
    QPromise<Exit> promise;
    QFuture<Exit> future = promise.future();

    // Held while a handler runs, so the destructor waits for a handler on the watching thread
    // before it sets abandoned.
    std::recursive_mutex delivering; // a handler may give up its own child
    bool abandoned = false;

    // Guards ended, stopping and deadline, and keeps the child from being reaped while stop() or
    // signal() uses its pid.
    std::mutex mutex;
    bool ended = false; // and its number may belong to another process
    bool stopping = false;
    bool detached = false;
    Clock::time_point deadline;

    void deliver(Source& source, qsizetype most) {
        QByteArray bytes(most, Qt::Uninitialized);
        ssize_t size;
        do size = ::read(source.descriptor.get(), bytes.data(), size_t(most));
        while (size < 0 && errno == EINTR);
        // End of stream or an error closes the source. Its number is then -1, which poll passes
        // over.
        if (size <= 0) return source.descriptor.close();
        bytes.truncate(size);
        const std::lock_guard lock(delivering);
        if (!abandoned) survives([&] { source.handler(bytes); });
    }

    // The timeout for poll: endless until stop() was called, then what is left of the grace. Once
    // that is used up, it kills the group and waits without limit for the child's end.
    int patience() {
        const std::lock_guard lock(mutex);
        if (!stopping) return -1;
        // Rounded up: 0.4 ms left gives 1, where rounding down would give 0 and kill too early.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now()).count();
        if (left > 0) return int(std::min<qint64>(left, INT_MAX));
        ::killpg(pid, SIGKILL);
        return -1;
    }

    void watch() {
        for (bool running = true; running;) {
            // The first descriptor, a pidfd, becomes readable when the child ends; the second is
            // written to by stop(), so that patience() is asked again with the new deadline.
            pollfd polled[] = {{process.get(), POLLIN, 0},
                               {wake.get(), POLLIN, 0},
                               {sources[0].descriptor.get(), POLLIN, 0},
                               {sources[1].descriptor.get(), POLLIN, 0}};
            if (::poll(polled, std::size(polled), patience()) < 0) continue;
            if (polled[1].revents) {
                eventfd_t count;
                ::eventfd_read(wake.get(), &count);
            }
            for (int i : {0, 1})
                if (polled[2 + i].revents) deliver(sources[i], 64 * 1024);
            running = !polled[0].revents;
        }
        // What the child itself wrote is in the pipes by now. A process that it left behind may hold them open, and
        // may write on for ever: nobody waits for that.
        for (Source& source : sources) {
            // The count is taken once, so with 300 bytes waiting at most 300 are read, however
            // much a surviving process adds.
            int left = 0;
            if (source.descriptor && ::ioctl(source.descriptor.get(), FIONREAD, &left) == 0)
                if (left > 0) deliver(source, left);
            source.descriptor.close();
            // Whatever the handler captured is released here, before the future finishes.
            const std::lock_guard lock(delivering);
            source.handler = nullptr;
        }
        siginfo_t info{};
        {
            // Until waitid returns, the ended child keeps its number, so killpg can't hit a
            // stranger's group. Reaping and setting ended under one lock gives stop() and signal()
            // the same certainty.
            const std::lock_guard lock(mutex);
            if (stopping) ::killpg(pid, SIGKILL); // the rest of the group
            while (::waitid(P_PID, id_t(pid), &info, WEXITED) != 0 && errno == EINTR) {
            }
            ended = true;
        }
        // A child that calls exit(3) gives code 3 and signal 0; one ended by SIGKILL gives code
        // 137 and signal 9.
        const bool byItself = info.si_code == CLD_EXITED;
        promise.addResult(Exit{byItself ? info.si_status : 128 + info.si_status, byItself ? 0 : info.si_status});
        promise.finish();
    }
};

ChildProcess::ChildProcess(const Options& options) : m_state(std::make_shared<State>()) {
    m_state->wake = opened(options.program, ::eventfd(0, EFD_CLOEXEC));
    Strings arguments, environment;
    arguments.append(options.program);
    for (const QString& argument : options.arguments) arguments.append(argument);
    auto variables = QProcessEnvironment::systemEnvironment();
    for (auto it = options.environment.begin(); it != options.environment.end(); ++it)
        variables.insert(it.key(), it.value());
    for (const QString& variable : variables.toStringList()) environment.append(variable);

    // With two extra descriptors the count is 5: the child gets 0 to 4, and the duplicates made by
    // pass() start at 5.
    const int count = int(3 + options.descriptors.size());
    QList<int> sources;
    std::vector<Descriptor> held;
    const auto pass = [&](int descriptor) { // above the numbers that the child gives out
        held.push_back(opened(options.program, ::fcntl(descriptor, F_DUPFD_CLOEXEC, count)));
        sources.append(held.back().get());
    };
    const Descriptor null = opened(options.program, ::open("/dev/null", O_RDWR | O_CLOEXEC));
    pass(options.input >= 0 ? options.input : null.get());
    int index = 0;
    for (const Stream* stream : {&options.output, &options.error}) {
        auto& source = m_state->sources[index++];
        if (stream->handler) {
            // The pipe's own write end closes with this block; only the duplicate in held remains
            // for the child.
            Pipe pipe(options.program);
            pass(pipe.write.get());
            source = {std::move(pipe.read), stream->handler};
        } else
            pass(stream->descriptor >= 0 ? stream->descriptor : null.get());
    }
    for (int descriptor : options.descriptors) pass(descriptor);
    Pipe status(options.program);
    // The report end also lies above the targets, or a dup2 in the child would replace it.
    Descriptor report = opened(options.program, ::fcntl(status.write.get(), F_DUPFD_CLOEXEC, count));
    status.write.close();

    const QByteArray program = QFile::encodeName(options.program);
    const QByteArray folder = QFile::encodeName(options.workingDirectory);
    const pid_t pid = forkOnLastingThread({.program = program.constData(),
                                           .arguments = arguments.get(),
                                           .environment = environment.get(),
                                           .workingDirectory = folder.isEmpty() ? nullptr : folder.constData(),
                                           .descriptors = sources.constData(),
                                           .count = count,
                                           .status = report.get(),
                                           .deathSignal = options.signalWhenApplicationEnds,
                                           .endsOnlyByUs = options.endsOnlyByUs,
                                           .parent = ::getpid()});
    if (pid < 0) throw Error(options.program, -pid);
    // This process must let go of its write ends: otherwise the output pipes would never report
    // their end, and the read below would wait for ever.
    held.clear();
    report.close();
    int problem = 0;
    ssize_t size;
    // No bytes mean that exec succeeded and closed the pipe; otherwise the child's errno arrives.
    do size = ::read(status.read.get(), &problem, sizeof problem);
    while (size < 0 && errno == EINTR);
    m_state->pid = pid;
    if (options.endsOnlyByUs) m_state->endingSignal = SIGINT;
    m_state->promise.start();
    if (size <= 0) {
        // Nobody has reaped the child yet, so the number still means this child even if it has
        // already ended.
        m_state->process = Descriptor(int(::syscall(SYS_pidfd_open, pid, 0)));
        if (!m_state->process) problem = errno;
        try {
            if (!problem) inThreadOfItsOwn([state = m_state] { state->watch(); });
        } catch (const std::system_error& error) { // the system has no thread left
            problem = error.code().value();
        }
        if (problem) ::killpg(pid, SIGKILL); // nobody would learn of its end
    }
    // No destructor runs for a constructor that throws, and no thread watches, so the child is
    // reaped here.
    if (problem) {
        while (::waitpid(pid, nullptr, 0) < 0 && errno == EINTR) {
        }
        throw Error(options.program, problem);
    }
}

// After abandoned is set, deliver() still empties the pipes but calls no handler. The lock is
// recursive, so a handler may destroy its own ChildProcess.
ChildProcess::~ChildProcess() {
    {
        const std::lock_guard lock(m_state->delivering);
        m_state->abandoned = true;
    }
    if (!m_state->detached) stop();
}

void ChildProcess::startDetached(const QString& program, const QStringList& arguments) {
    // The temporary lives to the end of this statement, so its destructor already sees detached
    // and doesn't stop the program. The watching thread still reaps it.
    ChildProcess({.program = program, .arguments = arguments}).m_state->detached = true;
}

qint64 ChildProcess::pid() const { return m_state->pid; }

bool ChildProcess::isRunning() const {
    const std::lock_guard lock(m_state->mutex);
    return !m_state->ended;
}

QFuture<ChildProcess::Exit> ChildProcess::exit() const { return m_state->future; }

// Further calls send no second signal and can only shorten the grace: after stop(3 s), a stop(1 s)
// one second later moves the end from 3 s to 2 s, while a stop(5 s) changes nothing.
void ChildProcess::stop(std::chrono::milliseconds grace) {
    const std::lock_guard lock(m_state->mutex);
    if (m_state->ended) return;
    const auto deadline = Clock::now() + grace;
    if (!std::exchange(m_state->stopping, true)) {
        ::killpg(m_state->pid, m_state->endingSignal);
        ::killpg(m_state->pid, SIGCONT); // a paused one hears nothing
        m_state->deadline = deadline;
    } else
        m_state->deadline = std::min(m_state->deadline, deadline);
    ::eventfd_write(m_state->wake.get(), 1);
}

bool ChildProcess::signal(int number) {
    const std::lock_guard lock(m_state->mutex);
    return !m_state->ended && ::kill(m_state->pid, number) == 0;
}

} // namespace Platform
