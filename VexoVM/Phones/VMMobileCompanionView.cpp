/*
 * Builds the page on which phones are paired with this computer's bridge, out of cards that share
 * one VMStudioPhones. The cards read the bridge's state from it, and their clicks start its
 * operations, which are spawned through its report. While the pairing card is up, a one-second
 * timer asks it to renew the PIN and refresh its status. The studio and phones are captured by
 * reference throughout, so they must outlive the page.
 */
#include "VexoVM/Phones/VMMobileCompanionView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Phones/QRCode.h"
#include <QTimer>

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// Makes a click handler that starts an operation of phones and passes it through report. Args is
// deduced from both the member function and the values, so the two must agree exactly in type. The
// values are copied into the handler, as a click can come long after the row was built, and the
// operation is created at each click, not with the button.
template<class... Args>
auto reported(VMStudioPhones& phones, Operation (VMStudioPhones::*operation)(Args...), Args... args) {
    return [&phones, operation, args...] { Platform::spawn(phones.report((phones.*operation)(args...))); };
}

// Shared by the header's toggle and the pairing hint's button. The operation passes through the
// studio's requested before it reaches report, a step that handlers made by reported do not take.
void switchBridge(VMStudioViewModel& studio, bool on) {
    Platform::spawn(studio.phones().report(studio.requested(studio.phones().setMobileBridgeEnabled(on))));
}

// The notice's symbol stands for the message's mark.
View feedbackStrip(const QString& message) {
    // Each mark is one UTF-16 unit, and mid(2) drops it with the character after it: "✓ Copied"
    // becomes "Copied". A message without a mark is shown whole in the neutral colour.
    if (message.startsWith(u'✗'))
        return VexoNotice(message.mid(2), danger, {.symbol = "exclamationmark.triangle.fill"});
    if (message.startsWith(u'✓')) return VexoNotice(message.mid(2), success, {.symbol = "checkmark.circle.fill"});
    return when(!message.isEmpty(), [&] { return VexoNotice(message, textSecondary); });
}

View bridgeSwitch(VMStudioViewModel& studio) {
    const MobileBridgeStatus& status = *studio.phones().mobileBridgeStatus;
    const QString state = status.isListening ? vexoText("ONLINE :", "AÇIK :") + QString::number(status.port)
                                             : vexoText("OFF (0% CPU)", "KAPALI (%0 CPU)");
    // The toggle's value is what the status reports, not what was last clicked. The badge reads
    // the same field, so the two agree.
    const Binding<bool> isOn(status.isListening, [&studio](bool on) { switchBridge(studio, on); });
    return Group({VexoBadge(state, status.isListening ? success : textSecondary, {.dot = true, .size = 11}),
                  Toggle(View(), isOn).accessible(vexoText("Mobile Bridge", "Mobil Köprü"))});
}

