/*
 * Runs the bridge that phones connect to, from the studio's launch to its end, and carries out
 * what the user asks of it: switching it on or off, changing its address, pairing, revoking and
 * testing. The bridge reports changes through onStatusChanged into mobileBridgeStatus, which the
 * other methods read. Requests are operations that return a text or throw, and report turns either
 * into mobileBridgeFeedback. Settings are saved before the bridge is started, since startBridge
 * takes its port from them.
 */
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Log/VexoAppVersion.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Phones/MobileBridgeHandlers.h"
#include "VexoVM/Controller/Shared/TypedPort.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QElapsedTimer>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static QString timeOfDay() { return QTime::currentTime().toString("HH:mm:ss"); }

VMStudioPhones::VMStudioPhones(VMStudioViewModel& studio)
    : VMStudioCapability(studio)
    , mobileBridge(QSysInfo::machineHostName(), VexoAppVersion::current().shortVersion, VMStore::defaultDirectory()) {
    on(studio.events.launched, [this] { configureMobileBridgeOnLaunch(); });
    on(studio.events.polled, [this] {
        // Tries on each poll to get back to the port in the settings while the bridge listens on
        // another.
        if (const quint16 wanted = takenPort()) mobileBridge.moveTo(wanted);
        if (!mobileBridgeStatus->isListening) return;
        Platform::spawn(mobileBridge.followDeviceFile());
        if (*this->studio.selectedSection == VMStudioSection::mobileCompanion) refreshStatus(); // who was seen when
    });
    on(studio.events.quitting, [this] { mobileBridge.stop(); });
}

// The handlers and the status callback are set before the bridge starts, so the first request
// finds its handlers and the first change of status isn't lost.
void VMStudioPhones::configureMobileBridgeOnLaunch() {
    mobileBridge.handlers = makeMobileBridgeHandlers(studio);
    mobileBridge.onStatusChanged = [this](const MobileBridgeStatus& status) { mobileBridgeStatus = status; };
    if (studio.settings->enableMobileBridge)
        Platform::onMainThread([this, alive = lifetime()] { // the first window doesn't wait for it
            // The posted call may run after this object has gone, so the token is tested before
            // the members are used.
            if (alive) mobileBridge.start(studio.settings->mobileBridgePort, true);
        });
}

// Gives the port from the settings if the bridge listens on a different one, otherwise 0 for
// nothing to do. With 9000 wanted and 9001 in use it gives 9000; with the bridge stopped it gives
// 0.
quint16 VMStudioPhones::takenPort() const {
    const quint16 wanted = studio.settings->mobileBridgePort;
    return mobileBridgeStatus->isListening && mobileBridgeStatus->port != wanted ? wanted : 0;
}

// Success and failure replace the feedback, but Declined leaves it alone, so that the text of the
// later request stays.
QCoro::Task<> VMStudioPhones::report(Operation operation) {
    try {
        const Outcome outcome = co_await operation;
        mobileBridgeFeedback = "✓ " + outcome.text;
    } catch (const Declined&) { // a later request has overtaken it
    } catch (const std::exception& error) {
        mobileBridgeFeedback = "✗ " + Platform::errorText(error);
    }
}

Operation VMStudioPhones::setMobileBridgeEnabled(bool on) {
    // Saved before the bridge is touched, so the choice stands even if the start fails.
    studio.updateSettings([on](VexoVMSettings& settings) { settings.enableMobileBridge = on; });
    if (on) co_return co_await startBridge();
    mobileBridge.stop();
    co_return {vexoText("Mobile Bridge stopped (0.0% idle CPU, zero open LAN ports).",
                        "Mobil Köprü kapatıldı (%0.0 boşta CPU, açık LAN portu yok).")};
}

