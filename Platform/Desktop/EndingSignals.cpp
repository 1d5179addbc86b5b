#include "Platform/Desktop/EndingSignals.h"
#include <cerrno>
#include <csignal>
#include <sys/eventfd.h>
#include <unistd.h>

namespace Platform {

// Handled and not blocked: programs that are started from here would inherit that, and could no longer be ended.
static constexpr int ending[] = {SIGTERM, SIGINT, SIGHUP};
static int arrived = -1;

static void handle(int) {
    const int before = errno;
    const quint64 one = 1;
    [[maybe_unused]] const auto written = ::write(arrived, &one, sizeof one);
    errno = before;
}

EndingSignals::EndingSignals(std::function<void()> asked) {
    arrived = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    m_notifier.emplace(arrived, QSocketNotifier::Read);
    QObject::connect(&*m_notifier, &QSocketNotifier::activated, &*m_notifier, [asked = std::move(asked)] {
        quint64 count;
        if (::read(arrived, &count, sizeof count) > 0) asked();
    });
    // Whoever started the program may want it to outlive a terminal: nohup has SIGHUP ignored.
    for (const int signal : ending)
        if (std::signal(signal, handle) == SIG_IGN) std::signal(signal, SIG_IGN);
}

EndingSignals::~EndingSignals() {
    for (const int signal : ending)
        if (std::signal(signal, SIG_DFL) == SIG_IGN) std::signal(signal, SIG_IGN);
    m_notifier.reset();
    ::close(arrived);
}

} // namespace Platform
