#include "VexoVM/Studio/VMCommandPaletteEntry.h"
#include "Platform/Foundation/Enum.h"
#include "Platform/Foundation/Folded.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QKeySequence>

using Entry = VMCommandPaletteEntry;
using VMVisualStyle::accent;

static const QColor cyan = colorFromHex(0x56F0FF, 1), purple = colorFromHex(0xB894FF, 1),
                    amber = colorFromHex(0xFFB85C, 1);

static QString keys(QKeyCombination keys) { return QKeySequence(keys).toString(QKeySequence::NativeText); }

static QList<Entry> torEntries(VMStudioViewModel& viewModel) {
    const VMTorGatewayStatus& tor = *viewModel.tor().torGatewayStatus;
    QList<Entry> entries{
        {.id = "act-tor-toggle",
         .title = tor.isRunning ? vexoText("Stop VexoVM Tor Privacy Gateway", "VexoVM Tor Gizlilik Ağ Geçidini Durdur")
                                : vexoText("Start VexoVM Tor Privacy Gateway (Zero-Sudo)",
                                           "VexoVM Tor Gizlilik Ağ Geçidini Başlat (Sudo'suz)"),
         .subtitle = tor.verifiedExitIP ? "Live Tor Exit IP: " + *tor.verifiedExitIP
                                        : vexoText("Serve Tor SOCKS5 + HTTP CONNECT + Tor DNS to all VMs",
                                                   "Tüm VM'ler için Tor SOCKS5 + HTTP + Tor DNS ağ geçidi aç"),
         .badge = tor.isRunning ? "TOR ON" : "TOR",
         .symbolName = "network.badge.shield.half.filled",
         .tint = purple,
         .keywords = "tor onion gateway privacy ip anonymous proxy dns vpn",
         .run = [&viewModel] { viewModel.request(viewModel.tor().toggleTorGateway()); }}};
    if (tor.isRunning)
        entries << Entry{.id = "act-tor-newnym",
                         .title =
                             vexoText("Rotate Tor Exit IP (New Identity / NEWNYM)", "Yeni Tor Çıkış IP'si Al (NEWNYM)"),
                         .subtitle = vexoText("Instantly refresh Tor exit circuit across routed VMs",
                                              "Tor'a bağlı tüm VM'lerin çıkış IP'sini anında yenile"),
                         .badge = "NEW IP",
                         .symbolName = "arrow.triangle.2.circlepath",
                         .tint = purple,
                         .keywords = "tor new ip newnym rotate identity circuit",
                         .run = [&viewModel] { viewModel.request(viewModel.tor().rotateTorExitIP()); }};
    return entries;
}