Operation VMStudioPhones::startBridge() {
    const quint16 wanted = studio.settings->mobileBridgePort;
    // A return of 0 means that nothing listens. The bridge's own error is preferred, and the
    // general text is used only if it left none.
    if (mobileBridge.start(wanted, true) == 0)
        throw Platform::Error(mobileBridgeStatus->lastError.value_or(
            vexoText("Could not start Mobile Bridge listener on port {0}.", "{0} portunda Mobil Köprü başlatılamadı.",
                     {QString::number(wanted)})));
    // Listening begins before the announcement is settled. The wait, five seconds at most, lets
    // the text say which of the two it is.
    co_await Platform::until(*this, 5s, [this] { return !mobileBridge.isAnnouncementPending(); });

    const MobileBridgeStatus& status = *mobileBridgeStatus;
    // The bridge may have been stopped during the wait, by switching it off for example. Declined
    // then keeps this request from overwriting the newer feedback.
    if (!status.isListening) throw Declined();
    const QString announcement = status.isAnnounced
                                     ? vexoText("mDNS _vexovm-mobile._tcp active", "mDNS _vexovm-mobile._tcp açık")
                                     : vexoText("not announced by Avahi: pair by QR code or address",
                                                "Avahi ile duyurulmuyor: QR kod veya adresle eşleştirin");
    co_return {vexoText("Mobile Bridge online on {0}:{1} ({2})", "Mobil Köprü aktif: {0}:{1} ({2})",
                        {resolvedMobileBridgeDisplayHost(), QString::number(status.port), announcement})};
}

Operation VMStudioPhones::applyAddress(QString host, QString port) {
    constexpr quint16 firstUnprivileged = 1024;
    studio.updateSettings(
        [&](VexoVMSettings& settings) { settings.mobileBridgeExternalHost = host.trimmed(); }); // whatever the port is
    // A blank field means the port already saved, not an error.
    const quint16 wanted = port.trimmed().isEmpty() ? studio.settings->mobileBridgePort : typedPort(port);
    // Ports below 1024 are refused here without an attempt to open them, using the system's own
    // words for a denied permission. The saved port and a running bridge stay as they are.
    if (wanted < firstUnprivileged) {
        const QString number = QString::number(wanted), reason = Platform::systemError(EACCES);
        throw Platform::Error(vexoText("Port {0} can't be opened: {1}", "Port {0} açılamıyor: {1}", {number, reason}));
    }
    studio.updateSettings([&](VexoVMSettings& settings) { settings.mobileBridgePort = wanted; });
    if (!mobileBridgeStatus->isListening)
        co_return {vexoText("Saved Mobile Bridge address settings.", "Mobil Köprü adres ayarları kaydedildi.")};
    // Stopped first, as a running bridge still holds the old port. startBridge then reads the one
    // just saved.
    mobileBridge.stop();
    co_return co_await studio.requested(startBridge());
}

QString VMStudioPhones::resolvedMobileBridgeDisplayHost() const {
    const QString custom = studio.settings->mobileBridgeExternalHost.trimmed();
    return custom.isEmpty() ? mobileBridgeStatus->lanAddresses.value(0, "127.0.0.1") : custom;
}

// There is a payload only while the bridge listens and has a PIN, so callers can take its absence
// as "can't pair now".
std::optional<MobilePairingPayload> VMStudioPhones::currentMobilePairingPayload() const {
    const MobileBridgeStatus& status = *mobileBridgeStatus;
    if (!status.isListening || status.pairingPIN.isEmpty()) return {};
    return MobilePairingPayload{mobileProtocolVersion, mobileBridge.hostName, resolvedMobileBridgeDisplayHost(),
                                status.port, status.pairingPIN};
}

QString VMStudioPhones::pairingInvitation() {
    if (!studio.settings->enableMobileBridge) return {};
    if (!mobileBridgeStatus->isListening)
        return vexoText("Phones can't be paired: ", "Telefonlar eşleştirilemiyor: ") +
               mobileBridgeStatus->lastError.value_or(QString());
    mobileBridge.rotatePairingPIN();
    // The payload is built from mobileBridgeStatus and not from the bridge itself, so the refresh
    // has to come between the new PIN and the payload.
    refreshStatus();
    const auto payload = currentMobilePairingPayload();
    const QString pin = payload->pin, link = payload->pairingURI();
    return vexoText("To pair a phone, enter the PIN {0} within 10 minutes, or open {1}",
                    "Telefon eşleştirmek için 10 dakika içinde {0} PIN'ini girin veya şunu açın: {1}", {pin, link});
}

