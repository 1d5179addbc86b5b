#pragma once
#include <QString>
#include <exception>

namespace Platform {

// What every failure that a person may read derives from: an engine's error adds its kind and what it concerns.
class Error : public std::exception {
public:
    explicit Error(QString text) : m_text(std::move(text)), m_what(m_text.toUtf8()) {}
    const QString& text() const { return m_text; }
    const char* what() const noexcept override { return m_what.constData(); }

private:
    QString m_text;
    QByteArray m_what;
};

// The text of any caught failure, ours or the library's.
inline QString errorText(const std::exception& error) { return QString::fromUtf8(error.what()); }

} // namespace Platform