static QList<Entry> studioEntries(VMStudioViewModel& viewModel) {
    const auto show = [&viewModel](VMStudioSection section) {
        return [&viewModel, section] { viewModel.showSection(section); };
    };
    const bool isTravelling = viewModel.settings->travelModeEnabled;
    const MobileBridgeStatus& bridge = *viewModel.phones().mobileBridgeStatus;
    const QList<Entry> places{
        {.id = "act-new-vm",
         .title = vexoText("Create New Virtual Machine…", "Yeni Sanal Makine Oluştur…"),
         .subtitle = vexoText("Open 3-Step Pro VM Creation Studio ({0} OS Templates)",
                              "3 Adımlı Pro VM Oluşturma Stüdyosunu Aç ({0} OS Şablonu)",
                              {VMTemplateCatalog::templatesFor(*viewModel.hostCapabilities).size()}),
         .badge = keys(Qt::CTRL | Qt::Key_N),
         .symbolName = "plus.circle.fill",
         .tint = accent(),
         .keywords = "new create vm studio template iso windows linux macos",
         .run = [&viewModel] { viewModel.presentCreationWizard(); }},
        {.id = "act-mobile-companion",
         .title = vexoText("Open Mobile Companion (Android · iPhone · iPad)",
                           "Mobil Kokpit Köprüsünü Aç (Android · iPhone · iPad)"),
         .subtitle = bridge.isListening ? vexoText("ONLINE :{0} · QR Code, PIN, Live Display & VexoDrop",
                                                   "AÇIK :{0} · QR Kod, PIN, Canlı Ekran & VexoDrop", {bridge.port})
                                        : vexoText("Pair Android, iPhone, or iPad via QR Code & 6-digit PIN",
                                                   "QR Kod ve 6 haneli PIN ile Android, iPhone veya iPad eşleştir"),
         .badge = bridge.isListening ? "MOBILE ON" : "MOBILE",
         .symbolName = "iphone.and.arrow.forward.outward",
         .tint = cyan,
         .keywords = "mobile phone tablet android ios ipad qr pin pair bridge remote screen",
         .run = show(VMStudioSection::mobileCompanion)},
        {.id = "act-plugins-store",
         .title = vexoText("Open Plug-and-Play Plugin Store", "Tak-Çıkar Eklenti Mağazasını Aç"),
         .subtitle = vexoText("24 Extensions · 7 Domains · 5 Starter Packs · Visual Builder",
                              "24 Eklenti · 7 Alan · 5 Hazır Paket · Görsel Oluşturucu"),
         .badge = keys(Qt::CTRL | Qt::Key_7),
         .symbolName = "puzzlepiece.extension.fill",
         .tint = purple,
         .keywords = "plugin store tor vpn postgres mariadb docker n8n ollama",
         .run = show(VMStudioSection::plugins)},
        {.id = "act-new-plugin",
         .title = vexoText("Visual Plugin Builder (Create Custom plugin.json)",
                           "Görsel Eklenti Oluşturucu (Yeni plugin.json)"),
         .subtitle = vexoText("Design a custom VPN, database or automation plugin visually",
                              "Görsel arayüzle özel VPN, veritabanı veya otomasyon eklentisi oluştur"),
         .badge = "BUILD",
         .symbolName = "wand.and.stars",
         .tint = VexoGlassTokens::success,
         .keywords = "custom plugin json builder create new",
         .run =
             [&viewModel] {
                 viewModel.selectedSection = VMStudioSection::plugins;
                 viewModel.plugins().presentVisualPluginEditor();
             }},
    };
    const QList<Entry> upkeep{
        {.id = "act-travel-mode",
         .title = isTravelling ? vexoText("Disable Travel Mode (Battery Saver)", "Seyahat Modunu Kapat (Pil Tasarrufu)")
                               : vexoText("Enable Travel Mode (Battery Saver)", "Seyahat Modunu Aç (Pil Tasarrufu)"),
         .subtitle = vexoText("Lowers telemetry frequency & reclaims idle guest RAM",
                              "Arka plan taramasını azaltır ve boşta VM RAM'ini iade eder"),
         .badge = isTravelling ? "ON" : "OFF",
         .symbolName = "leaf.fill",
         .tint = VexoGlassTokens::success,
         .keywords = "battery travel mode power saver laptop",
         .run = [&viewModel] { viewModel.request(viewModel.setTravelMode(!viewModel.settings->travelModeEnabled)); }},
        {.id = "act-compact-all",
         .title = vexoText("Reclaim All Stopped VM SSD Space (Hole Punching)",
                           "Tüm Durmuş VM Disklerini Sıkıştır (Alan Kazan)"),
         .subtitle = vexoText("Zero-copy in-place sparse compaction across fleet",
                              "Durmuş tüm VM disklerindeki boş blokları yerinde geri kazan"),
         .badge = "SSD",
         .symbolName = "sparkles.rectangle.stack",
         .tint = cyan,
         .keywords = "compact disk ssd reclaim space",
         .run = [&viewModel] { viewModel.request(viewModel.disks().compactAllStoppedMachines()); }},
        {.id = "act-import-vault",
         .title = vexoText("Import Encrypted VM Vault (.vexovm.enc)…", "Şifreli VM Kasası İçe Aktar (.vexovm.enc)…"),
         .subtitle = vexoText("Decrypt and restore an AES-256-GCM VM backup",
                              "AES-256-GCM şifreli VM yedeğini çözüp geri yükle"),
         .badge = "VAULT",
         .symbolName = "lock.doc.fill",
         .tint = amber,
         .keywords = "import vault encrypted aes backup restore",
         .run = [&viewModel] { viewModel.request(viewModel.disks().pickAndImportEncryptedVaultArchive()); }},
        {.id = "act-ssh-sync",
         .title = vexoText("Sync ~/.ssh/config VM Aliases", "~/.ssh/config VM Takma Adlarını Senkronla"),
         .subtitle = vexoText("Update zero-IP *.vexovm SSH host entries",
                              "IP'siz *.vexovm SSH ana bilgisayar kayıtlarını güncelle"),
         .badge = "SSH",
         .symbolName = "key.horizontal.fill",
         .tint = VexoGlassTokens::success,
         .keywords = "ssh config sync alias vscode cursor remote",
         .run = [&viewModel] { viewModel.request(viewModel.guests().syncSSHConfig()); }},
        {.id = "act-host-inspector",
         .title = vexoText("Open Host Hardware & USB Inspector", "Host Donanım & USB İnceleyiciyi Aç"),
         .subtitle =
             vexoText("CPU topology, USB bus & Bridged NICs", "İşlemci topolojisi, USB aygıtları & Köprü ağları"),
         .badge = keys(Qt::CTRL | Qt::Key_9),
         .symbolName = "cpu.fill",
         .tint = accent(),
         .keywords = "host hardware inspector usb rosetta bridged cpu ram",
         .run = show(VMStudioSection::hostHardware)},
        {.id = "act-settings",
         .title = vexoText("Open VexoVM Settings", "VexoVM Ayarlarını Aç"),
         .subtitle = vexoText("Language, Hibernation Close Policies, Storage & CLI",
                              "Dil, Kapatma/Hazırda Bekletme Politikaları, Depolama & CLI"),
         .badge = keys(Qt::CTRL | Qt::Key_Comma),
         .symbolName = "gearshape.fill",
         .tint = VexoGlassTokens::textSecondary,
         .keywords = "settings preferences language close quit storage cli",
         .run = show(VMStudioSection::settings)},
    };
    return places + torEntries(viewModel) + upkeep;
}

