#pragma once
#include "Platform/UI/Element.h"
#include "Platform/UI/View.h"

namespace UI {

// An element that is made of other views, which depend on what it inherits from those around it.
template<class N> class ComposedOf : public ElementOf<N> {
public:
    void update(const N*) override { this->setChild(compose().node()); }
    Size fit(Proposal offer) override { return content().measure(offer); }
    void arrange() override { this->put(content(), QRectF({0, 0}, this->frame().size()), this->offer()); }
    double priority() const override { return content().priority(); }
    bool stretches() const override { return content().stretches(); }
    double baseline(Size size) override { return content().baseline(size); }
    bool isAbsent() const override { return content().isAbsent(); }

protected:
    virtual View compose() = 0;
    Element& content() const { return *this->children().front(); }
};

} // namespace UI
