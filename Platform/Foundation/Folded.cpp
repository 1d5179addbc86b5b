#include "Platform/Foundation/Folded.h"

using namespace Qt::StringLiterals;

QString Platform::folded(const QString& text) {
    QString plain = text.normalized(QString::NormalizationForm_KD).toCaseFolded();
    // The accents of Latin, Greek and Cyrillic letters: in other scripts such marks make another sound.
    plain.removeIf([](QChar c) { return c >= u'\u0300' && c <= u'\u036f'; });
    plain.replace(u'ß', u"ss"_s);
    for (QChar& c : plain) // these don't come apart
        c = c == u'ı' ? u'i' : c == u'ł' ? u'l' : c == u'ø' ? u'o' : c == u'đ' ? u'd' : c;
    return plain;
}

QString Platform::lowered(const QString& text) { return text.toLower().replace(u"i\u0307"_s, u"i"_s); }
