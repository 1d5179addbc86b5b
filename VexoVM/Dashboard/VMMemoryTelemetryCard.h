#pragma once
#include "Platform/UI/View.h"

class VMStudioViewModel;

// The host's memory over the last minutes, and what the host can do for its guests.
UI::View VMMemoryTelemetryCard(VMStudioViewModel& viewModel);

// The graph's line through fractions of memory in use, oldest first. An idle host keeps clear of the bottom edge.
QPolygonF memoryGraphLine(const QList<double>& samples, QSizeF size);
