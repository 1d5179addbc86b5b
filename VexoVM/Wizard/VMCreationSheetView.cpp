/*
 * Builds the wizard's window: a header, a row of step buttons, the current step's page beside the
 * live summary, and a footer with the navigation and create buttons. One VMCreationWizard is
 * passed by reference through these builders, and its form holds the state they share. The current
 * step is form.step: the step buttons and the footer change it through showStep, while the page,
 * the highlighted button and the footer's choice of buttons are derived from it. Creating and
 * closing are left to the wizard, which reports a failure back through whyNotCreated.
 */
#include "VexoVM/Wizard/VMCreationSheetView.h"
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVM/Wizard/VMCreationSummarySidebarView.h"

using namespace UI;
using namespace VexoGlassTokens;

// Rows are looked up by the step's numeric value, so they must stand in the order of
// VMCreationStep, which has to count up from 0 without gaps. A new step needs a row here, or the
// index runs past the array. The table is static, which keeps the returned reference valid after
// the call.
static const auto& stepFacts(VMCreationStep step) {
    static const struct {
        QString symbol, titleEN, titleTR;
        View (*view)(VMCreationWizard&);
    } rows[] = {
        {"sparkles.rectangle.stack.fill", "1. System & Template", "1. Sistem & Şablon", VMCreationSystemStepView},
        {"cpu.fill", "2. Compute & Storage", "2. Donanım & Disk", VMCreationComputeStepView},
        {"network.badge.shield.half.filled", "3. Media, Network & Ports", "3. İmaj, Ağ & Portlar",
         VMCreationMediaNetworkStepView},
    };
    return rows[size_t(step)];
}

static View hostChip(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& host = wizard.host();
        return VexoBadge(Group({Label(host.coreTopologyLabel(), "cpu.fill"), Text("·").foreground(textMuted),
                                Label(gigabytesText(host.hostMemoryGB()), "memorychip.fill")}),
                         textSecondary, {.size = 10.5})
            .fixedSize();
    });
}

static View headerBar(VMCreationWizard& wizard) {
    const View titles = Column(
        2, Leading,
        {Text(vexoText("New Virtual Machine Studio", "Yeni Sanal Makine Stüdyosu"))
             .font(TextStyle::Title3, QFont::Bold),
         VexoCaption(vexoText("Pick an OS, scale compute & storage, attach media & ports — all in one live studio.",
                              "İşletim sistemini seçin, donanımı ayarlayın, ISO ve portları ekleyin — tek "
                              "stüdyoda canlı önizleyin."))});
    const View close =
        Button(Symbol("xmark")
                   .font(11, QFont::Bold)
                   .foreground(textSecondary)
                   .size(26, 26)
                   .background(Circle().fill(surface1)),
               [&wizard] { wizard.dismiss(); }, {.shortcut = Qt::Key_Escape, .name = vexoText("Close", "Kapat")})
            .with(plainButton(Circle()));
    return Row(12, {VexoBrandMark(28, VexoBrandMarkStyle::app(VexoAppIdentity::vexoVM)), titles.fillWidth(Leading),
                    hostChip(wizard), close});
}

static View stepButton(VMCreationFormState& form, VMCreationStep step) {
    // Done means no more than earlier in the order; what was entered there isn't checked. On the
    // second step, the first card gets a checkmark, the second its own symbol in the accent
    // colour, and the third its symbol in the secondary text colour.
    const bool isCurrent = step == *form.step, isDone = step < *form.step;
    const auto& facts = stepFacts(step);
    const View badge = isDone ? VexoTile("checkmark", success, 22)
                              : VexoTile(facts.symbol, isCurrent ? VMVisualStyle::accent() : textSecondary, 22);
    const View title = Text(vexoText(facts.titleEN, facts.titleTR))
                           .font(12, isCurrent ? QFont::Bold : QFont::Medium)
                           .foreground(isCurrent ? textPrimary : textSecondary)
                           .lineLimit(1);
    // No card is disabled here, so the steps can be visited in any order.
    return VexoSelectableCard(
        {.selected = isCurrent, .padding = 7}, [&form, step] { showStep(form, step); },
        Row(8, {badge, title}).padding(4, 0));
}

static View stepNavigationBar(VMCreationFormState& form) {
    return Component([&form] {
        // The column count is written out, so it has to follow the number of steps if they are to
        // stay in one row.
        return Grid({.count = 3}, each(Platform::allCases<VMCreationStep>(), std::identity(),
                                       [&](VMCreationStep step) { return stepButton(form, step); }));
    });
}

