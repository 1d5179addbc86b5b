#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// What is typed into the identity card and not yet saved.
struct VMIdentityEditorState {
    Platform::Published<QString> nameText, tagsText, notesText;
    Platform::Published<bool> isExpanded;

    void sync(const VMMachineSpec& machine) {
        nameText = machine.name;
        tagsText = machine.tags.join(", ");
        notesText = machine.notes;
    }
    bool differsFrom(const VMMachineSpec& machine) const {
        return nameText->trimmed() != machine.name || VMMachineSpec::parseTags(*tagsText) != machine.tags ||
               notesText->trimmed() != machine.notes;
    }
};
