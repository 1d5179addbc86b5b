/*
 * Shows a machine's serial console: a heading with buttons, the log, and a line to type into. The
 * log, the copy button and the input field all read the studio's `serialBuffers` under the
 * machine's id, while typed lines and Ctrl+C go out through the studio. Reading happens through
 * small functions, so each use gets the buffer as it is then.
 */
#include "VexoVM/Inspector/InspectorViews.h"
#include "VexoVM/Look/Drafts.h"
#include "VexoVM/Look/HeardSerialField.h"
#include "VexoVM/Look/SerialLogView.h"

using namespace UI;

// A PC has an ordinary serial port, others the virtio console. The name must match the guest's
// `console=` argument, which the placeholder quotes to the user.
static QString serialDevice(const InspectedMachine& shown) { return shown.isPC() ? "ttyS0" : "hvc0"; }

static View serialHeading(const InspectedMachine& shown) {
    VMStudioViewModel& studio = shown.studio;
    const QUuid id = shown.machine.id;
    return VexoHeading(
        {.title = vexoText("Live Interactive VirtIO Serial Console (`{0}`)",
                           "Canlı Etkileşimli VirtIO Seri Konsol (`{0}`)", {serialDevice(shown)}),
         .symbol = "terminal.fill",
         .trailing =
             Group({VexoButton("Ctrl+C", {}, [&studio, id] { studio.sendSerialCtrlC(id); })
                        .disabled(!facts(shown.status.state).isUp),
                    VexoButton(vexoText("Copy Log", "Kopyala"), {},
                               [&studio, id] {
                                   // Taken from the buffer on the click and passed through
                                   // `readable`, so the clipboard gets the text without raw
                                   // terminal output. This `shown` is a local string, not the
                                   // inspected machine.
                                   const QString shown = SerialLogView::readable(studio.serialBuffers.value(id));
                                   studio.desktop.setClipboardText(shown);
                               }),
                    VexoButton(vexoText("Clear", "Temizle"), {}, [&studio, id] { studio.clearSerialOutput(id); })})});
}

// The widget follows the text by itself: no body is built for what the guest writes.
static View serialLog(const InspectedMachine& shown) {
    const auto log = [&studio = shown.studio, id = shown.machine.id] { return studio.serialBuffers.value(id); };
    // Captures the finished device text, because the function may be called after `shown` is gone.
    const auto placeholder = [console = "(console=" + serialDevice(shown) + ")"] {
        return vexoText("Serial output appears here when the VM boots with a Linux/BSD serial console {0}. Ideal for "
                        "Headless Mode and kernel debugging.",
                        "VM seri konsolla {0} başladığında çıktılar burada anlık akar. Headless mod ve çekirdek hata "
                        "ayıklama için idealdir.",
                        {console});
    };
    // Keyed by machine, so choosing another one brings a fresh log widget and not the previous
    // one's state.
    return SerialLogWell(log, placeholder).key(keyText(shown.machine.id));
}

struct VMSerialInputState {
    Published<QString> serialCommand;
};

static View serialInput(const InspectedMachine& shown) {
    return Drafting<VMSerialInputState>(shown.machine.id, [shown](VMSerialInputState& input) {
        const auto sendCurrentLine = [&studio = shown.studio, id = shown.machine.id, &input] {
            // The field is emptied only when the studio accepts the line; a refused one stays to
            // be sent again. This matters for Enter, which reaches this handler even while the
            // Send button is disabled.
            if (studio.sendSerialLine(id, *input.serialCommand)) input.serialCommand = QString();
        };
        const auto log = [&studio = shown.studio, id = shown.machine.id] { return studio.serialBuffers.value(id); };
        const View field =
            TextField(vexoText("Send shell command to guest serial TTY…", "Misafir seri TTY'ye komut gönder…"),
                      input.serialCommand, {.onSubmit = sendCurrentLine})
                .font(12.5)
                .monospaced();
        return Row(8, {HeardSerialField(log, field).key(keyText(shown.machine.id)),
                       VexoPrimaryButton(vexoText("Send", "Gönder"), {}, sendCurrentLine)
                           .disabled(!facts(shown.status.state).isUp)});
    });
}

View VMSerialConsoleTabView(const InspectedMachine& shown) {
    return Column(10, {serialHeading(shown), serialLog(shown), serialInput(shown)}).padding(16);
}
