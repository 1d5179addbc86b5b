#pragma once
#include "Platform/Foundation/Files.h"
#include <QTemporaryDir>

// A fuzzer is one file that defines the first two of these. ./fuzz runs it.
namespace Fuzzer {

// Inputs that are accepted, and between them reach what is deep in the code.
QList<QByteArray> seeds();

// Throws Platform::Error where the input is refused. Any other exception is a finding.
void feed(const QByteArray& input);

// What no input may bring about, beside a crash.
inline void demand(bool holds, const char* rule) {
    if (!holds) qFatal("The input breaks a rule: %s", rule);
}

inline QString written(const QTemporaryDir& folder, const QString& name, const QByteArray& bytes) {
    Platform::Files::replace(folder.filePath(name), bytes);
    return folder.filePath(name);
}

// Hidden ones too.
inline QStringList namesIn(const QString& folder) {
    return QDir(folder).entryList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
}

} // namespace Fuzzer
