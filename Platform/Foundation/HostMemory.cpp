/*
 * Works out the host's memory, swap and memory pressure from text files of the kernel and the
 * device manager. Each path is put behind root, so a folder with copies of these files can take
 * the host's place. A file that can't be read counts as empty, and its figures as 0. swapDevices()
 * serves both samples: one adds up what is free on disks, the other looks at where swapped memory
 * ends up.
 */
#include "Platform/Foundation/HostMemory.h"
#include "Platform/Foundation/Files.h"
#include <QDir>
#include <QFile>
#include <sys/stat.h>
#include <sys/sysmacros.h>

namespace Platform {

// The first match counts, so names are given with their colon: "Zswap:" can't match "Zswapped:".
// strtoull skips the blanks and stops after the digits.
static quint64 number(const QByteArray& text, QByteArrayView name) {
    const qsizetype at = QByteArrayView(text).indexOf(name);
    return at < 0 ? 0 : strtoull(text.constData() + at + name.size(), nullptr, 10);
}

struct SwapDevice {
    QString path;
    quint64 free = 0;
    bool isInMemory() const { return path.startsWith(QStringLiteral("/dev/zram")); }
};

static QList<SwapDevice> swapDevices(const QString& root) {
    QList<SwapDevice> devices;
    // The first line holds the headings. Size 8388604 and used 4 give 8388600 KiB, times 1024 in
    // bytes. Blanks in a path are written as \040, so they don't split it.
    for (const QByteArray& line : Files::contents(root + QStringLiteral("/proc/swaps")).split('\n').mid(1)) {
        const QByteArrayList words = line.simplified().split(' '); // file, type, size, used
        const QString path = QFile::decodeName(words.value(0).replace("\\040", " "));
        if (!path.isEmpty())
            devices.append({path, (words.value(2).toULongLong() - words.value(3).toULongLong()) * 1024});
    }
    return devices;
}

HostMemory HostMemory::sample(const QString& root) {
    HostMemory memory;
    const QByteArray text = Files::contents(root + QStringLiteral("/proc/meminfo"));
    const auto field = [&](QByteArrayView name) { return number(text, name) * 1024; };
    memory.total = field("MemTotal:");
    memory.available = field("MemAvailable:");
    memory.compressed = field("Zswap:");
    memory.swapTotal = field("SwapTotal:");
    memory.swapFree = field("SwapFree:");
    if (memory.swapFree > 0)
        for (const SwapDevice& device : swapDevices(root))
            if (!device.isInMemory()) memory.swapFreeOnDisk += device.free;
    return memory;
}

quint64 HostMemory::processesKilled(const QString& root) {
    // The line break and the blank make this match a whole key only.
    return number(Files::contents(root + QStringLiteral("/proc/vmstat")), "\noom_kill ");
}

quint64 HostMemory::installed(const QString& root) {
    // The device manager read the memory modules from the firmware's tables, which only root may.
    quint64 modules = 0;
    for (const QByteArray& line : Files::contents(root + QStringLiteral("/run/udev/data/+dmi:id")).split('\n'))
        if (line.startsWith("E:MEMORY_DEVICE_") && line.contains("_SIZE="))
            modules += line.sliced(line.indexOf('=') + 1).toULongLong();
    if (modules > 0) return modules;

    // Without them: the memory blocks that the kernel found. What the firmware keeps for itself is missing there.
    const QString folder = root + QStringLiteral("/sys/devices/system/memory");
    // The kernel writes this size in hexadecimal: 8000000 is 128 MiB.
    const quint64 blockSize =
        Files::contents(folder + QStringLiteral("/block_size_bytes")).trimmed().toULongLong(nullptr, 16);
    const qsizetype blocks = QDir(folder).entryList({QStringLiteral("memory*")}, QDir::Dirs).size();
    const quint64 found = qMax(blockSize * quint64(blocks), sample(root).total);
    // Rounded up to whole GiB, but only where that adds at most a sixteenth: 15.5 becomes 16, as
    // 0.5 is below 0.97, while 2.5 stays, as 0.5 is above 0.16.
    const quint64 whole = (found + (1 << 30) - 1) >> 30 << 30;
    return whole - found <= found / 16 ? whole : found;
}

// A device of dm-crypt, or one that lies on nothing but such devices.
static bool isEncryptedDevice(const QString& device) {
    if (Files::contents(device + QStringLiteral("/dm/uuid")).startsWith("CRYPT-")) return true;
    const auto below = QDir(device + QStringLiteral("/slaves")).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot);
    // all_of holds for an empty list, so a plain disk, with nothing below it, needs the first
    // check.
    return !below.isEmpty() && std::ranges::all_of(below, isEncryptedDevice, &QFileInfo::filePath);
}

// A swap device is looked up by name, a swap file by the device number of its file system, such as
// 253:0. A file that can't be examined, or a number that /sys doesn't list, counts as unprotected.
static bool isSwapProtected(const QString& root, const QString& path) {
    if (path.startsWith(QStringLiteral("/dev/")))
        return isEncryptedDevice(root + QStringLiteral("/sys/class/block/") + QFileInfo(path).fileName());
    struct stat file {};
    return ::stat(QFile::encodeName(root + path).constData(), &file) == 0 &&
           isEncryptedDevice(root +
                             QStringLiteral("/sys/dev/block/%1:%2").arg(major(file.st_dev)).arg(minor(file.st_dev)));
}

HostMemoryPressure HostMemoryPressure::sample(const QString& root) {
    HostMemoryPressure pressure;
    // The share of the last ten seconds in which some tasks, or all, waited for memory.
    const QByteArray stalls = Files::contents(root + QStringLiteral("/proc/pressure/memory"));
    const auto percent = [&](const QByteArray& name) {
        const qsizetype at = stalls.indexOf(name);
        return at < 0 ? 0 : stalls.sliced(at + name.size()).split(' ').first().toDouble();
    };
    // Full comes first: whenever all tasks wait, some do too, so the other order would never reach
    // critical.
    if (percent("full avg10=") >= 10)
        pressure.level = Level::critical;
    else if (percent("some avg10=") >= 10)
        pressure.level = Level::warning;

    for (const SwapDevice& device : swapDevices(root)) {
        // One unprotected device settles it; without any swap it stays true.
        pressure.swapEncrypted &= device.isInMemory() || isSwapProtected(root, device.path);
        if (!device.isInMemory()) continue;
        const QString figures = root + QStringLiteral("/sys/block/%1/mm_stat").arg(QFileInfo(device.path).fileName());
        // simplified() drops the padding before the first figure, which would otherwise shift the
        // third, the memory that the device takes in all.
        pressure.zramBytes += Files::contents(figures).simplified().split(' ').value(2).toULongLong();
    }
    return pressure;
}

} // namespace Platform
