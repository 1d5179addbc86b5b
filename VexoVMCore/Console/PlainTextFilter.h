#pragma once
#include <QString>
#include <QStringDecoder>

// Turns what a console writes into plain text: UTF-8 is decoded, terminal escape sequences vanish, CR LF becomes LF.
// The bytes may be cut anywhere: what may still become a character, a sequence or a line end is held back until it is.
class PlainTextFilter {
public:
    void append(QByteArrayView bytes, QString& plain);
    void append(QStringView text, QString& plain);
    void finish(QString& plain); // nothing more comes: what is held back was text

private:
    enum class State { text, escape, parameters, intermediates, command, commandEscape };
    bool continuesSequence(QChar c);
    void emitText(QStringView text, QString& plain);

    QStringDecoder m_decoder{QStringDecoder::Utf8};
    QString m_decoded;
    State m_state = State::text;
    QString m_held; // the sequence so far
    bool m_carriageReturn = false;
};
