#pragma once
#include "VexoVMCore/Guests/Bridge/VMDroppedItemRecord.h"
#include <QList>

// The page through which a guest's browser sends and fetches files where no agent is installed.
namespace VMGuestDropBridgeWebPortal {

QString renderHTML(const QString& vmName, const QString& folder, const QString& token,
                   const QList<VMDroppedItemRecord>& pendingItems);

} // namespace VMGuestDropBridgeWebPortal
