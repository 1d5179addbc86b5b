#pragma once
#include "Platform/Foundation/Published.h"
#include <QTimer>
#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

// How long a link's question stands. Whoever clicked it sits there; a script would wait all night, and leave the
// question behind.
class Patience {
public:
    explicit Patience(const std::stop_token& left = {}) // whoever follows the link has given up
        : m_leaves(left, [isLasting = m_isLasting] { *isLasting = false; }) {
        m_timer.setSingleShot(true);
        m_timer.callOnTimeout([isLasting = m_isLasting] { *isLasting = false; });
        m_timer.start(std::chrono::minutes(2));
    }
    bool isOver() const { return !**m_isLasting; }
    std::function<bool()> lasts() const {
        return [isLasting = m_isLasting] { return **isLasting; };
    }

private:
    const std::shared_ptr<Platform::Published<bool>> m_isLasting = std::make_shared<Platform::Published<bool>>(true);
    const std::stop_callback<std::function<void()>> m_leaves;
    QTimer m_timer;
};
