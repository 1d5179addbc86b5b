#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "Platform/UI/View.h"
#include "VexoVM/Controller/Shared/Operation.h"
#include <QUuid>
#include <map>
#include <typeindex>

// What people have typed and not sent or saved yet, one draft of each kind for each subject: a machine, a plug-in, or
// the studio itself, which has an empty name. The studio window keeps them, so that they outlast a look at something
// else and never stand in another machine's fields.
class Drafts {
public:
    template<class Draft> Draft& of(const QString& subject) {
        std::shared_ptr<void>& draft = m_drafts[{subject, typeid(Draft)}];
        if (!draft) draft = std::make_shared<Draft>();
        return *static_cast<Draft*>(draft.get());
    }

private:
    std::map<std::pair<QString, std::type_index>, std::shared_ptr<void>> m_drafts;
};

// A component on such a draft. Outside the studio window the draft goes with the view.
template<class Draft, class Subject, class Body> UI::View Drafting(const Subject& subject, Body body) {
    return UI::Inheriting([subject = UI::keyText(subject), body](const UI::Environment& around) {
        auto* kept = around.value<Drafts*>();
        return UI::Component(
            [subject, body, kept](Drafts& own) { return body((kept ? *kept : own).template of<Draft>(subject)); });
    });
}
template<class Draft, class Body> UI::View Drafting(Body body) { return Drafting<Draft>(QString(), std::move(body)); }

// For what is sent now: empties its fields, but for those where something else was typed meanwhile.
template<class... T> std::function<void()> emptying(Platform::Published<T>&... fields) {
    return [... field = &fields, ... sent = fields.get()] { ((field->get() == sent ? field->set({}) : void()), ...); };
}

// What a person has changed in a form that begins with what is stored: single fields, while the others follow that.
template<class T> struct Edits : Platform::TaskOwner {
    using Change = std::shared_ptr<const std::function<void(T&)>>;
    Platform::Published<std::map<qptrdiff, Change>> changed; // by the field's place

    T over(T stored) const {
        for (const auto& [place, change] : *changed) (*change)(stored);
        return stored;
    }
    // Passes on what `saving` does. After it the form follows again, but for what was typed meanwhile.
    Operation savedBy(Operation saving) {
        const auto saved = *changed;
        Outcome outcome = co_await saving;
        forget([&](const auto& change) { return std::ranges::count(saved, change) > 0; });
        co_return outcome;
    }
    // By now that may be what the person has typed.
    void follow(const T& stored) {
        forget([&](const auto& change) {
            T now = stored;
            (*change.second)(now);
            return now == stored;
        });
    }

private:
    void forget(auto isOver) {
        auto left = *changed;
        std::erase_if(left, isOver);
        changed = left;
    }
};

// Such a form, as it is now.
template<class T> struct EditedForm {
    Edits<T>& edits;
    T stored;

    T now() const { return edits.over(stored); }
    template<class F, class Owner> UI::Binding<F> field(F Owner::*member) const {
        return {now().*member, [*this, member](F value) {
                    const auto place =
                        reinterpret_cast<const char*>(&(stored.*member)) - reinterpret_cast<const char*>(&stored);
                    auto changed = *edits.changed;
                    if (value == stored.*member)
                        changed.erase(place);
                    else
                        changed[place] = std::make_shared<const std::function<void(T&)>>(
                            [member, value](T& now) { now.*member = value; });
                    edits.changed = changed;
                }};
    }
};

template<class T, class Subject, class Body> UI::View Editing(const Subject& subject, const T& stored, Body body) {
    return Drafting<Edits<T>>(subject, [stored, body](Edits<T>& edits) {
        return body(EditedForm<T>{edits, stored}).onChange(stored, [&edits](const T& now) { edits.follow(now); });
    });
}