View headerCard(VMStudioViewModel& studio) {
    return Component([&studio] {
        VMStudioPhones& phones = studio.phones();
        const View heading = VexoPageHeading(
            {.title = vexoText("VexoVM Mobile Companion (Android · iPhone · iPad)",
                               "VexoVM Mobil Kokpit Köprüsü (Android · iPhone · iPad)"),
             .subtitle = vexoText(
                 "Control this computer's VMs, 24 plugins, live Serial/SSH & VexoDrop from your phone or tablet "
                 "over LAN, Wi-Fi, or Tailscale.",
                 "Telefonunuzdan veya tabletinizden bu bilgisayardaki VM'leri, 24 eklentiyi, canlı Seri/SSH "
                 "konsolunu ve VexoDrop'u LAN, Wi-Fi veya Tailscale üzerinden yönetin."),
             .symbol = "iphone.and.arrow.forward.outward",
             .trailing = bridgeSwitch(studio)});
        const View actions =
            Flow(10, 8,
                 {VexoBusyButton(vexoText("Test Bridge Health", "Köprüyü Test Et"), "stethoscope",
                                 {.busy = *phones.isRunningMobileSelfCheck},
                                 reported(phones, &VMStudioPhones::runMobileBridgeSelfCheck)),
                  VexoButton(vexoText("New 6-Digit PIN", "Yeni 6 Haneli PIN"), "arrow.triangle.2.circlepath",
                             reported(phones, &VMStudioPhones::rotateMobilePairingPIN)),
                  VexoPrimaryButton(vexoText("Copy Pairing Link", "Eşleştirme Bağlantısını Kopyala"), "doc.on.doc",
                                    reported(phones, &VMStudioPhones::copyMobilePairingURI))});
        // lastError may be empty, so it is dereferenced in a callable behind the test. The notice
        // also needs a listening bridge.
        const MobileBridgeStatus& status = *phones.mobileBridgeStatus;
        return VexoCard(
            {heading, actions, feedbackStrip(*phones.mobileBridgeFeedback),
             when(status.isListening && status.lastError, [&] { return VexoNotice(*status.lastError, warning); }),
             when(phones.takenPort() != 0, [&] {
                 // takenPort is the port that was wanted, or 0 for none, and status.port is the
                 // one in use. With 49290 taken and the bridge on 49291, the text names them in
                 // that order.
                 const QString wanted = QString::number(phones.takenPort()), port = QString::number(status.port);
                 return VexoNotice(
                     vexoText("Another program has port {0}. Until it is free, phones reach the bridge on port {1}.",
                              "{0} portu başka bir programda. Boşalana kadar telefonlar köprüye {1} portundan ulaşır.",
                              {wanted, port}),
                     warning);
             })});
    });
}

// For as long as it is in view, the code leads a phone here and admits it, whatever network this computer joins.
struct PairingUpkeep {
    // The handler captures phones and not this object, and the timer is a member, so the ticks end
    // when the upkeep is destroyed. The first tick comes a second after construction; the page's
    // onAppear makes the same two calls for the time before it.
    explicit PairingUpkeep(VMStudioPhones& phones) {
        timer.callOnTimeout([&phones] {
            phones.mobileBridge.renewPairingPIN();
            phones.refreshStatus();
        });
        timer.start(std::chrono::seconds(1));
    }
    QTimer timer;
};

View pairingCode(const MobilePairingPayload& payload) {
    const QImage code = renderQRCodeImage(payload.pairingURI());
    const auto picture = [&] {
        // The width counts the margin. Dividing before multiplying rounds down to whole pixels a
        // module: 33 modules make an image 41 wide, 250 / 41 is 6, and the side is 246. This sits
        // in a callable because a null image has width 0, which must not be divided by.
        const int side = 250 / code.width() * code.width(); // modules of equal size
        return Picture(QPixmap::fromImage(code), Qt::KeepAspectRatio, false)
            .size(side, side)
            .clip(Rounded(14))
            .fillWidth();
    };
    // The space is for reading: "123456" shows as "123 456".
    const View pin =
        Column(4, {VexoCaption(vexoText("One-Time 6-Digit PIN (rotates after pair)", "Tek Kullanımlık 6 Haneli PIN")),
                   SelectableText(payload.pin.left(3) + u' ' + payload.pin.mid(3)).font(28, QFont::Bold).monospaced()});
    // If the link did not fit a QR code, the picture is left out, and the PIN and the link as text
    // remain.
    return Group(
        {when(!code.isNull(), picture), VexoWell(pin.fillWidth(), {.dark = true}), VexoCode(payload.pairingURI())});
}

View pairingHint(VMStudioViewModel& studio) {
    return Column(10,
                  {Symbol("qrcode.viewfinder").font(42).foreground(textMuted),
                   VexoCaption(vexoText("Enable Mobile Bridge above to generate a live QR code & 6-digit PIN for "
                                        "Android, iPhone, or iPad.",
                                        "Android, iPhone veya iPad ile eşleştirmek için yukarıdan Mobil Köprüyü açın."))
                       .textAlign(Center),
                   VexoPrimaryButton(vexoText("Enable Mobile Bridge Now", "Mobil Köprüyü Şimdi Aç"), {},
                                     [&studio] { switchBridge(studio, true); })})
        .fillWidth()
        .padding(0, 28);
}

