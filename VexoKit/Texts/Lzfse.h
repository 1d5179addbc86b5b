#pragma once
#include "Platform/Foundation/Error.h"
#include <QByteArray>

// LZFSE, the compression of language packs. Debian has no package for it.
namespace Lzfse {

class Error : public Platform::Error {
    using Platform::Error::Error;
};

// Throws for damaged data, and for data that unpacks to more than `maximumSize` bytes.
QByteArray decompress(const QByteArray& data, qsizetype maximumSize);

} // namespace Lzfse
