#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// What the studio's window showed when something was asked for there. What came of it is shown only to who still looks
// at the same: a page that turned by itself would take what they type, or the next click, to another machine.
class Whereabouts {
public:
    explicit Whereabouts(VMStudioViewModel& studio) : m_studio(studio) {}

    void leadTo(const QUuid& machine, std::optional<VMInspectorTab> tab = {}) const {
        if (m_asked != now()) return;
        m_studio.selectedMachineID = machine;
        m_studio.selectedSection = VMStudioSection::machines;
        if (tab) m_studio.selectedInspectorTab = *tab;
    }
    void leadTo(VMStudioSection section) const {
        if (m_asked == now()) m_studio.selectedSection = section;
    }

private:
    using Place = std::tuple<VMStudioSection, std::optional<QUuid>, VMInspectorTab>;
    Place now() const {
        return {*m_studio.selectedSection, *m_studio.selectedMachineID, *m_studio.selectedInspectorTab};
    }
    VMStudioViewModel& m_studio;
    const Place m_asked = now();
};

// A link may come from a script while somebody works there: their page stays.
inline bool isWindowInUse(const VMStudioViewModel& studio) {
    return studio.isStudioWindowInFront && studio.isStudioWindowInFront();
}
