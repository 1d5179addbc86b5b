#include "VexoVMCore/Mobile/VMMobileBridgeServer.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Mobile/LanAddresses.h"

using namespace Qt::StringLiterals;

VMMobileBridgeServer::VMMobileBridgeServer(QString hostName, QString appVersion, const QString& storageDirectory)
    : hostName(std::move(hostName))
    , appVersion(std::move(appVersion))
    , m_dropStagingDirectory(storageDirectory + u"/MobileDropStaging"_s)
    , m_devices(storageDirectory + u"/mobile-paired-devices.json"_s) {}

quint16 VMMobileBridgeServer::start(quint16 preferredPort, bool advertiseBonjour) {
    if (m_listener) return m_listener->port();
    m_lastError.reset();
    if (!m_pin.isValid()) replacePIN();
    if (!m_stagingSwept) // of what a program that was killed left there
        m_stagingSwept =
            Platform::inBackground([folder = m_dropStagingDirectory] { QDir(folder).removeRecursively(); });

    for (const quint16 port : {preferredPort, quint16(0)})
        if (!m_listener) m_listener = listen(port);
    if (!m_listener)
        m_lastError = vexoText("Unable to bind Mobile Bridge TCP listener.", "Mobil Köprü TCP dinleyicisi açılamadı.");
    else if (advertiseBonjour)
        announce();
    publishStatus();
    return m_listener ? m_listener->port() : 0;
}

void VMMobileBridgeServer::announce() {
    m_announcement.emplace(Platform::ServiceAnnouncement::Service{hostName, bonjourServiceType, m_listener->port()},
                           [this] { publishStatus(); });
}

void VMMobileBridgeServer::moveTo(quint16 port) {
    auto listener = m_listener ? listen(port) : nullptr;
    if (!listener) return;
    m_formerListener = std::exchange(m_listener, std::move(listener));
    if (m_announcement) announce();
    publishStatus();
}

std::unique_ptr<Platform::Http::Server> VMMobileBridgeServer::listen(quint16 port) {
    const Platform::Http::Server::Options options{
        .port = port, .accept = Platform::Accept::everyone, .refusal = refuse};
    try {
        return std::make_unique<Platform::Http::Server>([this](Request request) { return answer(std::move(request)); },
                                                        options);
    } catch (const Platform::Error&) {
        return {};
    }
}

void VMMobileBridgeServer::stop() {
    m_announcement.reset();
    m_listener.reset();
    m_formerListener.reset();
    m_devices.saveSightings();
    publishStatus();
}

bool VMMobileBridgeServer::isAnnouncementPending() const {
    return m_announcement && m_announcement->state() == Platform::ServiceAnnouncement::State::pending;
}

MobileBridgeStatus VMMobileBridgeServer::currentStatus() const {
    return {.isListening = m_listener != nullptr,
            .isAnnounced = m_announcement && m_announcement->state() == Platform::ServiceAnnouncement::State::announced,
            .port = m_listener ? m_listener->port() : quint16(0),
            .lanAddresses = discoverLocalLANAddresses(),
            .pairingPIN = m_pin.digits(),
            .pairingPINExpiresAt = m_pin.expiresAt(),
            .pairedDevices = m_devices.all(),
            .lastActivitySummary = m_lastActivitySummary,
            .lastError = m_lastError};
}

void VMMobileBridgeServer::publishStatus() const {
    if (onStatusChanged) onStatusChanged(currentStatus());
}

void VMMobileBridgeServer::recordActivity(const QString& summary) {
    m_lastActivitySummary = summary;
    publishStatus();
}

// The old one is void even when no new one can be made.
void VMMobileBridgeServer::replacePIN() {
    m_pin = {};
    try {
        m_pin = MobilePairingPIN::make();
    } catch (const Platform::Error& error) {
        m_lastError = error.text();
    }
}

QString VMMobileBridgeServer::rotatePairingPIN() {
    replacePIN();
    publishStatus();
    if (!m_pin.isValid()) throw Platform::Error(*m_lastError);
    return m_pin.digits();
}

void VMMobileBridgeServer::renewPairingPIN(const QDateTime& now) {
    if (m_pin.isValid(now)) return;
    const MobilePairingPIN expired = m_pin;
    replacePIN();
    m_pin.rememberGuessesAt(expired);
    publishStatus();
}

QCoro::Task<> VMMobileBridgeServer::followDeviceFile() {
    const auto contents = co_await m_devices.foreignContents();
    if (!contents) co_return;
    m_devices.takeOver(*contents);
    publishStatus();
}

QCoro::Task<> VMMobileBridgeServer::revokeDevice(QUuid id) {
    m_devices.remove(id);
    recordActivity(u"Revoked paired mobile device"_s);
    co_await followDeviceFile(); // saving mustn't let those in again that were removed there
    m_devices.remove(id);
    co_await m_devices.save();
}

QCoro::Task<> VMMobileBridgeServer::revokeAllDevices() {
    m_devices.clear();
    recordActivity(u"Revoked all paired mobile devices"_s);
    return m_devices.save();
}
