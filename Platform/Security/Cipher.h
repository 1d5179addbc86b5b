#pragma once
#include "Platform/Foundation/Error.h"
#include <QByteArray>
#include <memory>

namespace Platform::Security {

class CipherError : public Error {
public:
    using Error::Error;
};

// A 32-byte key from a password: PBKDF2 with HMAC-SHA256. Takes a noticeable time by design: not on the main thread.
QByteArray deriveKey(const QByteArray& password, const QByteArray& salt, int iterations);

// AES-256-GCM over data of any length up to 64 GiB, a piece at a time and in place:
//
//   AesGcm cipher(AesGcm::Direction::open, key, nonce, header);
//   while (more) cipher.apply(buffer, size);
//   if (!cipher.verify(tag)) … throw away what was opened: it is forged, damaged, or the key is wrong
class AesGcm {
public:
    enum class Direction { seal, open };
    static constexpr int keySize = 32, nonceSize = 12, tagSize = 16;

    // `authenticated` stays in the clear, yet can't be changed unnoticed. A nonce serves once a key.
    AesGcm(Direction direction, const QByteArray& key, const QByteArray& nonce, const QByteArray& authenticated = {});
    ~AesGcm();
    void apply(char* bytes, qsizetype size);
    QByteArray tag();                // ends sealing
    bool verify(QByteArrayView tag); // ends opening

private:
    struct Context;
    std::unique_ptr<Context> m_context;
};

} // namespace Platform::Security
