#include "VexoVM/Console/VMConsoleIdentityStrip.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Suite/VexoSuiteApp.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include <QFileInfo>

using namespace UI;
using namespace Qt::StringLiterals;

static View tag(const View& content, const QColor& color, double opacity) {
    return content.lineLimit(1).fixedSize().padding(6, 2).background(Capsule().fill(faded(color, opacity)));
}

static MenuItems addressMenu(VMConsole& console, const QString& address) {
    // Other programs find guests by the SSH configuration: until it is written, the controller says so.
    const auto connect = [&console](const QString& title, const QString& symbol) {
        return MenuItem{.title = title,
                        .action = [&console] { console.command({.action = VMURLCommand::Action::syncSSHConfig}); },
                        .symbol = symbol};
    };
    const QString terminal = VexoSuiteApp(VexoSuiteApp::vexoTerminal).rawValue();
    const QString transfer = VexoSuiteApp(VexoSuiteApp::vexoTransfer).rawValue();
    MenuItems items{
        connect(vexoText("Open SSH in " + terminal, terminal + " içinde SSH Aç"), u"terminal.fill"_s),
        connect(vexoText("Open SFTP in " + transfer, transfer + " içinde SFTP Aç"), u"arrow.up.arrow.down.circle"_s)};
    const VMGuestOS guestOS = console.session.spec->guestOS;
    if (guestOS == VMGuestOS::macOS || guestOS == VMGuestOS::linux || guestOS == VMGuestOS::bsd)
        items << MenuDivider() << connect(u"VS Code Remote-SSH"_s, u"chevron.left.forwardslash.chevron.right"_s)
              << connect(u"Cursor Remote-SSH"_s, u"sparkles"_s);
    items << MenuDivider()
          << MenuItem{.title = vexoText("Copy IP Address (" + address + ")", "IP Adresini Kopyala (" + address + ")"),
                      .action =
                          [&console, address] {
                              console.actions.desktop.setClipboardText(address);
                              console.tell(vexoText("Copied " + address, address + " kopyalandı"));
                          },
                      .symbol = u"doc.on.doc"_s};
    return items;
}

View VMConsoleIdentityStrip(VMConsole& console) {
    return Component([&console] {
        const VMMachineSpec& spec = console.session.spec.get();
        const VMRuntimeStatus status = console.session.status();
        const QString received = console.session.lastReceivedFile();
        return Row(
            6,
            {
                Circle().fill(VMVisualStyle::color(status.state)).size(8, 8),
                Text(spec.name).font(12.5, QFont::DemiBold).foreground(Qt::white).lineLimit(1).priority(2),
                when(
                    status.isBurnerSession,
                    [&] {
                        return tag(
                            Text(u"BURNER"_s).font(9.5, QFont::Black).monospaced().foreground(VexoGlassTokens::warning),
                            VexoGlassTokens::warning, 0.18);
                    }),
                when(status.guestIPAddress.has_value(),
                     [&] {
                         const QString address = *status.guestIPAddress;
                         return MenuButton(Label(address, u"terminal.fill"_s)
                                               .font(10.5, QFont::DemiBold)
                                               .monospaced()
                                               .lineLimit(1)
                                               .padding(6, 2)
                                               .background(Rounded(5).fill(faded(Qt::white, 0.10))),
                                           [&console, address] { return addressMenu(console, address); })
                             .with(plainButton())
                             .fixedSize()
                             .priority(1)
                             .tooltip(vexoText("Quick SSH, SFTP, VS Code & Copy IP",
                                               "Hızlı SSH, SFTP, VS Code ve IP Kopyala"));
                     }),
                when(console.session.isGuestToolsConnected(),
                     [&] {
                         return tag(Row(4, {Circle().fill(VexoGlassTokens::success).size(6, 6),
                                            Text(u"VexoTools"_s)
                                                .font(9.5, QFont::Bold)
                                                .monospaced()
                                                .foreground(VexoGlassTokens::success)}),
                                    VexoGlassTokens::success, 0.16)
                             .tooltip(vexoText(
                                 "VexoTools Agent active — drop files to send directly to Guest Desktop",
                                 "VexoTools Aracısı etkin — dosyaları doğrudan Misafir Masaüstüne göndermek için "
                                 "bırakın"));
                     }),
                when(!received.isEmpty(),
                     [&] {
                         return Button(Label(QFileInfo(received).fileName(), u"arrow.down.doc.fill"_s)
                                           .font(10, QFont::DemiBold)
                                           .monospaced()
                                           .lineLimit(1)
                                           .truncation(Qt::ElideMiddle)
                                           .frame({.maxWidth = 110}),
                                       [&console, received] { console.actions.desktop.reveal(received); })
                             .with(ControlSize::Mini)
                             .tooltip(vexoText("Received from VM — click to reveal in Finder",
                                               "VM'den alındı — Finder'da göstermek için tıklayın"));
                     }),
                when(status.hotPluggedISOName.has_value(),
                     [&] {
                         return Button(Label(*status.hotPluggedISOName, u"eject.fill"_s)
                                           .font(10)
                                           .monospaced()
                                           .lineLimit(1)
                                           .truncation(Qt::ElideMiddle)
                                           .frame({.maxWidth = 100}),
                                       [&console] { console.run(console.actions.detachHotPlugISO(console.session.vmID)); })
                             .with(ControlSize::Mini)
                             .tooltip(vexoText("Eject hot-plugged USB ISO", "Takılı USB ISO'yu çıkar"));
                     }),
            });
    });
}
