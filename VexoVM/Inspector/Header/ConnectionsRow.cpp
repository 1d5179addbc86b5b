#include "VexoVM/Inspector/Header/ConnectionsRow.h"
#include "VexoKit/Host/VexoByteFormatter.h"

using namespace UI;
using namespace VexoGlassTokens;

static View addressGroup(const InspectedMachine& shown) {
    if (!shown.status.guestIPAddress) return {};
    return Row(6, {Symbol("network").foreground(success), VexoCode(*shown.status.guestIPAddress).bold()});
}

static View diskUsageLine(const InspectedMachine& shown) {
    const VMMachineSpec& machine = shown.machine;
    QString text = QString("APFS: %1 / %2 GB")
                       .arg(VexoByteFormatter::format(shown.studio.allocatedDiskBytes(machine.id)))
                       .arg(machine.diskSizeGB);
    if (machine.autoExpandDisk) text += QString(" · Auto → %1 GB").arg(machine.maxAutoExpandDiskGB);
    return VexoCaption(text).monospaced().lineLimit(1);
}

View connectionsRow(const InspectedMachine& shown) {
    // A function for each way into the guest; it gives nothing for a machine that it doesn't suit.
    return Component([shown] {
        const Views ways{addressGroup(shown)};
        return Row(10, {Scroll({.axes = Qt::Horizontal, .indicators = false}, Row(7, ways)).fixedSize(false, true),
                        diskUsageLine(shown).fixedSize()});
    });
}
