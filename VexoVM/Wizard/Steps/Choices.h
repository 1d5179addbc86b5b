#pragma once
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Wizard/VMCreationWizard.h"

// What the sections of the wizard have in common.

inline const QColor wizardLavender = colorFromHex(0xB894FF, 1), wizardSky = colorFromHex(0x56D8FF, 1);

inline QString gigabytesText(qint64 count) { return QString::number(count) + " GB"; }
inline QString processorsText(qint64 count) { return QString::number(count) + " vCPU"; }
inline QString architectureTag(VMArchitecture architecture) {
    return architecture == VMArchitecture::arm64Native ? "ARM64" : "x86_64";
}

inline void showStep(VMCreationFormState& form, VMCreationStep step) {
    UI::animated(0.16, [&] { form.step = step; });
}

// Rows under a heading, without a card around them; and the same on a card.
UI::View wizardSection(const VexoTitle& title, const UI::Views& rows);
UI::View wizardCard(VexoTitle title, const UI::Views& rows);

// One of a few settings, with a line that says what it is for.
struct WizardChoice {
    QString symbol, title, detail;
    QColor color = VMVisualStyle::accent();
    UI::View trailing = {};
};
UI::View choiceCard(const WizardChoice& choice, bool selected, UI::Action choose);

// A small one, for grids of many.
UI::View choiceTile(const UI::View& title, const UI::View& detail, bool selected, UI::Action choose);

// For what installs a program, where there is a command for it.
UI::View copyInstallation(VMCreationWizard& wizard, const QString& command);

// How much of the host something takes.
UI::View headroomBar(double fraction, const QColor& tint);
