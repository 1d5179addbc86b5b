#include "Platform/Foundation/HostMemory.h"
#include <QDir>
#include <QFile>

namespace Platform {

static QByteArray contents(const QString& path) {
    QFile file(path);
    return file.open(QFile::ReadOnly) ? file.readAll() : QByteArray();
}

HostMemory HostMemory::sample(const QString& root) {
    HostMemory memory;
    const QByteArray text = contents(root + QStringLiteral("/proc/meminfo"));
    const auto field = [&](QByteArrayView name) -> quint64 {
        const qsizetype at = QByteArrayView(text).indexOf(name);
        return at < 0 ? 0 : strtoull(text.constData() + at + name.size(), nullptr, 10) * 1024;
    };
    memory.total = field("MemTotal:");
    memory.available = field("MemAvailable:");
    memory.compressed = field("Zswap:");
    memory.swapTotal = field("SwapTotal:");
    memory.swapFree = field("SwapFree:");
    return memory;
}

quint64 HostMemory::installed(const QString& root) {
    // The device manager read the memory modules from the firmware's tables, which only root may.
    quint64 modules = 0;
    for (const QByteArray& line : contents(root + QStringLiteral("/run/udev/data/+dmi:id")).split('\n'))
        if (line.startsWith("E:MEMORY_DEVICE_") && line.contains("_SIZE="))
            modules += line.sliced(line.indexOf('=') + 1).toULongLong();
    if (modules > 0) return modules;

    // Without them: the memory blocks that the kernel found. What the firmware keeps for itself is missing there.
    const QString folder = root + QStringLiteral("/sys/devices/system/memory");
    const quint64 blockSize = contents(folder + QStringLiteral("/block_size_bytes")).trimmed().toULongLong(nullptr, 16);
    const qsizetype blocks = QDir(folder).entryList({QStringLiteral("memory*")}, QDir::Dirs).size();
    const quint64 found = qMax(blockSize * quint64(blocks), sample(root).total);
    const quint64 whole = (found + (1 << 30) - 1) >> 30 << 30;
    return whole - found <= found / 16 ? whole : found;
}

} // namespace Platform
