#pragma once
#include "Platform/Foundation/SystemError.h"
#include <QCoreApplication>
#include <QString>
#include <exception>

namespace Platform {

// A text for people. It is written in English; the application may install a translator for the context "Platform".
inline QString translated(const char* text) { return QCoreApplication::translate("Platform", text); }

// What every failure that a person may read derives from: an engine's error adds its kind and what it concerns.
class Error : public std::exception {
public:
    explicit Error(QString text, QString detail = {})
        : m_text(std::move(text))
        , m_detail(std::move(detail))
        , m_what(m_text.toUtf8()) {}
    const QString& text() const { return m_text; }
    const QString& detail() const { return m_detail; } // what people needn't read, for the log
    const char* what() const noexcept override { return m_what.constData(); }

private:
    QString m_text, m_detail;
    QByteArray m_what;
};

// The text of any caught failure, ours or the library's.
inline QString errorText(const std::exception& error) { return QString::fromUtf8(error.what()); }

// What the log is told beside it; often empty.
inline QString errorDetail(const std::exception& error) {
    const auto* ours = dynamic_cast<const Error*>(&error);
    return ours ? ours->detail() : QString();
}

} // namespace Platform
