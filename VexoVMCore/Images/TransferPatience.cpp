#include "VexoVMCore/Images/TransferPatience.h"
#include "VexoVMCore/Images/OCIRegistryPullEngine.h"
#include <QCoroTimer>

using namespace std::chrono_literals;
using Platform::Http::Error;

static bool mayPass(const Platform::Failure& failure) try { failure.rethrow(); } catch (const Error& error) {
    const bool isBusy = error.status >= 500 || error.status == 429;
    return error.kind == Error::Kind::unreachable || error.kind == Error::Kind::timedOut || isBusy;
} catch (const RegistryIsBusy&) {
    return true;
} catch (const std::exception&) {
    return false;
}

QCoro::Task<> TransferPatience::outlast(Platform::Failure failure, std::stop_token stop) {
    const std::chrono::milliseconds silence(m_sinceNews.isValid() ? m_sinceNews.elapsed() : 0);
    if (stop.stop_requested() || !m_sinceNews.isValid() || silence > m_most || !mayPass(failure)) failure.rethrow();
    const QDeadlineTimer end(std::clamp<std::chrono::milliseconds>(silence / 4, 1s, 16s));
    while (!end.hasExpired() && !stop.stop_requested()) co_await QCoro::sleepFor(50ms);
}
