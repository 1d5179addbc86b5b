#pragma once
#include "Platform/UI/View.h"
#include <QUuid>
#include <map>
#include <typeindex>

// What people have typed for each machine and not sent or saved yet, one draft of each kind. The studio window keeps
// them, so that they outlast a look at something else and never stand in another machine's fields.
class MachineDrafts {
public:
    template<class Draft> Draft& of(const QUuid& machine) {
        std::shared_ptr<void>& draft = m_drafts[{machine, typeid(Draft)}];
        if (!draft) draft = std::make_shared<Draft>();
        return *static_cast<Draft*>(draft.get());
    }

private:
    std::map<std::pair<QUuid, std::type_index>, std::shared_ptr<void>> m_drafts;
};

// A component on such a draft. Outside the studio window the draft goes with the view.
template<class Draft, class Body> UI::View Drafting(const QUuid& machine, Body body) {
    return UI::Inheriting([machine, body](const UI::Environment& around) {
        auto* kept = around.value<MachineDrafts*>();
        return UI::Component([machine, body, kept](MachineDrafts& own) {
            return body((kept ? *kept : own).template of<Draft>(machine));
        });
    });
}
