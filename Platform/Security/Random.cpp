/*
 * Fills an array of the asked length from OpenSSL's generator, and throws rather than return bytes
 * that weren't filled.
 */
#include "Platform/Security/Random.h"
#include "Platform/Foundation/Error.h"
#include <openssl/rand.h>

namespace Platform::Security {

QByteArray randomBytes(qsizetype count) {
    QByteArray bytes(count, Qt::Uninitialized);
    if (RAND_bytes(reinterpret_cast<uchar*>(bytes.data()), int(count)) != 1)
        throw Error(translated("The system gives no random numbers."));
    return bytes;
}

} // namespace Platform::Security
