#pragma once
#include "Platform/Foundation/Published.h"
#include "Platform/UI/Fill.h"
#include "Platform/UI/Font.h"
#include <QHash>
#include <QLocale>
#include <any>
#include <memory>
#include <typeindex>

namespace UI {

using Platform::Published;
class Root;

// The language of every window. Setting it rebuilds them all, mirrored where people read from right to left.
Published<QLocale>& language();

// What a view inherits from those around it.
struct Environment {
    QLocale locale;
    bool mirrored = false; // leading is on the right
    Font font;
    Fill foreground{Qt::white};
    QColor tint{"#5aa9ff"};
    Fill ground{"#111624"}; // of sheets and popovers
    bool enabled = true;
    bool passThrough = false; // clicks go to what is behind

    int lineLimit = 0; // 0: as many lines as it takes
    Qt::TextElideMode truncation = Qt::ElideRight;
    double smallestScale = 1; // how far a text may shrink before it is cut
    Qt::Alignment textAlign = Qt::AlignLeft;

    Qt::Orientation axis = Qt::Vertical; // of the row or column around, for spacers and dividers

    Root* root = nullptr;
    QWidget* host = nullptr; // where an element puts its widget

    // Values of other types, such as the style of buttons: one a type.
    template<class T> T value() const {
        const auto it = more.find(typeid(T));
        return it == more.end() ? T() : std::any_cast<T>(*it);
    }
    template<class T> void setValue(T value) { more[typeid(T)] = std::move(value); }
    QHash<std::type_index, std::any> more;

    // What every window starts from; set once, before the first window.
    static Environment& base();
};
using EnvironmentPtr = std::shared_ptr<const Environment>;

} // namespace UI