View pairingQRCard(VMStudioViewModel& studio) {
    // Handed to the Component as a factory, so that the upkeep's life follows the card's and not
    // this function's. It is held by pointer because a QTimer can be neither copied nor moved. The
    // view function ignores its argument, since the timer works just by existing.
    const auto upkeep = [&studio] { return std::make_unique<PairingUpkeep>(studio.phones()); };
    return Component(upkeep, [&studio](PairingUpkeep&) {
        // Fetched at each run, so that the code and PIN shown belong to the present payload.
        // Without one, the card offers to switch the bridge on.
        const auto payload = studio.phones().currentMobilePairingPayload();
        return VexoTitledCard(
            {.title = vexoText("Instant QR & PIN Pairing", "Anında QR & PIN Eşleştirme"), .symbol = "qrcode"},
            {payload ? pairingCode(*payload) : pairingHint(studio)});
    });
}

View lanAddresses(const QStringList& addresses) {
    // Each address serves as its own key, so the list is taken to hold no duplicates.
    const auto chip = [](const QString& address) { return VexoBadge(VexoCode(address), textSecondary); };
    return Flow(8, 6,
                {VexoCaption(vexoText("Detected LAN IPs:", "Bulunan LAN IP'leri:")).padding(0, 2),
                 addresses.isEmpty() ? VexoCode("127.0.0.1") : each(addresses, std::identity(), chip)});
}

// The address form as typed. The port stays text, so that a half-typed number can stand in its
// field, and it goes to applyAddress unparsed.
struct BridgeAddressDraft {
    QString host, port;
    bool operator==(const BridgeAddressDraft&) const = default;
};

View networkAndAccessCard(VMStudioViewModel& studio) {
    const auto card = [&phones = studio.phones()](const EditedForm<BridgeAddressDraft>& form) {
        // The handler keeps a copy of the form and calls now() at the click, so what is applied is
        // the text as edited by then. The operation passes through savedBy of the form's edits
        // first and through report last.
        const auto apply = [&phones, form] {
            const auto [host, port] = form.now();
            Platform::spawn(phones.report(form.edits.savedBy(phones.applyAddress(host, port))));
        };
        return VexoTitledCard(
            {.title = vexoText("LAN, mDNS & Tailscale Endpoint", "LAN, mDNS & Tailscale Adresi"), .symbol = "network"},
            {lanAddresses(phones.mobileBridgeStatus->lanAddresses),
             VexoField(vexoText("Optional Tailscale / Custom Host", "Opsiyonel Tailscale / Özel Adres"),
                       "100.x.y.z / studio.tailnet.ts.net", form.field(&BridgeAddressDraft::host)),
             Row(10, Bottom,
                 {VexoField(vexoText("Port", "Port"), "49290", form.field(&BridgeAddressDraft::port)).width(84),
                  VexoButton(vexoText("Apply", "Uygula"), {}, apply).fixedSize()})});
    };
    return Component([&studio, card] {
        const VexoVMSettings& settings = *studio.settings;
        const BridgeAddressDraft stored{settings.mobileBridgeExternalHost, QString::number(settings.mobileBridgePort)};
        return Editing(QString(), stored, card);
    });
}

View pairedDeviceRow(VMStudioPhones& phones, const MobilePairedDevice& device) {
    // Tested on the platform as stored. contains minds case, so these match small letters; toUpper
    // below is for display.
    const bool isTabletLike = device.platform.contains("ios") || device.platform.contains("ipad");
    const QString seen = VexoLanguage::current().locale().toString(device.lastSeen(), QLocale::ShortFormat);
    const QString detail = device.platform.toUpper() + " · SHA-256 " + device.redactedTokenFingerprint() + "…";
    return VexoWell(Row(10, {Symbol(isTabletLike ? "ipad.gen2" : "smartphone").foreground(VMVisualStyle::accent()),
                             Column(2, Leading,
                                    {Text(device.name).font(TextStyle::Callout, QFont::DemiBold), VexoCode(detail),
                                     VexoCaption(vexoText("Last seen: ", "Son görülme: ") + seen)})
                                 .fillWidth(Leading),
                             VexoButton(vexoText("Revoke", "İptal Et"), {},
                                        reported(phones, &VMStudioPhones::revokeMobileDevice, device))
                                 .fixedSize()}),
                    {.dark = true});
}

