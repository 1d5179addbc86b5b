#pragma once
#include "Platform/UI/Font.h"
#include <algorithm>

namespace UI {

// The fixed font sets letter after letter. There Arabic falls apart, the brackets of Hebrew face outwards and the marks
// of Thai collide, and it has no Chinese, Japanese or Korean: a sentence would change its font at each Latin word. Such
// texts get the ordinary font.
inline Font suited(Font font, const QString& text) {
    const auto isForeign = [](QChar letter) {
        return letter.isMark() || letter.direction() == QChar::DirR || letter.direction() == QChar::DirAL ||
               (letter >= QChar(0x2e80) && letter <= QChar(0xd7ff));
    };
    font.monospaced = font.monospaced && std::ranges::none_of(text, isForeign);
    return font;
}

} // namespace UI
