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

// What a person has changed in a form that begins with what is stored.
template<class T> struct Edits : Platform::TaskOwner {
    Platform::Published<std::optional<T>> changed; // none: the form follows what is stored

    // Passes on what `saving` does. After it the form follows again, unless more was typed meanwhile.
    Operation savedBy(Operation saving) {
        const std::optional<T> saved = *changed;
        Outcome outcome = co_await saving;
        if (*changed == saved) changed = std::nullopt;
        co_return outcome;
    }
};

// Such a form, as it is now.
template<class T> struct EditedForm {
    Edits<T>& edits;
    T stored;

    T now() const { return edits.changed->value_or(stored); }
    template<class F, class Owner> UI::Binding<F> field(F Owner::*member) const {
        return {now().*member, [*this, member](F value) {
                    T typed = now();
                    typed.*member = std::move(value);
                    edits.changed = typed == stored ? std::nullopt : std::optional(typed);
                }};
    }
};

template<class T, class Subject, class Body> UI::View Editing(const Subject& subject, const T& stored, Body body) {
    return Drafting<Edits<T>>(subject, [stored, body](Edits<T>& edits) { return body(EditedForm<T>{edits, stored}); });
}