static View activeStepContent(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const VMCreationStep step = *wizard.form.step;
        const auto& facts = stepFacts(step);
        // The key lets each step begin at its top, and with the keyboard at its first choice.
        const View page = Scroll(facts.view(wizard).fillWidth(Leading).padding(18));
        return heardBeside(Layers({page.focus({true, [](bool) {}}).key(keyText(step))}),
                           vexoText(facts.titleEN, facts.titleTR));
    });
}

static View footerActionBar(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        // The target is worked out when the button is built, not when it is pressed. From the
        // second step, value 1, move(-1) aims at 0 and move(1) at 2. The sum has no range check:
        // hiding Back on the first step and Next on the last keeps the cast within VMCreationStep.
        const auto move = [&form](int by) {
            return [&form, to = VMCreationStep(int(*form.step) + by)] { showStep(form, to); };
        };
        const auto submit = [&wizard] { wizard.submitCreation(); };
        const View boot = Toggle(Label(vexoText("Boot right after creation", "Oluştur ve hemen başlat"), "play.fill")
                                     .font(11.5, QFont::DemiBold),
                                 form.startImmediately)
                              .with(ControlSize::Small);
        // Busy covers the time in which a submitted request waits for the search of its image:
        // submitCreation sets the flag and returns, and lookInto submits again once the search is
        // over.
        const VexoBusyOptions look{.busy = wizard.isSubmitted(), .primary = true};
        const View create =
            *form.startImmediately
                ? VexoBusyButton(vexoText("Create & Launch VM", "Oluştur & Başlat"), "play.circle.fill", look, submit)
                : VexoBusyButton(vexoText("Create Virtual Machine", "Sanal Makineyi Oluştur"), "checkmark.circle.fill",
                                 look, submit);
        // Qt tells the main Return key from the keypad's Enter, so both chords are bound below;
        // the tooltip names the first alone.
        const QKeySequence createKeys(Qt::CTRL | Qt::Key_Return);
        const View buttons =
            Row(12, {VexoButton(vexoText("Cancel", "Vazgeç"), {}, [&wizard] { wizard.dismiss(); }),
                     when(*form.step != VMCreationStep::systemAndTemplate,
                          [&] { return VexoButton(vexoText("Back", "Geri"), "chevron.left", move(-1)); }),
                     Spacer(), boot.fixedSize(),
                     when(*form.step != VMCreationStep::mediaNetworkAndFeatures,
                          [&] {
                              return Button(Row(5, {Text(vexoText("Next", "İleri")), Symbol("chevron.right")}), move(1))
                                  .with(VexoGlassButtonStyle());
                          }),
                     create.shortcut(createKeys, submit)
                         .shortcut(Qt::CTRL | Qt::Key_Enter, submit)
                         .tooltip(createKeys.toString(QKeySequence::NativeText))
                         .accessible({}, wizard.whyNothingBoots())});
        // Filled by closeAfter when the studio couldn't create the machine. The sheet stays open
        // then, so the reason appears right above the buttons that allow another try.
        const auto problem = [&] { return VexoNotice(*wizard.whyNotCreated, danger); };
        return Column(10, {when(!wizard.whyNotCreated->isEmpty(), problem), buttons});
    });
}

// The Component's first lambda makes the wizard, and body receives it by reference. The nested
// builders and button handlers keep that reference, so the wizard must live as long as they do.
View VMCreationSheetView(VMStudioViewModel& viewModel) {
    const auto body = [](VMCreationWizard& wizard) {
        const View rule = Divider(faded(Qt::white, 0.08));
        return Column(0,
                      {headerBar(wizard).padding({20, 16, 20, 12}),
                       stepNavigationBar(wizard.form).padding({20, 0, 20, 12}), rule,
                       Row(0, {activeStepContent(wizard).fillBoth(), rule, VMCreationSummarySidebarView(wizard)}), rule,
                       footerActionBar(wizard).padding(20, 14).background(Rectangle().fill(faded(Qt::black, 0.24)))})
            .background(VexoGroundBackground(VexoProductPalette::deepCobalt))
            .frame({.idealWidth = 940, .maxWidth = 940, .idealHeight = 680, .maxHeight = 680})
            .tint(VMVisualStyle::accent());
    };
    return Component([&viewModel] { return std::make_unique<VMCreationWizard>(viewModel); }, body);
}
