#include "Platform/Foundation/Folded.h"
#include <algorithm>

using namespace Qt::StringLiterals;

static QString foldedPart(const QString& text) {
    QString plain = text.normalized(QString::NormalizationForm_KD).toCaseFolded();
    // The accents of Latin, Greek and Cyrillic letters: in other scripts such marks make another sound.
    plain.removeIf([](QChar c) { return c >= u'\u0300' && c <= u'\u036f'; });
    plain.replace(u'ß', u"ss"_s);
    for (QChar& c : plain) // these don't come apart
        c = c == u'ı' ? u'i' : c == u'ł' ? u'l' : c == u'ø' ? u'o' : c == u'đ' ? u'd' : c;
    return plain;
}

// For each letter that comes apart, Qt moves all that follows, and it sorts a letter's marks one by one: whole notes of
// some megabytes would take it hours.
QString Platform::folded(const QString& text) {
    QString whole;
    for (qsizetype from = 0, to = 0; from < text.size(); from = to) {
        to = std::min(from + 50, text.size());
        while (to < text.size() && to < from + 100 && text[to].isMark()) ++to;
        if (to < text.size() && text[to].isLowSurrogate()) ++to;
        whole += foldedPart(text.sliced(from, to - from));
    }
    return whole;
}

QString Platform::lowered(const QString& text) { return text.toLower().replace(u"i\u0307"_s, u"i"_s); }
