#pragma once
#include <QByteArray>

namespace Platform::Security {

// Bytes that nobody can foresee: for keys, tokens, salts and nonces. Throws where the system has none.
QByteArray randomBytes(qsizetype count);

} // namespace Platform::Security