static Entry primaryEntry(VMStudioViewModel& viewModel, const VMMachineSpec& machine, const VMRuntimeStatus& status) {
    const QString& name = machine.name;
    const auto& guest = facts(machine.guestOS);
    const bool isLive = status.isLive();
    const auto display = viewModel.action(VMMachineAction::openConsole, machine.id);
    const auto start = viewModel.action(VMMachineAction::start, machine.id);
    const bool isUp = display.isAvailable(), isAtRest = start.isAvailable();
    return {.id = "vm-primary-",
            .title = isUp        ? vexoText("Open Display: {0}", "Ekranı Aç: {0}", {name})
                     : !isAtRest ? vexoText("Show VM: {0}", "VM'i Göster: {0}", {name})
                     : status.state == VMRunState::hibernated
                         ? vexoText("Instant Resume: {0}", "Anında Devam: {0}", {name})
                         : vexoText("Boot VM: {0}", "VM Başlat: {0}", {name}),
            .subtitle = QStringLiteral("%1 · %2c / %3 GB · %4")
                            .arg(guest.shortBadge)
                            .arg(machine.cpuCount)
                            .arg(machine.memoryGB)
                            .arg(status.guestIPAddress.value_or(Platform::rawValue(status.state))),
            .badge = isLive ? "LIVE" : guest.shortBadge.toUpper(),
            .symbolName = isAtRest ? start.symbol() : display.symbol(),
            .tint = VMVisualStyle::color(machine.guestOS),
            .keywords = "boot start display console resume",
            .run = [&viewModel, id = machine.id, display, start, isUp, isAtRest] {
                viewModel.selectedMachineID = id;
                if (isUp) return display();
                if (isAtRest) return start();
                viewModel.selectedSection = VMStudioSection::machines;
            }};
}

static Entry sshEntry(VMStudioViewModel& viewModel, const VMMachineSpec& machine, const QString& address) {
    const QString terminal = VexoSuiteApp(VexoSuiteApp::vexoTerminal).rawValue();
    return {.id = "vm-ssh-",
            .title = vexoText("Open SSH Terminal: {0}", "SSH Terminali Aç: {0}", {machine.name}),
            .subtitle = machine.sshUsername + "@" + address + " (" + terminal + " / Clipboard)",
            .badge = "SSH",
            .symbolName = "terminal.fill",
            .tint = VexoGlassTokens::success,
            .keywords = "ssh terminal " + terminal.toLower() + " shell " + address,
            .run = viewModel.action(VMMachineAction::openSSH, machine.id)};
}

