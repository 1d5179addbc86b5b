#pragma once
#include <QString>
#include <gmock/gmock.h>

// So that a failed comparison shows texts, not their bytes. Every test has it, through the precompiled header.
inline void PrintTo(const QString& text, std::ostream* out) { *out << '"' << text.toStdString() << '"'; }