Operation VMStudioPhones::rotateMobilePairingPIN() {
    const QString pin = mobileBridge.rotatePairingPIN();
    // Only the length is logged, as the PIN itself lets a phone pair.
    studio.logger.info(u"Rotated Mobile Bridge pairing PIN (len=%1)"_s.arg(pin.size()), "mobile");
    co_return {vexoText("Generated fresh 6-digit pairing PIN (valid 10 min) at {0}.",
                        "Yeni 6 haneli eşleştirme PIN'i üretildi (10 dk geçerli) · {0}.", {timeOfDay()})};
}

Operation VMStudioPhones::copyMobilePairingURI() {
    refreshStatus();
    const auto payload = currentMobilePairingPayload();
    if (!payload)
        throw Platform::Error(vexoText("Turn on Mobile Bridge first to generate a pairing link.",
                                       "Eşleştirme bağlantısı oluşturmak için önce Mobil Köprüyü açın."));
    studio.desktop.setClipboardText(payload->pairingURI(), true);
    co_return {vexoText("Copied concealed-clipboard pairing URI for {0}:{1}.",
                        "{0}:{1} için eşleştirme bağlantısı korumalı panoya kopyalandı.",
                        {payload->hostAddress, QString::number(payload->port)})};
}

// Takes the failure as a value, so that it can be reworded: a failed save doesn't undo the
// revocation, which holds until the program quits.
Operation VMStudioPhones::revoked(QCoro::Task<> revocation, QString text) {
    const Platform::Failure unsaved = co_await Platform::Failure::of(std::move(revocation));
    if (!unsaved) co_return {text};
    throw Platform::Error(
        vexoText("Revoked only until VexoVM quits, since the list of devices could not be saved: ",
                 "Cihaz listesi kaydedilemediği için iptal yalnızca VexoVM kapanana kadar geçerli: ") +
        unsaved.text());
}

Operation VMStudioPhones::revokeMobileDevice(MobilePairedDevice device) {
    return revoked(mobileBridge.revokeDevice(device.id),
                   vexoText("Revoked '{0}' — token invalidated immediately.",
                            "'{0}' cihazının erişimi anında iptal edildi.", {device.name}));
}

Operation VMStudioPhones::revokeAllMobileDevices() {
    // Counted before the revocation begins, since the list no longer has these devices afterwards.
    const QString count = QString::number(mobileBridge.currentStatus().pairedDevices.size());
    return revoked(mobileBridge.revokeAllDevices(),
                   vexoText("Revoked {0} paired mobile device(s).",
                            "{0} eşleştirilmiş mobil cihazın tamamı iptal edildi.", {count}));
}

Operation VMStudioPhones::runMobileBridgeSelfCheck() {
    if (!mobileBridgeStatus->isListening)
        throw Platform::Error(vexoText("Mobile Bridge is OFF — enable it first to run a live health check.",
                                       "Mobil Köprü kapalı — canlı sağlık testi için önce açın."));
    const QString port = QString::number(mobileBridgeStatus->port);
    isRunningMobileSelfCheck = true;
    // Resets the flag on every way out, the exceptions included. Without it a failed check would
    // look as if it were still running.
    const auto ended = atExit([this] { isRunningMobileSelfCheck = false; });
    // Written directly, because the text of an operation arrives only at its end and this one is
    // for the meantime.
    mobileBridgeFeedback =
        vexoText("1/2 Probing localhost:{0}/api/v1/health…", "1/2 localhost:{0}/api/v1/health test ediliyor…", {port});
    QElapsedTimer clock;
    clock.start();
    try {
        // Asks over the loopback address, so the check shows that the bridge answers on this host,
        // not that a phone can reach it through the network.
        const Platform::Http::Request request{.url = QUrl("http://127.0.0.1:" + port + "/api/v1/health"),
                                              .timeout = 3s};
        const auto response = co_await Platform::Http::send(request);
        const auto health = Json::read<MobileHealthResponse>(response.body);
        co_return {
            vexoText("Healthy (HTTP {0} · {1} ms · v{2} · {3} VMs ready) · {4}",
                     "Sağlıklı (HTTP {0} · {1} ms · v{2} · {3} VM hazır) · {4}",
                     {response.status, clock.elapsed(), health.appVersion, studio.machines->size(), timeOfDay()})};
    } catch (const Platform::Error& error) {
        // Puts the name of the check before the reason. Exceptions other than Platform::Error pass
        // through unchanged.
        throw Platform::Error(vexoText("Health check failed: ", "Sağlık testi başarısız: ") + error.text());
    }
}