static QList<Entry> machineEntries(VMStudioViewModel& viewModel, const VMMachineSpec& machine) {
    const auto status = viewModel.status(machine.id);
    const QString& name = machine.name;
    const auto& [success, warning, secondary] =
        std::tie(VexoGlassTokens::success, VexoGlassTokens::warning, VexoGlassTokens::textSecondary);
    const QUuid id = machine.id;
    using enum VMMachineAction::Kind;
    const auto action = [&](VMMachineAction::Kind kind) { return viewModel.action(kind, id); };
    QList<Entry> entries{primaryEntry(viewModel, machine, status)};
    if (status.isLive()) {
        if (status.guestIPAddress) entries << sshEntry(viewModel, machine, *status.guestIPAddress);
        entries << Entry{.id = "vm-send-",
                         .title = vexoText("Send Files to {0}…", "{0} İçine Dosya Gönder…", {name}),
                         .subtitle = vexoText("VexoTools Desktop Drop / Zero-Driver VEXODROP USB",
                                              "VexoTools Masaüstü / Sürücüsüz VEXODROP USB"),
                         .badge = "DROP",
                         .symbolName = action(sendFiles).symbol(),
                         .tint = success,
                         .keywords = "send drop file transfer usb desktop",
                         .run = action(sendFiles)}
                << Entry{.id = "vm-tor-route-",
                         .title = vexoText("Route {0} Through Tor IP", "{0} Makinesini Tor IP'sine Yönlendir", {name}),
                         .subtitle = vexoText("System-wide transparent Tor TCP + DNS routing",
                                              "Sistem geneli şeffaf Tor TCP + DNS yönlendirmesi"),
                         .badge = "TOR",
                         .symbolName = "network.badge.shield.half.filled",
                         .tint = purple,
                         .keywords = "tor route ip privacy proxy transparent",
                         .run = [&viewModel, id] { viewModel.request(viewModel.tor().routeVMThroughTor(id)); }}
                << Entry{.id = "vm-tools-",
                         .title = vexoText("Install / Mount VexoTools on {0}", "{0} İçin VexoTools Kur / Tak", {name}),
                         .subtitle = vexoText("Seamless two-way drag & drop + clipboard sync",
                                              "İki yönlü sürükle-bırak ve pano eşitlemesi"),
                         .badge = "TOOLS",
                         .symbolName = action(installGuestTools).symbol(),
                         .tint = accent(),
                         .keywords = "vexotools guest tools clipboard drag drop",
                         .run = action(installGuestTools)};
        if (action(hibernate).isAvailable())
            entries << Entry{.id = "vm-hibernate-",
                             .title = vexoText("Hibernate (Save RAM): {0}", "Hazırda Beklet (RAM Kaydet): {0}", {name}),
                             .subtitle = vexoText("Save live RAM state to disk for a quick resume",
                                                  "Hızlı devam için canlı RAM durumunu diske kaydet"),
                             .badge = "RAM",
                             .symbolName = action(hibernate).symbol(),
                             .tint = purple,
                             .keywords = "hibernate suspend save ram sleep",
                             .run = action(hibernate)};
        entries << Entry{.id = "vm-stop-",
                         .title = vexoText("Shut Down VM: {0}", "VM'i Kapat: {0}", {name}),
                         .subtitle = vexoText("Gracefully close or hibernate running VM",
                                              "Çalışan VM'i düzenli kapat veya hazırda beklet"),
                         .badge = "STOP",
                         .symbolName = action(close).symbol(),
                         .tint = warning,
                         .keywords = "stop shutdown power off close",
                         .run = action(close)};
    } else {
        entries << Entry{.id = "vm-burner-",
                         .title = vexoText("Launch Burner Sandbox: {0}", "Burner İzole Ortam Başlat: {0}", {name}),
                         .subtitle = vexoText("Disposable clone — deleted on close",
                                              "Tek kullanımlık klon — kapatınca silinir"),
                         .badge = "BURNER",
                         .symbolName = action(startBurner).symbol(),
                         .tint = warning,
                         .keywords = "burner sandbox disposable clone test",
                         .run = action(startBurner)}
                << Entry{.id = "vm-snap-",
                         .title = vexoText("Quick Snapshot: {0}", "Hızlı Snapshot: {0}", {name}),
                         .subtitle = vexoText("Capture a rollback point now", "Geri dönüş noktası al"),
                         .badge = "SNAP",
                         .symbolName = action(quickSnapshot).symbol(),
                         .tint = success,
                         .keywords = "snapshot backup cow checkpoint",
                         .run = action(quickSnapshot)};
    }
    entries << Entry{.id = "vm-rename-",
                     .title = vexoText("Rename VM: {0}…", "VM'i Yeniden Adlandır: {0}…", {name}),
                     .subtitle = vexoText("Update name, Console title, SSH alias & *.vexovm.localhost",
                                          "Ad, Konsol başlığı, SSH takma adı ve web rotasını güncelle"),
                     .badge = "EDIT",
                     .symbolName = action(rename).symbol(),
                     .tint = secondary,
                     .keywords = "rename edit name title",
                     .run = action(rename)};

    const QString own = Platform::folded(QStringList{name, Platform::rawValue(machine.guestOS), machine.distroLabel,
                                                     machine.tags.join(u' '), machine.notes}
                                             .join(u' '));
    for (Entry& entry : entries) {
        entry.id += machine.id.toString(QUuid::WithoutBraces);
        entry.machine = own;
    }
    return entries;
}

