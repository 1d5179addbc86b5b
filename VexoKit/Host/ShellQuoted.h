#pragma once
#include <QRegularExpression>

// The text as one word of a POSIX shell's command line, whatever is in it. A harmless one stays as it is.
inline QString shellQuoted(QString text) {
    static const QRegularExpression harmless(QStringLiteral(R"(\A[\p{L}\p{N}_@%+:,./-]+\z)"));
    return harmless.match(text).hasMatch() ? text : u'\'' + text.replace(u'\'', QStringLiteral(R"('\'')")) + u'\'';
}
