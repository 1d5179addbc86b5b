/*
 * Shows content under a header that works as a plain button. A click sets the binding; built again
 * with the new value, the arrow eases to its new angle and the content comes or goes.
 */
#include "Platform/UI/Controls/Disclosure.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Chevron.h"
#include "Platform/UI/Controls/Composed.h"
#include "Platform/UI/Controls/Eased.h"

namespace UI {

struct ArrowNode : NodeOf<class ArrowElement> {
    bool open = false;
};

class ArrowElement : public ComposedOf<ArrowNode> {
    View compose() override {
        const auto side = environment().mirrored ? Qt::LeftArrow : Qt::RightArrow;
        // Both ways end pointing down: the right arrow turns a quarter clockwise, the mirrored
        // left one a quarter back.
        const double down = environment().mirrored ? -90 : 90;
        return Eased(node().open ? down : 0, 140,
                     [side](double turn) { return Chevron(side, 7.5).opacity(0.75).rotation(turn); });
    }
};

View DisclosureArrow(bool open) {
    return make<ArrowNode>([&](ArrowNode& n) { n.open = open; });
}

View Disclosure(const View& header, const Binding<bool>& open, std::function<View()> content, double spacing) {
    const View title = Row(7, {DisclosureArrow(open.value), header.fillWidth(Leading)});
    // `content` is handed on uncalled, so a closed header doesn't pay for building it.
    return Column(spacing, Leading,
                  {Button(title, [open] { open.set(!open.value); }).with(plainButton()), when(open.value, content)});
}

} // namespace UI
