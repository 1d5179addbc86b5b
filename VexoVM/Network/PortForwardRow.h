#pragma once
#include "Platform/UI/View.h"
#include "VexoVM/Controller/VMStudioViewModel.h"

// A rule with its light and, while it is live, its traffic; or with why its port couldn't be had. It follows the
// figures by itself, so that nothing around it is rebuilt for them.
UI::View PortForwardRow(VMStudioViewModel& studio, const QUuid& machineID, const VMPortForwardRule& rule,
                        const QString& address, std::function<UI::View(bool isLive)> buttons);
