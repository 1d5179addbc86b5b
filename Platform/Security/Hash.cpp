/*
 * Computes SHA-256 through an OpenSSL context that the constructor starts, add() feeds and
 * result() finishes. The static of() and hex() do all of this for bytes that are at hand in one
 * piece.
 */
#include "Platform/Security/Hash.h"
#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace Platform::Security {

struct Sha256::Context {
    EVP_MD_CTX* value = EVP_MD_CTX_new();
    ~Context() { EVP_MD_CTX_free(value); }
};

Sha256::Sha256() : m_context(std::make_unique<Context>()) {
    if (EVP_DigestInit_ex(m_context->value, EVP_sha256(), nullptr) != 1) qFatal("SHA-256 is missing");
}

Sha256::~Sha256() = default;

void Sha256::add(QByteArrayView bytes) { EVP_DigestUpdate(m_context->value, bytes.data(), size_t(bytes.size())); }

QByteArray Sha256::result() {
    QByteArray digest(32, '\0');
    // No length is asked for, since SHA-256 fills exactly the 32 bytes made above.
    EVP_DigestFinal_ex(m_context->value, reinterpret_cast<uchar*>(digest.data()), nullptr);
    return digest;
}

QByteArray Sha256::of(QByteArrayView bytes) {
    Sha256 hash;
    hash.add(bytes);
    return hash.result();
}

QString Sha256::hex(QByteArrayView bytes) { return QString::fromLatin1(of(bytes).toHex()); }

bool constantTimeEqual(QByteArrayView a, QByteArrayView b) {
    // Different lengths return at once, so only the contents are compared in constant time.
    return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), size_t(a.size())) == 0;
}

} // namespace Platform::Security
