#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"
#include <QCoreApplication>
#include <QInputMethodEvent>
#include <QTimer>

// A link may come from a script while somebody works there: their page stays.
inline bool isWindowInUse(const VMStudioViewModel& studio) {
    return studio.isStudioWindowInFront && studio.isStudioWindowInFront();
}

// What the studio's window showed when something was asked for there. What came of it is shown only to who still looks
// at the same and has touched nothing since: a page that turned by itself would take what they type, or the next click,
// to another machine.
class Whereabouts : QObject {
public:
    explicit Whereabouts(VMStudioViewModel& studio) : m_studio(studio) {
        // After the key that asked for it. Without a window there may be no QGuiApplication, which qApp means here.
        QTimer::singleShot(0, this, [this] { QCoreApplication::instance()->installEventFilter(this); });
    }

    void leadTo(const QUuid& machine, std::optional<VMInspectorTab> tab = {}) const {
        if (!isAwaited()) return;
        m_studio.selectedMachineID = machine;
        m_studio.selectedSection = VMStudioSection::machines;
        if (tab) m_studio.selectedInspectorTab = *tab;
    }
    void leadTo(VMStudioSection section) const {
        if (isAwaited()) m_studio.selectedSection = section;
    }

private:
    using Place = std::tuple<VMStudioSection, std::optional<QUuid>, VMInspectorTab>;
    Place now() const {
        return {*m_studio.selectedSection, *m_studio.selectedMachineID, *m_studio.selectedInspectorTab};
    }
    bool isAwaited() const {
        Place now = this->now();
        auto& machine = std::get<std::optional<QUuid>>(now);
        if (!std::get<std::optional<QUuid>>(m_asked)) machine.reset(); // the first is selected as it comes
        return !m_isTouched && m_asked == now;
    }
    bool eventFilter(QObject*, QEvent* event) override {
        const bool isTouch =
            event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress || composes(*event);
        m_isTouched |= isTouch && isWindowInUse(m_studio); // an answer to its question is given in another window
        return false;
    }

    // The keys for it stay with the input method, which also tells of the word that a click has just finished.
    static bool composes(const QEvent& event) {
        return event.type() == QEvent::InputMethod &&
               !static_cast<const QInputMethodEvent&>(event).preeditString().isEmpty();
    }

    VMStudioViewModel& m_studio;
    const Place m_asked = now();
    mutable bool m_isTouched = false;
};
