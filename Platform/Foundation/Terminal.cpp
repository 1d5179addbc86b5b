#include "Platform/Foundation/Terminal.h"
#include <cstdio>

namespace Platform::Terminal {

QString visible(QString text) {
    QString result;
    text.replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
    for (const QChar c : std::as_const(text))
        if (c.category() == QChar::Other_Control && c != u'\n' && c != u'\t')
            result += QStringLiteral("\\x%1").arg(c.unicode(), 2, 16, QLatin1Char('0'));
        else
            result += c;
    return result;
}

QString message(const QString& text) { return visible(text.trimmed()).replace(u'\n', QStringLiteral("\n    ")); }

static void write(std::FILE* stream, const QString& text) {
    const QByteArray bytes = visible(text).toLocal8Bit() + '\n';
    std::fwrite(bytes.constData(), 1, size_t(bytes.size()), stream);
    std::fflush(stream);
}

void print(const QString& text) { write(stdout, text); }
void complain(const QString& text) { write(stderr, text); }

void guardLog() {
    static QtMessageHandler usual;
    usual = qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& context, const QString& text) {
        usual(type, context, message(text));
    });
}

} // namespace Platform::Terminal
