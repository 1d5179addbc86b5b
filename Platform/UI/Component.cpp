/*
 * Builds a component's child while tracking what its body reads. A changed source only asks the
 * root for a later rebuild, and run() then builds again with the same state.
 */
#include "Platform/UI/Component.h"
#include "Platform/UI/Root.h"

namespace UI {

ElementPtr ComponentNode::mount() const { return std::make_unique<ComponentElement>(); }

void ComponentElement::update(const ComponentNode*) {
    // Made at the first update only, so a new node finds the state kept.
    if (!m_state) m_state = node().makeState();
    environment().root->forget(*this);
    build();
}

void ComponentElement::build() {
    ++builds;
    // Children are given out while reading is still tracked: lists build their rows then.
    track([this] { setChild(node().build(m_state.get())); });
}

void ComponentElement::run() {
    rebuild([this] { build(); });
}

void ComponentElement::sourceChanged() { environment().root->rebuildLater(*this); }

void ComponentElement::left() {
    forgetSources();
    environment().root->forget(*this);
}

int ComponentElement::depth() const {
    // An element without a parent has depth 0.
    int depth = 0;
    for (auto* e = parent(); e; e = e->parent()) ++depth;
    return depth;
}

} // namespace UI
