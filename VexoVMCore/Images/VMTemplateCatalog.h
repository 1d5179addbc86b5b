#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMTemplateItem.h"

// The operating systems that a new machine can start from. The order counts: the first row of a system and an
// architecture is their default.
namespace VMTemplateCatalog {

const QList<VMTemplateItem>& allTemplates();
// Those that the host can run, its own processor's first.
QList<VMTemplateItem> templatesFor(const HostVirtualizationCapabilities& host);

std::optional<VMTemplateItem> find(QStringView id);
std::optional<VMTemplateItem> first(VMGuestOS os, VMArchitecture architecture);
// What a new machine of this system starts from: for the host's own processor, where there is one.
VMTemplateItem usual(VMGuestOS os, const HostVirtualizationCapabilities& host);

} // namespace VMTemplateCatalog
