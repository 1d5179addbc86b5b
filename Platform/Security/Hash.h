#pragma once
#include <QByteArray>
#include <memory>

namespace Platform::Security {

// SHA-256 of bytes that come piece by piece.
class Sha256 {
public:
    Sha256();
    ~Sha256();
    void add(QByteArrayView bytes);
    QByteArray result(); // 32 bytes; ends the hash

    static QByteArray of(QByteArrayView bytes);
    static QString hex(QByteArrayView bytes); // 64 lower-case digits

private:
    struct Context;
    std::unique_ptr<Context> m_context;
};

// Takes as long whether the first byte differs or the last: for secrets that a stranger presents.
bool constantTimeEqual(QByteArrayView a, QByteArrayView b);

} // namespace Platform::Security
