/*
 * Derives keys from passwords and seals or opens data with AES-256-GCM through OpenSSL. An AesGcm
 * keeps one OpenSSL context through its life: the constructor gives it key, nonce and
 * authenticated bytes, apply() runs the data through it in order, and tag() or verify() ends it.
 * Failed calls become a CipherError by way of need(), except in verify(), which answers false.
 */
#include "Platform/Security/Cipher.h"
#include <openssl/evp.h>

namespace Platform::Security {
namespace {

const uchar* bytes(const QByteArray& array) { return reinterpret_cast<const uchar*>(array.constData()); }

void need(bool done, const char* what) {
    if (!done) throw CipherError(translated("The data can't be encrypted or decrypted."), QString::fromLatin1(what));
}

} // namespace

QByteArray deriveKey(const QByteArray& password, const QByteArray& salt, int iterations) {
    QByteArray key(AesGcm::keySize, '\0');
    need(PKCS5_PBKDF2_HMAC(password.constData(), int(password.size()), bytes(salt), int(salt.size()), iterations,
                           EVP_sha256(), int(key.size()), reinterpret_cast<uchar*>(key.data())) == 1,
         "No key can be derived.");
    return key;
}

struct AesGcm::Context {
    EVP_CIPHER_CTX* value = EVP_CIPHER_CTX_new();
    ~Context() { EVP_CIPHER_CTX_free(value); }
};

AesGcm::AesGcm(Direction direction, const QByteArray& key, const QByteArray& nonce, const QByteArray& authenticated)
    : m_context(std::make_unique<Context>()) {
    need(key.size() == keySize && nonce.size() == nonceSize, "The key or the nonce has the wrong length.");
    int size = 0;
    // GCM takes a 12-byte nonce unless told otherwise, so no length is set. An update without an
    // output buffer only feeds the authenticated bytes, and has to come before any data.
    need(EVP_CipherInit_ex(m_context->value, EVP_aes_256_gcm(), nullptr, bytes(key), bytes(nonce),
                           direction == Direction::seal) == 1 &&
             EVP_CipherUpdate(m_context->value, nullptr, &size, bytes(authenticated), int(authenticated.size())) == 1,
         "AES-256-GCM can't be set up.");
}

AesGcm::~AesGcm() = default;

void AesGcm::apply(char* data, qsizetype size) {
    while (size > 0) {
        // OpenSSL counts in int, so long data goes in pieces of at most 1 GiB: 2.5 GiB takes three
        // rounds, of 1, 1 and 0.5 GiB.
        const int piece = int(std::min<qsizetype>(size, 1 << 30));
        int done = 0;
        auto* place = reinterpret_cast<uchar*>(data);
        need(EVP_CipherUpdate(m_context->value, place, &done, place, piece) == 1 && done == piece,
             "The data is too long for one AES-GCM message.");
        data += piece;
        size -= piece;
    }
}

QByteArray AesGcm::tag() {
    QByteArray tag(tagSize, '\0');
    uchar rest[16];
    int size = 0;
    // The tag can be read only after the final call, which in GCM writes nothing to rest.
    need(EVP_CipherFinal_ex(m_context->value, rest, &size) == 1 &&
             EVP_CIPHER_CTX_ctrl(m_context->value, EVP_CTRL_GCM_GET_TAG, tagSize, tag.data()) == 1,
         "The data can't be sealed.");
    return tag;
}

bool AesGcm::verify(QByteArrayView tag) {
    uchar rest[16];
    int size = 0;
    // The length is checked first because OpenSSL reads tagSize bytes from the pointer. The tag
    // has to be set before the final call, which compares it.
    return tag.size() == tagSize &&
           EVP_CIPHER_CTX_ctrl(m_context->value, EVP_CTRL_GCM_SET_TAG, tagSize, const_cast<char*>(tag.data())) == 1 &&
           EVP_CipherFinal_ex(m_context->value, rest, &size) == 1;
}

} // namespace Platform::Security
