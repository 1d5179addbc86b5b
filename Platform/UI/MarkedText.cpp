/*
 * Takes the backticks out of a text and records where the code stood, up to the first empty line.
 */
#include "Platform/UI/MarkedText.h"
#include <QRegularExpression>

namespace UI {

MarkedText MarkedText::read(const QString& marked) {
    if (!marked.contains(u'`')) return {marked};
    // Not `this', as many command-line tools quote.
    static const QRegularExpression mark(QStringLiteral("(?<!`)`([^`'\n]+)`(?!`)"));
    // Without an empty line indexOf gives -1, and left(-1) is the whole text.
    const QString prose = marked.left(marked.indexOf(QStringLiteral("\n\n")));
    MarkedText read;
    qsizetype from = 0;
    for (const auto& match : mark.globalMatch(prose)) {
        read.text += QStringView(prose).sliced(from, match.capturedStart() - from);
        // "Run `ls` now" gives "Run ls now" with a part at 4 of length 2.
        read.code << Part{read.text.size(), match.capturedLength(1)};
        read.text += match.capturedView(1);
        from = match.capturedEnd();
    }
    read.text += QStringView(marked).sliced(from);
    return read;
}

} // namespace UI
