#pragma once
#include "VexoVMCore/Mobile/MobileReplies.h"

class VMStudioViewModel;

// The studio's state in the records that phones read.
namespace MobileSummaries {

MobileHostSnapshot hostSnapshot(const VMStudioViewModel& studio);
QList<MobileVMSummary> listVMs(const VMStudioViewModel& studio);
std::optional<MobileConsoleSnapshot> consoleSnapshot(const VMStudioViewModel& studio, QUuid id);

} // namespace MobileSummaries
