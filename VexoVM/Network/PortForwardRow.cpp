/*
 * Builds one row for a port forwarding rule: a mark for its condition, its label and address, its
 * traffic while it listens, and the reason when its port failed. The live figures are looked up by
 * machine and rule id inside the row's own Component, while rule and address are copies from when
 * the row was made. The caller supplies the buttons through a function that is told whether the
 * rule is live.
 */
#include "VexoVM/Network/PortForwardRow.h"
#include "Platform/UI/TextScale.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;
using namespace VexoGlassTokens;

static View forwardTraffic(const PortForwardLiveMetric& metric) {
    QString line = QString::number(metric.activeConnections) + " conn · " +
                   VexoByteFormatter::format(metric.totalBytesTransferred);
    // Rates below 1 byte per second are left out, so an idle forward shows only its connections
    // and total.
    if (metric.bytesPerSecond >= 1) line += " · " + VexoByteFormatter::format(qint64(metric.bytesPerSecond)) + "/s";
    return Text(line).font(TextStyle::Caption2).monospaced().foreground(success);
}

static View forwardProblem(const VMPortForwardRule& rule, const QString& reason) {
    return Label(vexoText("Port {0} can't be opened: {1}", "Port {0} açılamıyor: {1}", {rule.hostPort, reason}),
                 "exclamationmark.triangle.fill")
        .font(TextStyle::Caption)
        .foreground(warning);
}

// The first match wins: a disabled rule reads Off even if its metric still says it listens, and a
// listening one reads Open even if it has a lastError. What is left is enabled, not listening and
// without an error.
static View ruleMark(const VMPortForwardRule& rule, const PortForwardLiveMetric& metric) {
    const auto mark = [](const View& shape, const QString& state) { return shape.width(14).accessible(state); };
    const auto symbol = [](const QString& name) { return Symbol(name).font(11); };
    if (!rule.enabled) return mark(symbol("minus.circle").foreground(textSecondary), vexoText("Off", "Kapalı"));
    if (metric.isListening) return mark(VexoDot(success), vexoText("Open", "Açık"));
    if (metric.lastError)
        return mark(symbol("exclamationmark.triangle.fill").foreground(warning), vexoText("Failed", "Başarısız"));
    return mark(Circle().border(textSecondary, 1.5).fill(Qt::transparent).size(8, 8),
                vexoText("Waits for its machine", "Makinesini bekliyor"));
}

View PortForwardRow(VMStudioViewModel& studio, const QUuid& machineID, const VMPortForwardRule& rule,
                    const QString& address, std::function<View(bool isLive)> buttons) {
    return Component([=, &studio] {
        // value() falls back to a default metric for an unknown machine or rule, so a rule without
        // figures yet needs no check of its own.
        const PortForwardLiveMetric metric = studio.portForwardMetrics.value(machineID).value(rule.id);
        const bool isLive = metric.isListening;
        const View label = Text(rule.label).font(TextStyle::Callout, QFont::DemiBold).lineLimit(1);
        const View name = Row(10, {ruleMark(rule, metric), label.width(150 * textScale(), Leading),
                                   VexoCode(address).foreground(VMVisualStyle::accent()).priority(1)})
                              .opacity(rule.enabled ? 1 : 0.6);
        return VexoWell(
            Column(6, Leading,
                   {
                       VexoSpread(name, Group({when(isLive, [&] { return forwardTraffic(metric); }), buttons(isLive)})),
                       when(metric.lastError.has_value(), [&] { return forwardProblem(rule, *metric.lastError); }),
                   }));
    });
}
