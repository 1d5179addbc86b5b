/*
 * Draws a card with a graph of the host's recent memory use, the current figure, a row of
 * capability pills and the free storage. The samples come from the view model as fractions;
 * memoryGraphLine() turns them into points for the size at hand, and the canvas fills the area
 * below them and strokes the line. Whether the graph is open is state of the card itself, flipped
 * by the button in its title, and hiding the graph leaves the rest in place.
 */
#include "VexoVM/Dashboard/VMMemoryTelemetryCard.h"
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Dashboard/HostCapabilityRows.h"
#include <QPainter>

using namespace UI;
using namespace VexoGlassTokens;

// Spreads the samples evenly over the full width. Since y grows downwards, a larger fraction gives
// a smaller y. With a size of 200 × 100 and the samples 0, 0.5 and 1.2, the points are (0, 95),
// (100, 50) and (200, 0).
QPolygonF memoryGraphLine(const QList<double>& samples, QSizeF size) {
    // The lower limit of 1 avoids a division by zero for a single sample, which then lands at x =
    // 0. An empty list gives an empty line.
    const double step = size.width() / double(qMax(samples.size() - 1, 1));
    QPolygonF line;
    // The number of points so far is the index of the next one. Samples below 0.05 are all drawn
    // at 95% of the height, which is also where 0.05 itself falls, so the line has no jump there.
    // Samples above 1 are held at the top edge.
    for (const double sample : samples)
        line += QPointF(step * double(line.size()), size.height() * (sample >= 0.05 ? 1 - qMin(sample, 1.0) : 0.95));
    return line;
}

static View memoryGraph(const QList<double>& samples) {
    // The samples are captured by value because the canvas may paint after this function has
    // returned.
    const auto paint = [samples](QPainter& painter, QSizeF size) {
        const QPolygonF line = memoryGraphLine(samples, size);
        if (line.size() < 2) return;
        const QColor color = colorFromHex(0x5CC4FF, 1);
        painter.setPen(Qt::NoPen);
        painter.setBrush(Fill::linear({faded(color, 0.35), faded(color, 0.02)}).brush({{}, size}));
        // The two bottom corners close the line into an area. They go into a copy, because the
        // line itself is stroked afterwards and must not run along the bottom edge.
        painter.drawPolygon(QPolygonF(line) << QPointF(size.width(), size.height()) << QPointF(0, size.height()));
        painter.setPen(QPen(color, 2));
        painter.drawPolyline(line);
    };
    return Canvas(paint).height(74).background(Rectangle().fill(faded(Qt::black, 0.22))).clip(Rounded(8));
}

// Symbol and colour alone tell the state on screen, so the accessible text spells it out.
static View capPill(bool ok, const QString& text) {
    return Row(4, {Symbol(ok ? "checkmark.circle.fill" : "minus.circle").foreground(ok ? success : textMuted),
                   Text(text).foreground(ok ? textPrimary : textSecondary)})
        .font(11, QFont::DemiBold)
        .accessible(text + ": " + (ok ? vexoText("available", "var") : vexoText("missing", "yok")));
}

static View capabilityPills(VMStudioViewModel& viewModel) {
    const auto& host = *viewModel.hostCapabilities;
    return Flow(16, 6,
                {capPill(host.hasVirtualizationEntitlement, "Virtualization (KVM)"),
                 capPill(host.rosettaLinuxAvailable, "Rosetta 2 AOT"),
                 capPill(host.supportsNestedVirtualization, "Nested KVM"),
                 capPill(*viewModel.gateway().isLocalGatewayListening, "*.vexovm.localhost"),
                 capPill(host.supportsSecureBoot, "UEFI Secure Boot")});
}

struct VMDashboardUIState {
    Published<bool> showMemorySparkline{true};
};

View VMMemoryTelemetryCard(VMStudioViewModel& viewModel) {
    return Component([&viewModel](VMDashboardUIState& ui) {
        const auto& host = *viewModel.hostCapabilities;
        // The two-string arg() fills %1 and %2 in one step, and the next call fills %3; the last
        // percent sign stays as text. The int cast cuts off decimals, so a fraction of 0.999 reads
        // as 99%.
        const QString usage = QStringLiteral("%1 / %2 (%3%)")
                                  .arg(memoryText(host.hostMemoryUsedBytes), memoryText(host.hostPhysicalMemoryBytes))
                                  .arg(int(host.hostMemoryUsedFraction() * 100));
        const View toggle =
            VexoSymbolButton(*ui.showMemorySparkline ? "chevron.up" : "chevron.down",
                             vexoText("Show / Hide Live Memory Graph", "Canlı Bellek Grafiğini Göster / Gizle"),
                             [&ui] { animated(0.16, [&] { ui.showMemorySparkline = !*ui.showMemorySparkline; }); });
        const QString free = VexoByteFormatter::format(host.storageFreeBytes);
        return VexoTitledCard(
            {.title = vexoText("Live Memory Telemetry", "Canlı Bellek Telemetrisi"),
             .symbol = "waveform.path.ecg",
             .trailing = Group({Text(usage).font(11.5, QFont::Bold).monospaced(), toggle})},
            {when(*ui.showMemorySparkline, [&] { return memoryGraph(*viewModel.ramUsageHistory); }),
             VexoSpread(capabilityPills(viewModel),
                        VexoCaption(vexoText("Volume Free: {0}", "Boş Disk: {0}", {free})).monospaced())});
    });
}
