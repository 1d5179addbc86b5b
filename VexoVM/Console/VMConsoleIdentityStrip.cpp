#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Suite/VexoSuiteApp.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Look/BurnerMeaning.h"
#include "VexoVM/Look/VMStateMark.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QFileInfo>

using namespace UI;

static MenuItems addressMenu(VMConsole& console, const QString& address) {
    const auto connect = [&console](const QString& title, VMMachineAction::Kind kind) {
        return MenuItem{.title = title,
                        .action = [&console, kind] { console.runAndTell(console.action(kind).run()); },
                        .symbol = console.action(kind).symbol()};
    };
    const QString terminal = VexoSuiteApp(VexoSuiteApp::vexoTerminal).rawValue();
    const QString transfer = VexoSuiteApp(VexoSuiteApp::vexoTransfer).rawValue();
    MenuItems items{connect(vexoText("Open SSH in {0}", "{0} içinde SSH Aç", {terminal}), VMMachineAction::openSSH),
                    connect(vexoText("Open SFTP in {0}", "{0} içinde SFTP Aç", {transfer}), VMMachineAction::openSFTP)};
    if (console.action(VMMachineAction::openVSCode).isAvailable())
        items << MenuDivider() << connect("VS Code Remote-SSH", VMMachineAction::openVSCode)
              << connect("Cursor Remote-SSH", VMMachineAction::openCursor);
    items << MenuDivider()
          << MenuItem{.title = vexoText("Copy IP Address ({0})", "IP Adresini Kopyala ({0})", {address}),
                      .action =
                          [&console, address] {
                              console.actions.desktop.setClipboardText(address);
                              console.tell(vexoText("Copied {0}", "{0} kopyalandı", {address}));
                          },
                      .symbol = "doc.on.doc"};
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
                VMStateMark(status.state),
                Text(spec.name)
                    .font(12.5, QFont::DemiBold)
                    .foreground(Qt::white)
                    .lineLimit(1)
                    .truncation(Qt::ElideMiddle)
                    .priority(2),
                when(status.isBurnerSession,
                     [] { return VexoBadge("BURNER", VexoGlassTokens::warning).fixedSize().tooltip(burnerMeaning()); }),
                when(status.guestIPAddress.has_value(),
                     [&] {
                         const QString address = *status.guestIPAddress;
                         return MenuButton(VexoBadge(address, VexoGlassTokens::textPrimary,
                                                     {.symbol = "terminal.fill", .size = 10.5}),
                                           [&console, address] { return addressMenu(console, address); })
                             .with(plainButton())
                             .fixedSize()
                             .priority(1)
                             .tooltip(vexoText("Quick SSH, SFTP, VS Code & Copy IP",
                                               "Hızlı SSH, SFTP, VS Code ve IP Kopyala"));
                     }),
                when(console.session.isGuestToolsConnected(),
                     [&] {
                         return VexoBadge("VexoTools", VexoGlassTokens::success, {.dot = true})
                             .fixedSize()
                             .tooltip(vexoText(
                                 "VexoTools Agent active — drop files to send directly to Guest Desktop",
                                 "VexoTools Aracısı etkin — dosyaları doğrudan Misafir Masaüstüne göndermek için "
                                 "bırakın"));
                     }),
                VMConsoleTorBadge(console),
                when(!received.isEmpty(),
                     [&] {
                         return Button(Label(QFileInfo(received).fileName(), "arrow.down.doc.fill")
                                           .font(10, QFont::DemiBold)
                                           .monospaced()
                                           .lineLimit(1)
                                           .truncation(Qt::ElideMiddle)
                                           .frame({.maxWidth = 110}),
                                       [&console, received] { console.actions.desktop.reveal(received); })
                             .with(ControlSize::Mini)
                             .tooltip(vexoText("Received from VM — click to reveal in the file manager",
                                               "VM'den alındı — dosya yöneticisinde göstermek için tıklayın"));
                     }),
                when(status.hotPluggedISOName.has_value(),
                     [&] {
                         return Button(
                                    Label(*status.hotPluggedISOName, "eject.fill")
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
