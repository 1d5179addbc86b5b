/*
 * Builds the headings, cards, tiles and bars that the wizard's sections share. The callers pass in
 * what is selected and what a press does, so nothing here reads or changes the form.
 */
#include "VexoVM/Wizard/Steps/Choices.h"
#include "Platform/Foundation/DebianPackages.h"
#include "VexoVM/Look/VMActionButton.h"

using namespace UI;
using namespace VexoGlassTokens;

View wizardSection(const VexoTitle& title, const Views& rows) {
    return Column(10, Leading, {VexoHeading(title), Group(rows)});
}

View wizardCard(VexoTitle title, const Views& rows) {
    title.color = textPrimary; // the accent is for what is chosen
    return VexoTitledCard(title, rows);
}

View choiceCard(const WizardChoice& choice, bool selected, Action choose) {
    // The symbol takes the choice's colour only while selected. On a narrow card the title shrinks
    // to 80 percent at most, while the trailing badge keeps its size.
    const View title = Row(7, {Symbol(choice.symbol).font(12.5).foreground(selected ? choice.color : textSecondary),
                               Text(choice.title).font(12, QFont::Bold).lineLimit(1).shrinking(0.8).fillWidth(Leading),
                               choice.trailing.fixedSize()});
    return VexoSelectableCard({.selected = selected, .color = choice.color}, std::move(choose),
                              Column(5, Leading, {title, VexoCaption(choice.detail)}));
}

// Sets the fonts of both views itself, so callers can pass plain text.
View choiceTile(const View& title, const View& detail, bool selected, Action choose) {
    return VexoSelectableCard(
        {.selected = selected, .padding = 8}, std::move(choose),
        Column(2, Leading, {title.font(11, QFont::DemiBold), detail.font(10).foreground(textSecondary)}).lineLimit(1));
}

View copyInstallation(VMCreationWizard& wizard, const QString& command) {
    return when(Platform::DebianPackages::canBeInstalled(), [&] { return copyCommandButton(wizard.studio, command); });
}

View headroomBar(double fraction, const QColor& tint) {
    // Out-of-range fractions are clamped, so 1.3 fills the bar and -0.2 counts as 0. The minimum
    // width keeps a sliver visible even for a tiny share.
    const View filled =
        Capsule().fill(faded(tint, 0.85)).frame({.minWidth = 6}).widthShare(std::clamp(fraction, 0.0, 1.0));
    return Capsule().fill(faded(Qt::white, 0.08)).overlay(filled, Leading).height(5);
}
