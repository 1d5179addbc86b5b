#pragma once
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/View.h"

namespace UI {

class ScrollElement;

// Moves a Scroll from outside: a body's state, given to the Scroll.
//
//   Component([&](Scroller& scroller) {
//       return Column(8, {Text("Newest").onPress([&] { scroller.toRow(newest); }), Scroll({.scroller = &scroller},
//       rows)});
//   })
class Scroller {
public:
    Scroller() = default;
    Scroller(const Scroller&) = delete;
    // Also one that is only added in this turn; `align` says where in the window it shall stand.
    void toRow(const QString& key, Qt::Alignment align = Center);

private:
    friend ScrollElement;
    ScrollElement* m_scroll = nullptr;
    Platform::Lifetime m_lifetime;
};

struct Scrolling {
    Qt::Orientations axes = Qt::Vertical;
    bool indicators = true;
    bool followsEnd = false; // stays at the end while rows are added, until one scrolls away from it
    Scroller* scroller = nullptr;
};
View Scroll(const Scrolling& scrolling, const View& content);
inline View Scroll(const View& content) { return Scroll({}, content); }

// Rows under each other, of which only those in sight exist: a row's own state ends when it is scrolled away. Each is
// a component. `key` tells items apart as in `each`.
struct Rows {
    qsizetype count = 0;
    std::function<QString(qsizetype)> key;
    std::function<View(qsizetype)> build;
};
template<class Items, class Key, class Build> Rows rowsOf(Items items, Key key, Build build) {
    auto shared = std::make_shared<const Items>(std::move(items));
    return {qsizetype(shared->size()), [=](qsizetype i) { return keyText(std::invoke(key, (*shared)[i])); },
            [=](qsizetype i) { return View(build((*shared)[i])); }};
}
View LazyColumn(double spacing, Qt::Alignment align, Rows rows);
template<class Items, class Key, class Build>
View LazyColumn(double spacing, Qt::Alignment align, Items items, Key key, Build build) {
    return LazyColumn(spacing, align, rowsOf(std::move(items), std::move(key), std::move(build)));
}
template<class Items, class Key, class Build> View LazyColumn(double spacing, Items items, Key key, Build build) {
    return LazyColumn(spacing, Center, std::move(items), std::move(key), std::move(build));
}

// Rows side by side, in a Scroll that moves sideways; only those in sight exist.
View LazyRow(double spacing, Rows rows);

} // namespace UI
