#pragma once
#include <QSocketNotifier>
#include <functional>

namespace Platform {

// The signals that ask a program to end (SIGTERM, SIGINT, SIGHUP) arrive as an event like any other, unless they are
// ignored already. One a program.
class EndingSignals {
public:
    explicit EndingSignals(std::function<void()> asked);
    ~EndingSignals(); // from now on they end the program at once
    EndingSignals(const EndingSignals&) = delete;

private:
    std::optional<QSocketNotifier> m_notifier;
};

} // namespace Platform
