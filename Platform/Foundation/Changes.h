#pragma once
#include "Platform/Foundation/Published.h"
#include "Platform/Foundation/Tasks.h"

namespace Platform {

// Where a task waits until anything has changed that `look` reads:
//
//   Changes news(*this, [&] { (void)status(id); });
//   while (!enough()) co_await news;
//
// The task and its Changes outlive the owner until then, and look at nothing of it any more.
class Changes : public Wakeup {
public:
    Changes(const TaskOwner& owner, std::function<void()> look)
        : m_watched([this, exists = owner.lifetime(), look = std::move(look)] {
            if (exists) look();
            wake();
        }) {}

private:
    const Observation m_watched;
};

} // namespace Platform
