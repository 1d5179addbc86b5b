#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// One thing that the studio can do beside running machines. It owns its engine and its published state, is reached
// through the view model, and learns of the rest by subscribing in its constructor; other capabilities exist from
// `launched` on.
class VMStudioCapability : public Platform::TaskOwner {
protected:
    explicit VMStudioCapability(VMStudioViewModel& studio) : studio(studio) {}

    template<class... Args>
    void on(Platform::Notification<Args...>& event, typename Platform::Notification<Args...>::Handler handler) {
        m_subscriptions.push_back(event.subscribe(std::move(handler)));
    }

    VMStudioViewModel& studio;

private:
    std::vector<Platform::Subscription> m_subscriptions;
};
