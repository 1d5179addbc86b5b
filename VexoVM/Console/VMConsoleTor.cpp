#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;

View VMConsoleTorBadge(VMConsole& console) {
    return Component([&console]() -> View {
        const VMTorGatewayStatus& tor = console.session.torStatus();
        if (!tor.isRunning) return {};
        QString text = "TOR " + tor.verifiedExitIP.value_or(QString::number(tor.bootstrapPercent) + u'%');
        // Beside a machine's name, an exit address alone would pass for that machine's.
        const bool isRouted = console.session.isTorRouted();
        if (tor.verifiedExitIP && !isRouted) text += vexoText(" · NOT ROUTED", " · YÖNLENDİRİLMEDİ");
        return VexoBadge(text, tor.verifiedExitIP && isRouted ? VMVisualStyle::torPurple() : VexoGlassTokens::warning,
                         {.dot = true})
            .fixedSize()
            .tooltip(vexoText("VexoVM Tor Privacy Gateway active on the host's bridge",
                              "VexoVM Tor Gizlilik Ağ Geçidi ana makinenin köprüsünde etkin"));
    });
}

static MenuItems torGatewayItems(VMConsole& console) {
    VMStudioTor& tor = console.actions.tor();
    const VMTorGatewayStatus& status = console.session.torStatus();
    if (!status.isRunning)
        return {{.title = vexoText("Start Tor Gateway on Host", "Ana Makinede Tor Ağ Geçidini Başlat"),
                 .action =
                     [&] {
                         console.run(tor.startTorGateway(),
                                     vexoText("Starting Tor Gateway…", "Tor Ağ Geçidi başlatılıyor…"));
                     },
                 .symbol = "play.circle.fill"}};
    const auto rotate = [&] {
        console.note(vexoText("Rotating Tor Exit IP…", "Tor Çıkış IP'si yenileniyor…"));
        console.runAndTell(tor.rotateTorExitIP());
    };
    return {
        {.title = status.verifiedExitIP
                      ? vexoText("Tor Exit IP: ", "Tor Çıkış IP'si: ") + *status.verifiedExitIP
                      : vexoText("Tor Bootstrapping ({0}%)…", "Tor Bağlanıyor (%{0})…", {status.bootstrapPercent}),
         .enabled = false},
        {.title = vexoText("New Tor IP (NEWNYM)", "Yeni Tor IP (NEWNYM)"),
         .action = rotate,
         .symbol = "arrow.triangle.2.circlepath"},
        {.title = vexoText("Stop Tor Gateway on Host", "Ana Makinede Tor Ağ Geçidini Durdur"),
         .action =
             [&] { console.run(tor.stopTorGateway(), vexoText("Tor Gateway stopped", "Tor Ağ Geçidi durduruldu")); },
         .symbol = "stop.circle"}};
}

MenuItems VMConsoleTorMenu(VMConsole& console) {
    using Ask = Operation (VMStudioTor::*)(QUuid);
    const auto ask = [&console](Ask operation) { return (console.actions.tor().*operation)(console.session.vmID); };
    const auto quick = [&](Ask operation, const QString& done) -> Action {
        return [=, &console] { console.run(ask(operation), done); };
    };
    const auto slow = [&](Ask operation, const QString& meanwhile) -> Action {
        return [=, &console] {
            if (!meanwhile.isEmpty()) console.note(meanwhile);
            console.runAndTell(ask(operation));
        };
    };
    return torGatewayItems(console) +
           MenuItems{MenuDivider(),
                     {vexoText("Route This VM Through Tor IP", "Bu VM'i Tor IP'si Üzerinden Yönlendir"),
                      slow(&VMStudioTor::routeVMThroughTor,
                           vexoText("Routing VM through Tor IP…", "VM Tor IP'sine yönlendiriliyor…")),
                      "bolt.shield.fill"},
                     {vexoText("Send Enable/Disable Scripts to VM", "VM'e Aç/Kapat Betiklerini Gönder"),
                      slow(&VMStudioTor::dropTorScriptsToVM, {}), "tray.and.arrow.down.fill"},
                     {vexoText("Copy 1-Line Terminal Setup", "Tek Satırlık Terminal Kurulumunu Kopyala"),
                      quick(&VMStudioTor::copyTorEnableCommand,
                            vexoText("Copied 1-line Tor command", "Tek satırlık Tor komutu kopyalandı")),
                      "doc.on.doc"},
                     {vexoText("Verify VM Outbound Tor IP", "VM'in Dışa Açılan Tor IP'sini Doğrula"),
                      slow(&VMStudioTor::verifyGuestTorIP, {}), "checkmark.shield.fill"},
                     MenuDivider(),
                     {vexoText("Restore Direct Internet on VM", "VM'de Doğrudan İnterneti Geri Yükle"),
                      slow(&VMStudioTor::disableTorRoutingOnVM,
                           vexoText("Restoring direct internet…", "Doğrudan internet geri yükleniyor…")),
                      "arrow.uturn.backward.circle"}};
}
