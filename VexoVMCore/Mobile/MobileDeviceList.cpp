#include "VexoVMCore/Mobile/MobileDeviceList.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"
#include "VexoVMCore/Mobile/MobileNames.h"
#include <sys/stat.h>

using namespace Qt::StringLiterals;
using namespace Platform;

struct MobileDeviceList::FileState {
    FileState() = default;
    explicit FileState(const QString& file) { // throws where its drive can't tell
        struct stat status {};
        if (!hasFile(file) || ::stat(QFile::encodeName(file).constData(), &status) != 0) return;
        node = status.st_ino;
        size = status.st_size;
        changed = status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec;
    }
    quint64 node = 0; // 0: there is none
    qint64 size = 0, changed = 0;
    bool operator==(const FileState&) const = default;
};

static double secondsSince2001() { return double(QDateTime::currentMSecsSinceEpoch() - 978'307'200'000) / 1000; }

MobileDeviceList::MobileDeviceList(QString file) : m_file(std::move(file)), m_left(std::make_shared<FileState>()) {
    try {
        const FileState now(m_file);
        if (now.node) takeOver(OwnFiles::read(m_file));
        *m_left = now;
    } catch (const Files::Error&) { // the phones are let in once it can be read
    }
}

BackgroundWork<std::optional<QByteArray>> MobileDeviceList::foreignContents() {
    return m_saves.run([file = m_file, left = m_left]() -> std::optional<QByteArray> {
        try {
            const FileState now(file);
            if (now == *left) return {};
            const QByteArray contents = now.node ? OwnFiles::read(file) : QByteArray();
            *left = now;
            return contents;
        } catch (const Files::Error&) { // that is no word of anybody's
            return {};
        }
    });
}

void MobileDeviceList::takeOver(const QByteArray& contents) {
    const QList<MobilePairedDevice> before = std::exchange(m_devices, {});
    m_document = {};
    try {
        m_devices = m_document.read<QList<MobilePairedDevice>>(contents);
    } catch (const Error&) { // it names nobody
    }
    for (MobilePairedDevice& device : m_devices)
        for (const MobilePairedDevice& known : before)
            if (known.id == device.id) device.lastSeenAt = std::max(device.lastSeenAt, known.lastSeenAt);
}

MobileDeviceList::Admission MobileDeviceList::add(const QString& name, const QString& platform) {
    const QByteArray token = Security::randomBytes(32).toHex();
    const double now = secondsSince2001();
    m_devices.prepend({.id = QUuid::createUuid(),
                       .name = sanitizeDisplayName(name, u"Mobile Device"_s),
                       .platform = sanitizeDisplayName(platform.toLower(), u"mobile"_s),
                       .tokenHashHex = Security::Sha256::hex(token),
                       .pairedAt = now,
                       .lastSeenAt = now});
    return {m_devices.first(), QString::fromLatin1(token)};
}

void MobileDeviceList::remove(const QUuid& id) {
    m_devices.removeIf([&](const MobilePairedDevice& device) { return device.id == id; });
}

void MobileDeviceList::clear() {
    m_devices.clear();
    m_document = {}; // those that only a newer version can read go as well
}

std::optional<MobilePairedDevice> MobileDeviceList::authenticate(const QByteArray& token) {
    if (token.size() < 32) return {};
    const QByteArray hash = Security::Sha256::hex(token).toLatin1();
    for (MobilePairedDevice& device : m_devices)
        if (Security::constantTimeEqual(hash, device.tokenHashHex.toUtf8())) {
            device.lastSeenAt = secondsSince2001();
            m_hasSightings = true;
            return device;
        }
    return {};
}

QCoro::Task<> MobileDeviceList::save() {
    m_hasSightings = false;
    co_await m_saves.run([file = m_file, left = m_left, bytes = m_document.write(m_devices)] {
        Files::makeFolder(QFileInfo(file).path());
        OwnFiles::replace(file, bytes, Files::privateFile);
        *left = FileState(file);
    });
}

void MobileDeviceList::saveSightings() {
    if (!std::exchange(m_hasSightings, false)) return;
    m_saves.async([file = m_file, left = m_left, bytes = m_document.write(m_devices)] {
        try {
            if (FileState(file) != *left) return;
            OwnFiles::replace(file, bytes, Files::privateFile);
            *left = FileState(file);
        } catch (const Files::Error&) { // they are only a help
        }
    });
}
