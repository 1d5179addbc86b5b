#include "VexoVM/Network/PortForwardRow.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMVisualStyle.h"

using namespace UI;
using namespace VexoGlassTokens;

static View forwardTraffic(const PortForwardLiveMetric& metric) {
    QString line = QString::number(metric.activeConnections) + " conn · " +
                   VexoByteFormatter::format(metric.totalBytesTransferred);
    if (metric.bytesPerSecond >= 1) line += " · " + VexoByteFormatter::format(qint64(metric.bytesPerSecond)) + "/s";
    return Text(line).font(TextStyle::Caption2).monospaced().foreground(success);
}

static View forwardProblem(const VMPortForwardRule& rule, const QString& reason) {
    const QString port = QString::number(rule.hostPort);
    return Label(vexoText("Port " + port + " can't be opened: " + reason, "Port " + port + " açılamıyor: " + reason),
                 "exclamationmark.triangle.fill")
        .font(TextStyle::Caption)
        .foreground(warning);
}

View PortForwardRow(VMStudioViewModel& studio, const QUuid& machineID, const VMPortForwardRule& rule,
                    const QString& address, std::function<View(bool isLive)> buttons) {
    return Component([=, &studio] {
        const PortForwardLiveMetric metric = studio.portForwardMetrics.value(machineID).value(rule.id);
        const bool isLive = metric.isListening;
        const View name = Row(10, {VexoDot(isLive             ? success
                                           : metric.lastError ? warning
                                                              : textMuted),
                                   Text(rule.label).font(TextStyle::Callout, QFont::DemiBold).lineLimit(1),
                                   VexoCode(address).foreground(VMVisualStyle::accent()).priority(1)});
        return VexoWell(
            Column(6, Leading,
                   {
                       VexoSpread(name, Group({when(isLive, [&] { return forwardTraffic(metric); }), buttons(isLive)})),
                       when(metric.lastError.has_value(), [&] { return forwardProblem(rule, *metric.lastError); }),
                   }));
    });
}