static Entry pluginEntry(VMStudioViewModel& viewModel, const VMPluginManifest& manifest) {
    VMStudioPlugins& plugins = viewModel.plugins();
    const QString id = manifest.id, name = manifest.name;
    const QString keywords = id + u' ' + name + u' ' + Platform::rawValue(manifest.category);
    if (!plugins.find(id))
        return {.id = "plug-cat-" + id,
                .title = vexoText("Plug In: {0}", "Eklentiyi Tak: {0}", {name}),
                .subtitle = manifest.summary(),
                .badge = "CATALOG",
                .symbolName = manifest.symbolName,
                .tint = accent(),
                .keywords = keywords + " install plugin",
                .run = [&viewModel, id] {
                    viewModel.selectedSection = VMStudioSection::plugins;
                    viewModel.request(viewModel.plugins().installCatalogPlugin(id));
                }};
    const bool isRunning = plugins.pluginRuntimeStatuses.value(id).isRunning;
    const auto run = [&viewModel, &plugins, manifest, isRunning] {
        const auto target = viewModel.selectedMachine();
        if (manifest.webUIURL)
            viewModel.request(plugins.openWebUI(manifest.id));
        else if (isRunning)
            viewModel.request(plugins.stopHostPluginDaemon(manifest.id));
        else if (manifest.hostCommand)
            viewModel.request(
                plugins.startHostPluginDaemon(manifest.id, target ? std::optional(target->id) : std::nullopt));
        else
            viewModel.selectedSection = VMStudioSection::plugins;
    };
    return {.id = "plug-inst-" + id,
            .title = manifest.webUIURL ? vexoText("Open Web UI: {0}", "Web UI Aç: {0}", {name})
                     : isRunning       ? vexoText("Stop Daemon: {0}", "Servisi Durdur: {0}", {name})
                                       : vexoText("Manage Plugin: {0}", "Eklentiyi Yönet: {0}", {name}),
            .subtitle = manifest.summary(),
            .badge = isRunning ? "LIVE" : "PLUGGED",
            .symbolName = manifest.symbolName,
            .tint = VexoGlassTokens::success,
            .keywords = keywords + " plugin",
            .run = run};
}

QList<Entry> VMCommandPaletteEntry::all(VMStudioViewModel& viewModel) {
    QList<Entry> entries = studioEntries(viewModel);
    for (const auto& machine : *viewModel.machines) entries << machineEntries(viewModel, machine);
    for (const auto& manifest : VMPluginCatalog::curatedPlugins()) entries << pluginEntry(viewModel, manifest);
    for (Entry& entry : entries) entry.id += entry.title; // one that means something else by now is another
    return entries;
}

QList<Entry> VMCommandPaletteEntry::matching(VMStudioViewModel& viewModel, const QString& query) {
    QList<Entry> entries = all(viewModel);
    const QStringList words = Platform::folded(query).simplified().split(u' ', Qt::SkipEmptyParts);
    if (words.isEmpty()) return entries.first(qMin(14, entries.size()));
    entries.removeIf([&](const Entry& entry) {
        const QString text = Platform::folded(QStringList{entry.title, entry.subtitle, entry.keywords}.join(u' '));
        return !std::ranges::all_of(
            words, [&](const QString& word) { return text.contains(word) || entry.machine.contains(word); });
    });
    return entries;
}
