/*
 * Creates the objects that each look after one area of the studio, and hands out references to
 * them. They live together in one struct held by the view model's private part, and each gets the
 * same view model, through which it can reach the others. The accessors follow the pointer without
 * testing it, so createCapabilities must have run before the first of them is called. Only work()
 * does not depend on that, since it lies outside the struct.
 */
#include "VexoVM/Controller/Assistant/VMStudioAssistant.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Gateway/VMStudioGateway.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/SmartGuard/VMStudioSmartGuard.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVM/Controller/Studio.h"
#include "VexoVM/Controller/Tor/VMStudioTor.h"

struct VMStudioViewModel::Capabilities {
    // Must stay the first member: members are initialised in the order they are declared, and the
    // ones below are built from it. They are destroyed in reverse, phones first and disks last.
    VMStudioViewModel& studio;
    VMStudioDisks disks{studio};
    VMStudioSnapshots snapshots{studio};
    VMStudioImages images{studio};
    VMStudioGateway gateway{studio};
    VMStudioGuests guests{studio};
    VMStudioPlugins plugins{studio};
    VMStudioTor tor{studio};
    VMStudioAssistant assistant{studio};
    VMStudioStacks stacks{studio};
    VMStudioSmartGuard smartGuard{studio};
    VMStudioPhones phones{studio};
};

// Only the reference is given here; the other members come from their default initialisers. A
// second call would replace the whole set and leave references handed out earlier dangling.
void VMStudioViewModel::Private::createCapabilities() { capabilities.reset(new Capabilities{studio}); }

VMStudioDisks& VMStudioViewModel::disks() const { return m->capabilities->disks; }
VMStudioSnapshots& VMStudioViewModel::snapshots() const { return m->capabilities->snapshots; }
VMStudioImages& VMStudioViewModel::images() const { return m->capabilities->images; }
VMStudioGateway& VMStudioViewModel::gateway() const { return m->capabilities->gateway; }
VMStudioGuests& VMStudioViewModel::guests() const { return m->capabilities->guests; }
VMStudioPlugins& VMStudioViewModel::plugins() const { return m->capabilities->plugins; }
VMStudioTor& VMStudioViewModel::tor() const { return m->capabilities->tor; }
VMStudioAssistant& VMStudioViewModel::assistant() const { return m->capabilities->assistant; }
VMStudioStacks& VMStudioViewModel::stackManager() const { return m->capabilities->stacks; }
VMStudioSmartGuard& VMStudioViewModel::smartGuard() const { return m->capabilities->smartGuard; }
VMStudioPhones& VMStudioViewModel::phones() const { return m->capabilities->phones; }
VMStudioWork& VMStudioViewModel::work() const { return m->work; }
