#pragma once
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"
#include <QString>

// The values of a proof key for code exchange (RFC 7636).
namespace VexoPKCECrypto {

inline QString base64URL(const QByteArray& bytes) {
    return QString::fromLatin1(bytes.toBase64(QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals));
}
inline QString randomBase64URL(int byteCount) { return base64URL(Platform::Security::randomBytes(byteCount)); }
inline QString sha256Base64URL(const QString& text) { return base64URL(Platform::Security::Sha256::of(text.toUtf8())); }

} // namespace VexoPKCECrypto
