#pragma once
#include <QString>
#include <QTextBoundaryFinder>
#include <limits>

namespace Platform {

// Characters as a reader counts them: no letter is parted from its accent. The names of files also have a limit in
// bytes of UTF-8.
inline QString firstCharacters(const QString& text, qsizetype most,
                               qsizetype mostBytes = std::numeric_limits<qsizetype>::max()) {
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

// A file's name with its ending; cut before that where no drive would take the whole.
inline QString fittingName(const QString& name, const QString& ending = {}, qsizetype mostBytes = 255) {
    return firstCharacters(name, name.size(), mostBytes - ending.toUtf8().size()) + ending;
}

// GNOME looks for web addresses in notifications, and in titles of windows that want attention. After "www." each
// further mark in a row doubles the time that it takes: with forty, the whole desktop stands still for days.
inline QString withFewMarksInARow(QString text) {
    constexpr QStringView marks = u"`!()[]{};:'\".,<>?«»“”‘’\u200E\u200F\u202A\u202C";
    int inARow = 0;
    return text.removeIf([&](QChar c) { return (inARow = marks.contains(c) ? inARow + 1 : 0) > 8; });
}

// Why a program failed, for a message: before that, it tells of other things, and a guest may tell so much that laying
// it out would hold the windows up.
inline QString lastWords(const QString& said) { return said.trimmed().right(3000).section(u'\n', -6); }

} // namespace Platform
