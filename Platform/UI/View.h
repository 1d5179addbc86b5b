#pragma once
#include "Platform/UI/Action.h"
#include "Platform/UI/Binding.h"
#include "Platform/UI/Component.h"
#include <QAccessible>
#include <QCoroTask>
#include <QKeySequence>
#include <stop_token>

// A view is a cheap value that says what to show. A function makes it; a component rebuilds alone when a Published
// value that its body has read changes; what a body keeps for itself is a parameter, made when the view appears:
//
//   View MachineRow(Studio& studio, const Machine& machine) {
//       return Component([&studio, machine](Published<bool>& open) {
//           return Column(6, Leading, {
//               Row(9, {
//                   Circle().fill(machine.running ? "#3ddc84" : "#667788").size(8, 8),
//                   Text(machine.name).font(12.5, QFont::Medium).lineLimit(1),
//                   Spacer(),
//                   when(studio.running.get() > 0, [&] { return Text("ON").font(TextStyle::Caption2).bold(); }),
//               }),
//               when(open.get(), [&] { return Text(machine.notes).foreground(muted); }),
//           })
//           .padding(10, 6)
//           .background(Rounded(8).fill(faded(Qt::white, 0.08)))
//           .onPress([&open] { open = !open.get(); });
//       });
//   }
//
//   Column(6, each(studio.machines.get(), &Machine::id, [&](const Machine& m) { return MachineRow(studio, m); }))
//
// Handlers may capture a body's state by reference: they go before it does. Sizes are pixels, halves included. New
// kinds of views and controls: Element.h.
namespace UI {

// Leading is left, or right where people read from the right.
inline constexpr Qt::Alignment Leading = Qt::AlignLeft, Trailing = Qt::AlignRight, Top = Qt::AlignTop,
                               Bottom = Qt::AlignBottom, Center = Qt::AlignCenter, FirstBaseline = Qt::AlignBaseline;

struct Edges {
    double leading = 0, top = 0, trailing = 0, bottom = 0;
};

struct Frame {
    std::optional<double> width, height;
    std::optional<double> minWidth, idealWidth, maxWidth, minHeight, idealHeight, maxHeight; // Infinity: all there is
    Qt::Alignment align = Center;
};

struct Shadow {
    QColor color{0, 0, 0, 84};
    double radius = 8, x = 0, y = 0;
};

class Shape;

class View {
public:
    View(); // nothing: no room, no spacing
    View(NodePtr node) : m_node(std::move(node)) {}
    const NodePtr& node() const { return m_node; }

    // Its place among siblings that come, go and move.
    View key(const QString& key) const;

    // Room
    View padding(double all) const { return padding({all, all, all, all}); }
    View padding(double horizontal, double vertical) const {
        return padding({horizontal, vertical, horizontal, vertical});
    }
    View padding(Edges edges) const;
    View frame(const Frame& frame) const;
    View width(double width, Qt::Alignment align = Center) const { return frame({.width = width, .align = align}); }
    View height(double height, Qt::Alignment align = Center) const { return frame({.height = height, .align = align}); }
    View size(double width, double height, Qt::Alignment align = Center) const {
        return frame({.width = width, .height = height, .align = align});
    }
    View fillWidth(Qt::Alignment align = Center) const { return frame({.maxWidth = Infinity, .align = align}); }
    View fillHeight(Qt::Alignment align = Center) const { return frame({.maxHeight = Infinity, .align = align}); }
    View fillBoth(Qt::Alignment align = Center) const {
        return frame({.maxWidth = Infinity, .maxHeight = Infinity, .align = align});
    }
    View widthShare(double fraction) const;                             // of the width that is offered: bars
    View fixedSize(bool horizontal = true, bool vertical = true) const; // never squeezed
    View priority(double priority) const;                               // who gets room first

    // Look
    View background(const View& view, Qt::Alignment align = Center) const;
    View overlay(const View& view, Qt::Alignment align = Center) const;
    View clip() const;
    View clip(const Shape& shape) const;
    View opacity(double opacity) const;
    View scale(double factor) const;
    View rotation(double degrees) const;
    View offset(double x, double y) const;
    View shadow(const Shadow& shadow) const;

