/*
 * Keeps a function in a node and has the element call it with its own environment on each update,
 * so the views it builds can depend on what they inherit.
 */
#include "Platform/UI/Controls/Composed.h"

namespace UI {

struct InheritingNode : NodeOf<class InheritingElement> {
    std::function<View(const Environment&)> build;
};
class InheritingElement : public ComposedOf<InheritingNode> {
    View compose() override { return node().build(environment()); }
};
View Inheriting(std::function<View(const Environment&)> build) {
    return make<InheritingNode>([&](InheritingNode& n) { n.build = std::move(build); });
}

} // namespace UI
