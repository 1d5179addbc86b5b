/*
 * Each button here is a label from buttonLabel joined to a style and to the caller's action, which
 * is moved into it. The primary and glass styles come from VexoGlass, while the tinted one is
 * built at the end. A task button is a busy button inside a Component: a press runs the work
 * through flaggedWhile, which raises a shared flag, and the button reads that flag to show its
 * spinner and refuse presses until the work ends.
 */
#include "VexoKit/Look/VexoButtons.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Progress.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/InkOnTint.h"
#include "VexoKit/Look/VexoGlass.h"
#include <QScopeGuard>

using namespace UI;

static View buttonLabel(const QString& title, const QString& symbol) {
    return symbol.isEmpty() ? Text(title) : Label(title, symbol);
}

View VexoButton(const QString& title, const QString& symbol, Action action) {
    return Button(buttonLabel(title, symbol), std::move(action)).with(VexoGlassButtonStyle());
}

View VexoPrimaryButton(const QString& title, const QString& symbol, Action action) {
    return Button(buttonLabel(title, symbol), std::move(action)).with(VexoPrimaryButtonStyle());
}

View VexoTintedButton(const QString& title, const QString& symbol, const QColor& color, Action action) {
    return Button(buttonLabel(title, symbol), std::move(action)).with(VexoTintedButtonStyle(color));
}

View VexoSymbolButton(const QString& symbol, const QString& help, Action action) {
    return Button(Symbol(symbol), std::move(action), {.name = help}).with(VexoGlassButtonStyle()).tooltip(help);
}

View VexoSymbolButton(const QString& symbol, const QString& help, const QColor& color, Action action) {
    return Button(Symbol(symbol).foreground(color).padding(4, 3), std::move(action), {.name = help})
        .with(borderlessButton())
        .tooltip(help);
}

View VexoBusyButton(const QString& title, const QString& symbol, const VexoBusyOptions& options, Action action) {
    // With an empty symbol the spinner is an addition, not a replacement, so such a button needs
    // more width while it is busy.
    const View label =
        options.busy ? Row(7, {Spinner().with(ControlSize::Mini), Text(title)}) : buttonLabel(title, symbol);
    return Button(label, std::move(action))
        .with(options.primary ? VexoPrimaryButtonStyle() : VexoGlassButtonStyle())
        .disabled(options.busy);
}

// The flag is shared: the button may be gone before its task ends.
static QCoro::Task<> flaggedWhile(std::function<QCoro::Task<>()> work, std::shared_ptr<Published<bool>> running) {
    *running = true;
    // Lowers the flag however the coroutine ends, also when work() throws, so the button can't
    // stay busy for good. Both parameters are taken by value because the coroutine's frame must
    // own them across the suspension.
    const auto lower = qScopeGuard([&] { *running = false; });
    co_await work();
}

View VexoTaskButton(const QString& title, const QString& symbol, std::function<QCoro::Task<>()> work,
                    const VexoBusyOptions& options) {
    return Component([=](std::shared_ptr<Published<bool>>& running) {
        // Only an empty slot gets a flag. A new one on each pass would part the button from a task
        // that is still running and holds the old one.
        if (!running) running = std::make_shared<Published<bool>>();
        return VexoBusyButton(title, symbol, {.busy = running->get() || options.busy, .primary = options.primary},
                              [work, running] { return flaggedWhile(work, running); });
    });
}

ButtonStyle VexoTintedButtonStyle(const QColor& color) {
    const Shape shape = Rounded(6);
    // The ink is worked out once, from the full colour and not from the faded fill behind it.
    const QColor ink = inkOnTint(color);
    return {.look =
                [color, ink, shape](const ButtonState& state) {
                    // Pressed is tested first: a button that is both hovered and pressed gets
                    // 0.30, not 0.23.
                    const double fill = state.pressed ? 0.30 : state.hovered ? 0.23 : 0.15;
                    return state.label.lineLimit(1)
                        .font(11, QFont::DemiBold)
                        .foreground(ink)
                        .padding(8, 4)
                        .background(shape.fill(faded(color, fill)));
                },
            .shape = shape};
}
