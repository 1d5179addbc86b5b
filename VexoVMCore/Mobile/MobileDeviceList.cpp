#include "VexoVMCore/Mobile/MobileDeviceList.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"
#include "VexoVMCore/Mobile/MobileNames.h"

using namespace Qt::StringLiterals;
using namespace Platform;

static double secondsSince2001() { return double(QDateTime::currentMSecsSinceEpoch() - 978'307'200'000) / 1000; }

MobileDeviceList::MobileDeviceList(QString file) : m_file(std::move(file)) {
    try {
        if (QFileInfo::exists(m_file)) m_devices = m_document.read<QList<MobilePairedDevice>>(Files::read(m_file));
    } catch (const Error&) { // the phones pair again
    }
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
            return device;
        }
    return {};
}

QCoro::Task<> MobileDeviceList::save() {
    const auto saved = std::make_shared<QPromise<void>>();
    saved->start();
    m_saves.async([saved, file = m_file, bytes = m_document.write(m_devices)] {
        try {
            Files::makeFolder(QFileInfo(file).path());
            Files::replace(file, bytes, Files::privateFile);
        } catch (const std::exception&) {
            saved->setException(std::current_exception());
        }
        saved->finish();
    });
    co_await BackgroundWork<void>(saved->future());
}
