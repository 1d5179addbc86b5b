#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

// What is typed into a machine's identity card and not yet saved.
struct VMIdentityEditorState {
    Platform::Published<QString> nameText, tagsText, notesText;

    void sync(const VMMachineSpec& machine) {
        m_record = machine;
        nameText = machine.name;
        tagsText = tagsOf(machine);
        notesText = machine.notes;
    }
    // The record has changed: fields that nobody has touched follow it.
    void follow(const VMMachineSpec& machine) {
        if (!differsFrom(machine)) return sync(machine);
        if (*nameText == m_record.name) nameText = machine.name;
        if (*tagsText == tagsOf(m_record)) tagsText = tagsOf(machine);
        if (*notesText == m_record.notes) notesText = machine.notes;
        m_record = machine;
    }
    bool differsFrom(const VMMachineSpec& machine) const {
        return nameText->trimmed() != machine.name || VMMachineSpec::parseTags(*tagsText) != machine.tags ||
               notesText->trimmed() != machine.notes;
    }

private:
    static QString tagsOf(const VMMachineSpec& machine) { return machine.tags.join(", "); }
    VMMachineSpec m_record; // as it was last seen here
};
