#pragma once
#include <QList>
#include <QString>

namespace UI {

// A text that marks what is typed as `code`, without the marks. Below an empty line commands may stand that a stranger
// wrote: those stay as they are.
struct MarkedText {
    struct Part {
        qsizetype at = 0, length = 0;
    };
    QString text;
    QList<Part> code = {};

    static MarkedText read(const QString& marked);
};

} // namespace UI
