#pragma once
#include <QList>
#include <QString>

enum class ShellQuoting : char {
    expands,      // bare, between double quotes, or in an ordinary here-document
    singleQuotes, // which can be closed and opened again
    verbatim,     // in a here-document whose end word is quoted
};

// How a POSIX shell takes each character of a script, as far as that shows without its grammar.
QList<ShellQuoting> shellQuotingOf(const QString& script);
