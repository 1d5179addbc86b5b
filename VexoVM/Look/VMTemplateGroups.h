#pragma once
#include "VexoKit/Look/VexoLook.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMTemplateItem.h"

// Templates in the order of the catalogue: those for the host's own processor, then the others, under a line that says
// what to expect of them.
inline UI::View VMTemplateGroups(const QList<VMTemplateItem>& items, const HostVirtualizationCapabilities& host,
                                 const std::function<UI::View(const QList<VMTemplateItem>&)>& grid) {
    const auto isOwn = [&](const VMTemplateItem& item) {
        return item.architecture == VMHostFit::ownArchitecture(host);
    };
    const qsizetype own = std::ranges::count_if(items, isOwn);
    return UI::Group({UI::when(own > 0, [&] { return grid(items.first(own)); }), UI::when(own < items.size(), [&] {
                          const QString processor = facts(items.last().architecture).shortBadge;
                          return UI::Group({UI::Text(vexoText("{0}: emulated, many times slower",
                                                              "{0}: emüle edilir, kat kat yavaştır", {processor}))
                                                .font(11)
                                                .foreground(VexoGlassTokens::warning),
                                            grid(items.sliced(own))});
                      })});
}
