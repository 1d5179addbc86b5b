#pragma once
#include "Platform/UI/Environment.h"
#include <functional>

namespace UI {

// A value that a control shows and changes. It is written only when a person changes it, never by being shown.
template<class T> struct Binding {
    T value;
    std::function<void(T)> set;

    Binding(T value, std::function<void(T)> set) : value(std::move(value)), set(std::move(set)) {}
    Binding(Published<T>& source) : value(source.get()), set([&source](T value) { source.set(std::move(value)); }) {}
    // One field of a published record: Binding(draft, &Machine::name)
    template<class Record>
    Binding(Published<Record>& source, T Record::*field)
        : value(source.get().*field)
        , set([&source, field](T value) {
            if (value == source.get().*field) return;
            source.change([&](Record& record) { record.*field = std::move(value); });
        }) {}
};

} // namespace UI
