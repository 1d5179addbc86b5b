#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Symbols/Symbol.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Console/ConsoleViews.h"
#include "VexoVM/Look/HeardSerialField.h"
#include "VexoVM/Look/SerialLogView.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;

static void sendLine(VMConsole& console) {
    if (console.actions.sendSerialLine(console.session.vmID, *console.ui.serialInput))
        console.ui.serialInput = QString();
}

static View header(VMConsole& console) {
    const QUuid id = console.session.vmID;
    const QString device = console.session.serialDevice();
    return Row(8,
               {
                   Label(vexoText("Live Serial TTY (`{0}`)", "Canlı Seri TTY (`{0}`)", {device}), "terminal.fill")
                       .font(11, QFont::DemiBold)
                       .foreground(VMVisualStyle::accent())
                       .lineLimit(1)
                       .accessible({}, {}, QAccessible::Notification), // that the drawer has opened
                   Spacer(),
                   Button("Ctrl+C", [&console, id] { console.actions.sendSerialCtrlC(id); }),
                   Button(vexoText("Copy", "Kopyala"),
                          [&console] {
                              const QString shown = SerialLogView::readable(console.session.serialLog());
                              console.actions.desktop.setClipboardText(shown);
                          }),
                   Button(vexoText("Clear", "Temizle"), [&console, id] { console.actions.clearSerialOutput(id); }),
                   Button(Symbol("xmark"), [&console] { console.ui.isSerialDrawerOpen = false; })
                       .with(borderlessButton())
                       .tooltip(vexoText("Hide Serial Console Drawer", "Seri Konsol Çekmecesini Gizle")),
               })
        .with(ControlSize::Mini)
        .padding(12, 6)
        .background(Rectangle().fill(QColor("#0B1830")));
}

static View drawerLog(VMConsole& console) {
    const auto placeholder = [device = console.session.serialDevice()] {
        return vexoText("Waiting for guest serial output (`console={0}`)…",
                        "Misafir seri çıktısı bekleniyor (`console={0}`)…", {device});
    };
    return Embedded([&console, placeholder] {
        return new SerialLogView([&console] { return console.session.serialLog(); }, placeholder);
    });
}

static View inputField(VMConsole& console) {
    const View field =
        TextField(vexoText("Type serial command and press Return…", "Seri komutu yazın ve Return'e basın…"),
                  console.ui.serialInput, {.onSubmit = [&console] { sendLine(console); }})
            .with(TextFieldStyle::Plain)
            .font(11.5)
            .monospaced();
    return FieldGround(HeardSerialField([&console] { return console.session.serialLog(); }, field, true)
                           .padding(8, 5)
                           .background(Rounded(6).fill(faded(Qt::white, 0.08))));
}

View VMConsoleSerialDrawerView(VMConsole& console) {
    return Component([&console] {
        return Column(0, {
                             Divider(faded(Qt::white, 0.14)),
                             header(console),
                             drawerLog(console).height(112).fillWidth(),
                             Row(6,
                                 {
                                     inputField(console),
                                     Button(vexoText("Send", "Gönder"), [&console] { sendLine(console); })
                                         .with(prominentButton(ControlSize::Small)),
                                 })
                                 .padding(10, 6)
                                 .background(Rectangle().fill(QColor("#091326"))),
                         });
    });
}
