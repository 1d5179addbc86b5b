#pragma once
#include "Platform/UI/Element.h"
#include "Platform/UI/View.h"

namespace UI {

// An element that is made of other views, which depend on what it inherits from those around it.
template<class N> class ComposedOf : public AroundOne<N> {
public:
    void update(const N*) override { this->setChild(compose().node()); }

protected:
    virtual View compose() = 0;
};

} // namespace UI