    // Handed down to everything inside
    View foreground(const Fill& fill) const;
    View tint(const QColor& color) const;
    View font(double size) const;
    View font(double size, QFont::Weight weight) const;
    View font(TextStyle style) const;
    View font(TextStyle style, QFont::Weight weight) const;
    View weight(QFont::Weight weight) const;
    View bold() const { return weight(QFont::Bold); }
    View monospaced() const;
    View monospacedDigits() const;
    View lineLimit(int lines) const;
    View truncation(Qt::TextElideMode mode) const;
    View shrinking(double smallestScale) const; // down to this part of its size before text is cut
    View textAlign(Qt::Alignment align) const;
    View disabled(bool disabled = true) const;
    View mirrored(bool mirrored) const; // false for what reads from the left in every language
    View environment(std::function<void(Environment&)> edit) const;
    template<class T> View with(T value) const {
        return environment([value = std::move(value)](Environment& e) { e.setValue(value); });
    }

    // Input
    View onPress(Action action) const;                            // a button without a look of its own
    View shortcut(const QKeySequence& keys, Action action) const; // anywhere in its window
    // Files, by their paths.
    View onDrop(std::function<void(const QStringList&)> action, std::function<void(bool over)> hover = {},
                std::function<bool(const QStringList&)> accepts = {}) const;
    View passThrough() const; // clicks go to what is behind
    View hitShape(const Shape& shape) const;
    View focus(const Binding<bool>& focused) const; // tells whether it has the focus, and gives it
    View tooltip(const QString& text) const;
    // What a screen reader says. A role is for what has no control inside, such as a heading or a drawing.
    View accessible(const QString& name, const QString& description = {},
                    QAccessible::Role role = QAccessible::NoRole) const;

    // Life
    View onAppear(Action action) const;
    View onDisappear(Action action) const;
    template<class T> View onChange(T value, std::function<void(const std::type_identity_t<T>&)> action) const;
    // Runs while the view is there. Ask `stop` after each wait; what the body keeps lives until the task has ended.
    View task(std::function<QCoro::Task<>(std::stop_token stop)> work) const;

