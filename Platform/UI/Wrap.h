#pragma once
#include "Platform/UI/View.h"

namespace UI {

// For modifiers: a node around one view, shown by the element E (see WrapperOf).
struct Wrapper : Node {
    NodePtr child;
};
template<class E> struct Wraps : Wrapper {
    ElementPtr mount() const override { return std::make_unique<E>(); }
};
template<class N, class F> View wrap(const View& view, F&& fill) {
    return make<N>([&](N& n) {
        n.child = view.node();
        fill(n);
    });
}

} // namespace UI
