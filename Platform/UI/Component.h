#pragma once
#include "Platform/UI/Element.h"

namespace UI {

// Rebuilds alone whenever something changes that its body has read.
class ComponentElement;
struct ComponentNode : Node {
    ElementPtr mount() const override;
    // What the body keeps between its runs, made when the view appears at its place.
    virtual std::shared_ptr<void> makeState() const = 0;
    virtual NodePtr build(void* state) const = 0;
};

class ComponentElement : public AroundOne<ComponentNode>, private Platform::Reader {
public:
    void update(const ComponentNode* before) override;
    void collectItems(std::vector<Element*>& items) override { collectItemsOfChild(items); }
    void left() override;
    void run(); // the body, for a change of what it read
    int depth() const;
    const std::shared_ptr<void>& state() const { return m_state; }

    static inline qint64 builds = 0; // by all components, for benchmarks

private:
    void sourceChanged() override;
    void build();
    std::shared_ptr<void> m_state;
};

} // namespace UI
