/*
 * Cuts a text to a number of graphemes and of UTF-8 bytes, whichever limit is met first.
 */
#include "Platform/Foundation/Characters.h"
#include <QTextBoundaryFinder>

namespace Platform {

QString firstCharacters(const QString& text, qsizetype most, qsizetype mostBytes) {
    // A UTF-16 unit takes at most three bytes in UTF-8, so 85 units surely fit into 255.
    if (text.size() <= most && text.size() <= mostBytes / 3) return text;
    QTextBoundaryFinder characters(QTextBoundaryFinder::Grapheme, text);
    qsizetype end = 0, bytes = 0;
    while (most-- > 0 && characters.toNextBoundary() > 0) {
        bytes += QStringView(text).sliced(end, characters.position() - end).toUtf8().size();
        if (bytes > mostBytes) break;
        end = characters.position();
    }
    return text.left(end);
}

} // namespace Platform
