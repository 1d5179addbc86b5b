/*
 * Makes buttons out of smaller views. The Button() overloads turn a title, or a title with a
 * symbol, into a label and end in the one that fills a ButtonNode. Its element then composes a
 * Pressable around the look that the surrounding style draws, and adds hit shape, accessible name
 * and shortcuts.
 */
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Accessible.h"
#include "Platform/UI/Controls/Composed.h"
#include "Platform/UI/Controls/Eased.h"
#include "Platform/UI/Symbols/Symbol.h"

namespace UI {

struct ButtonNode : NodeOf<class ButtonElement> {
    View label;
    Action action;
    ButtonOptions options;
};

// Composes the button from the style, size and tint that hold where it stands.
class ButtonElement : public ComposedOf<ButtonNode> {
public:
    void update(const ButtonNode* before) override {
        ComposedOf::update(before);
        // Set after the base class has updated the content. Content with no widget or with several
        // gives null, and its focus policy is left alone.
        if (auto* widget = onlyWidget(content()))
            widget->setFocusPolicy(node().options.focusable ? Qt::TabFocus : Qt::NoFocus);
    }

private:
    View compose() override {
        const auto& options = node().options;
        const auto size = environment().value<ControlSize>();
        auto style = environment().value<ButtonStyle>();
        // A style without a look is replaced by the bordered one for this size, so that style.look
        // can be called below.
        if (!style.look) style = borderedButton(size);
        const ButtonState resting{
            .label = node().label, .role = options.role, .size = size, .tint = environment().tint};

        // The lambdas hold copies of style and resting, not this element, so they can run after
        // compose() has returned. While pressed flips at once, press follows the eased value.
        View button = Pressable(node().action, [style, resting](const PressState& press) {
            return Eased(press.pressed, style.milliseconds, [=](double now) {
                ButtonState state = resting;
                state.pressed = press.pressed;
                state.hovered = press.hovered;
                state.press = now;
                const View look = style.look(state);
                return press.focused ? look.overlay(focusRing(style.shape, state.tint)) : look;
            });
        });
        button = button.hitShape(style.shape);
        if (!options.name.isEmpty()) button = button.accessible(options.name);
        // Returns before the shortcuts are added, so a disabled button has none.
        if (!environment().enabled) return button.opacity(0.4);
        if (!options.shortcut.isEmpty()) button = button.shortcut(options.shortcut, node().action);
        // Qt tells the Return key from Enter on the keypad, so a button for Return gets both.
        if (options.shortcut == QKeySequence(Qt::Key_Return)) button = button.shortcut(Qt::Key_Enter, node().action);
        return button;
    }
};

View Button(const View& label, Action action, const ButtonOptions& options) {
    return make<ButtonNode>([&](ButtonNode& n) {
        n.label = label;
        n.action = std::move(action);
        n.options = options;
    });
}

View Button(const QString& title, Action action, const ButtonOptions& options) {
    return Button(Text(title), std::move(action), options);
}

View Button(const QString& title, const QString& symbol, Action action, const ButtonOptions& options) {
    return Button(Label(title, symbol), std::move(action), options);
}

} // namespace UI
