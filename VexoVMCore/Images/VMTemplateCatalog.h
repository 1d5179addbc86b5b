#pragma once
#include "VexoVMCore/Machines/HostVirtualizationCapabilities.h"
#include "VexoVMCore/Machines/VMTemplateItem.h"

// The operating systems that a new machine can start from. The order counts: the first row of a system and an
// architecture is their default.
namespace VMTemplateCatalog {

inline constexpr auto defaultTemplateID = u"ubuntu-2404-arm64";

const QList<VMTemplateItem>& allTemplates();
QList<VMTemplateItem> templatesFor(const HostVirtualizationCapabilities& host); // those that it can run

std::optional<VMTemplateItem> find(QStringView id);
std::optional<VMTemplateItem> first(VMGuestOS os, std::optional<VMArchitecture> architecture = {});

} // namespace VMTemplateCatalog
