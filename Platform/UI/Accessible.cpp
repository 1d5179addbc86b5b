#include "Platform/UI/Accessible.h"

namespace UI {

QString textWithin(const Element& element) {
    QStringList texts;
    if (const auto own = element.reads(); !own.isEmpty()) texts << own;
    for (auto& child : element.children())
        if (const auto text = textWithin(*child); !text.isEmpty()) texts << text;
    return texts.join(' ');
}

} // namespace UI