    // A window above this one while `shown` holds; closing it ends that. `content` is a component of its own.
    View sheet(const Binding<bool>& shown, std::function<View()> content) const;
    template<class T>
    View sheet(Published<std::optional<T>>& item, std::function<View(const std::type_identity_t<T>&)> content) const;
    // A small window beside this view while `shown` holds; a click elsewhere closes it.
    View popover(const Binding<bool>& shown, std::function<View()> content) const;

private:
    NodePtr m_node;
};

// Makes `change` and lets what it alters on screen follow smoothly.
void animated(double seconds, const std::function<void()>& change);

// A container's children: views in braces, or a list of them.
struct Views : std::vector<View> {
    using std::vector<View>::vector;
    Views(std::initializer_list<View> views) : std::vector<View>(views) {}
    Views(const std::vector<View>& views) : std::vector<View>(views) {}
    Views(View view) : std::vector<View>{std::move(view)} {}
};

template<class N, class F> View make(F&& fill) {
    auto node = std::make_shared<N>();
    fill(*node);
    return View(NodePtr(std::move(node)));
}

// ------------------------------------------------------------------------------------------------ what is shown
View Text(const QString& text);
View SelectableText(const QString& text);
View Picture(const QPixmap& pixmap, Qt::AspectRatioMode fit = Qt::KeepAspectRatio, bool smooth = true);
// Opaque gradients over a whole window, without bands. Without any it is what sheets and popovers stand on.
View Ground(const QList<Fill>& fills = {});
View Canvas(std::function<void(QPainter& painter, QSizeF size)> paint); // fills the room it is offered
View Sized(std::function<View(QSizeF room)> build);                     // so does this, and shows what suits it

View Inheriting(std::function<View(const Environment& around)> build); // what suits the tint or size around it

// Any Qt widget in the room it is offered, made when the view appears. An opaque one, such as a guest's display, paints
// by itself and stands above everything.
View Embedded(std::function<QWidget*()> make);

// A button: `look` shows how it stands. One without a look of its own: View::onPress.
struct PressState {
    bool pressed = false, hovered = false, focused = false; // focused: reached with the keyboard
    bool operator==(const PressState&) const = default;
};
View Pressable(Action action, std::function<View(const PressState& state)> look);

// ------------------------------------------------------------------------------------------------ how it stands
View Row(double spacing, Qt::Alignment align, const Views& views);
View Column(double spacing, Qt::Alignment align, const Views& views);
inline View Row(double spacing, const Views& views) { return Row(spacing, Center, views); }
inline View Column(double spacing, const Views& views) { return Column(spacing, Center, views); }
View Layers(Qt::Alignment align, const Views& views); // the first is at the back
inline View Layers(const Views& views) { return Layers(Center, views); }
View Spacer(double minimum = 0);
View Divider(const Fill& fill = faded(Qt::white, 0.12));

// Several views where one is expected: they stand in the container around them. So they do with a key, with what is
// handed down and with what follows their life; given room or a look they are one view, on top of each other.
View Group(const Views& views);
template<class F> View when(bool condition, F&& build) { return condition ? View(build()) : View(); }

// A view for each item; `key` (a member or a function) tells items apart as they come, go and move.
inline QString keyText(const QString& key) { return key; }
inline QString keyText(const QUuid& key) { return key.toString(QUuid::WithoutBraces); }
template<class T>
requires std::is_arithmetic_v<T> QString keyText(T key) { return QString::number(key); }
template<class T>
requires std::is_enum_v<T> QString keyText(T key) { return QString::number(qint64(key)); }
template<class Items, class Key, class Build> View each(const Items& items, Key key, Build build) {
    Views views;
    for (const auto& item : items) views.push_back(View(build(item)).key(keyText(std::invoke(key, item))));
    return Group(views);
}

// ------------------------------------------------------------------------------------------------ components
template<class F> struct BodyTraits : BodyTraits<decltype(&F::operator())> {};
template<class C, class R, class... A> struct BodyTraits<R (C::*)(A&...) const> {
    using State = std::tuple<std::remove_const_t<A>...>;
};

template<class Body> struct BodyNode : ComponentNode {
    using State = typename BodyTraits<Body>::State;
    explicit BodyNode(Body body) : body(std::move(body)) {}
    std::shared_ptr<void> makeState() const override { return std::make_shared<State>(); }
    NodePtr build(void* state) const override {
        return std::apply([this](auto&... state) -> NodePtr { return View(body(state...)).node(); },
                          *static_cast<State*>(state));
    }
    Body body;
};
template<class Body> View Component(Body body) { return View(std::make_shared<BodyNode<Body>>(std::move(body))); }

// State that takes more than a default constructor: `make` returns a shared or unique pointer to it.
template<class Make, class Body> struct StatefulNode : ComponentNode {
    using State = std::remove_reference_t<decltype(*std::declval<Make>()())>;
    StatefulNode(Make make, Body body) : make(std::move(make)), body(std::move(body)) {}
    std::shared_ptr<void> makeState() const override { return std::shared_ptr<State>(make()); }
    NodePtr build(void* state) const override { return View(body(*static_cast<State*>(state))).node(); }
    Make make;
    Body body;
};
template<class Make, class Body> View Component(Make make, Body body) {
    return View(std::make_shared<StatefulNode<Make, Body>>(std::move(make), std::move(body)));
}

// ------------------------------------------------------------------------------------------------ behind the modifiers
template<class T>
View View::sheet(Published<std::optional<T>>& item, std::function<View(const std::type_identity_t<T>&)> content) const {
    // What is shown stays as it was while the sheet closes.
    const auto shown = item.get();
    return sheet(Binding<bool>(shown.has_value(), [&item](bool) { item = std::nullopt; }),
                 [shown, content = std::move(content)] { return shown ? content(*shown) : View(); });
}

View onChangeOf(const View& view, std::any value, std::function<bool(const std::any&, const std::any&)> same,
                std::function<void(const std::any&)> action);
template<class T> View View::onChange(T value, std::function<void(const std::type_identity_t<T>&)> action) const {
    return onChangeOf(
        *this, std::move(value),
        [](const std::any& a, const std::any& b) { return std::any_cast<const T&>(a) == std::any_cast<const T&>(b); },
        [action = std::move(action)](const std::any& value) { action(std::any_cast<const T&>(value)); });
}

} // namespace UI

#include "Platform/UI/Shape.h" // IWYU pragma: export