View pairedDevicesCard(VMStudioPhones& phones) {
    return Component([&phones] {
        const QList<MobilePairedDevice>& devices = phones.mobileBridgeStatus->pairedDevices;
        const auto revokeAll = [&] {
            return VexoButton(vexoText("Revoke All", "Tümünü Kaldır"), {},
                              reported(phones, &VMStudioPhones::revokeAllMobileDevices));
        };
        const auto nobody = [] {
            return VexoCaption(vexoText("No phones or tablets paired yet. Open VexoVM on Android, iPhone, or iPad and "
                                        "scan the QR code or enter the 6-digit PIN.",
                                        "Henüz eşleştirilmiş telefon veya tablet yok. Android, iPhone veya iPad'de "
                                        "VexoVM'i açıp QR kodu okutun veya 6 haneli PIN'i girin."));
        };
        // The rows are keyed by the device's id. phones goes in through std::ref because
        // bind_front copies its arguments, while pairedDeviceRow needs the shared object itself.
        return VexoTitledCard(
            {.title = vexoText("Paired Mobile Devices (", "Eşleştirilmiş Mobil Cihazlar (") +
                      QString::number(devices.size()) + u')',
             .symbol = "ipad.and.iphone",
             .trailing = when(!devices.isEmpty(), revokeAll)},
            {each(devices, &MobilePairedDevice::id, std::bind_front(pairedDeviceRow, std::ref(phones))),
             when(devices.isEmpty(), nobody)});
    });
}

// Reads no studio state, so unlike the cards above it takes no argument and needs no Component.
View platformCapabilitiesCards() {
    const View android =
        VexoCaption(vexoText("Hybrid Dual Engine: Native-speed offline PRoot Linux + On-Demand QEMU (JIT / /dev/kvm) + "
                             "Live Host Cockpit with mDNS auto-discovery, Serial/SSH & VexoDrop.",
                             "Hibrit Çift Motor: Çevrimdışı native hızda PRoot Linux + On-Demand QEMU (JIT / /dev/kvm) "
                             "+ mDNS otomatik keşifli Canlı Ana Makine Kokpiti, Seri/SSH ve VexoDrop."));
    const View iPhone = VexoCaption(
        vexoText("App Store–compliant Offline Micro-Sandbox + Live iPad Pro / iPhone Host Cockpit with "
                 "mDNS discovery, Face ID lock, Magic Keyboard shortcuts & Siri App Intents.",
                 "App Store uyumlu Çevrimdışı Mikro-Sandbox + mDNS keşifli Canlı iPad Pro / iPhone Ana Makine "
                 "Kokpiti, Face ID kilidi, Magic Keyboard kısayolları ve Siri App Intents."));
    return VexoCardGrid(
        {VexoTitledCard({.title = "VexoVM · Android", .symbol = "smartphone", .color = success}, {android}),
         VexoTitledCard({.title = "VexoVM · iPhone & iPad", .symbol = "ipad.landscape"}, {iPhone})});
}

} // namespace

View VMMobileCompanionView(VMStudioViewModel& studio) {
    VMStudioPhones& phones = studio.phones();
    return VexoPage({headerCard(studio),
                     VexoCardGrid({pairingQRCard(studio), Column(14, Leading,
                                                                 {networkAndAccessCard(studio).fixedSize(false, true),
                                                                  pairedDevicesCard(phones)})}),
                     platformCapabilitiesCards()})
        .onAppear([&phones] {
            // Done at once, because the pairing card's timer first fires a second after it starts.
            phones.mobileBridge.renewPairingPIN();
            phones.refreshStatus();
        });
}
