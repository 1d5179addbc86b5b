#pragma once
#include <QString>

// What a file's content is recognised by, as 64 lower-case hexadecimal digits. Throws Platform::Files::Error.
namespace VexoChecksum {

QString sha256(const QString& path, qsizetype chunkSize = 1 << 20);

// Of the size, the first and the last bytes only: quick on any size, and no proof.
QString partialFingerprint(const QString& path, qint64 sampleBytes);

} // namespace VexoChecksum
