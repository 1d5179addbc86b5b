#pragma once
#include "Platform/UI/Scroll.h"

class VMStudioViewModel;

// The section "OS & Downloads": where a new machine's system comes from.
UI::View VMTemplatesCatalogView(VMStudioViewModel& studio);

// Its cards.
UI::View VMDownloadJobsCard(VMStudioViewModel& studio); // nothing while there is no job
UI::View VMRegistryCard(VMStudioViewModel& studio, UI::Scroller& page);
