#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QElapsedTimer>
#include <stop_token>

// What breaks into a long transfer may pass: a laptop sleeps for a while, or a server restarts. It goes on then.
class TransferPatience {
public:
    explicit TransferPatience(std::chrono::minutes most = std::chrono::minutes(5)) : m_most(most) {}

    void hasNews() { m_sinceNews.start(); } // the transfer has got further
    // Returns when another try is due. Rethrows what won't pass, and whatever has kept the transfer from getting
    // further for so long or from the beginning.
    QCoro::Task<> outlast(Platform::Failure failure, std::stop_token stop);

private:
    const std::chrono::minutes m_most;
    QElapsedTimer m_sinceNews;
};
