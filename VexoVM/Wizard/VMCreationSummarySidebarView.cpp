/*
 * Draws the column of cards that sums up the machine being configured: its name and guest, what
 * the first boot will lack, a performance score, the chosen settings and the share of the host
 * they take. The cards read the wizard and its form and keep no state of their own. Some buttons
 * write back to the form: they jump to the media step, switch on the Cloud-Init ISO or apply the
 * tuning, and the cards then describe the changed form. Figures that depend on the whole machine
 * are taken from form.requestedMachine(), so they follow the specification that would be
 * submitted.
 */
#include "VexoVM/Wizard/VMCreationSummarySidebarView.h"
#include "Platform/UI/Controls/Eased.h"
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVM/Wizard/Steps/Choices.h"
#include "VexoVM/Wizard/VMCreationWizard.h"
#include "VexoVMCore/Host/VMPerformanceAdvisor.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Provisioning/FirstBoot.h"
#include <QFileInfo>

using namespace UI;
using namespace VexoGlassTokens;

static View sidebarCard(const Views& rows, const QColor& color = {}) {
    return VexoWell(Column(7, Leading, rows), {.color = color, .padding = 11});
}

// The name shown comes from wizard.machineName(), which passes the form's name through the
// studio's freeName, so it can differ from what was typed.
static View emblemHeaderCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& form = wizard.form;
        const VMGuestOS os = *form.guestOS;
        const View tags = Flow(
            5, 4,
            {VMGuestOSBadge(os),
             VexoBadge(architectureTag(*form.architecture),
                       *form.architecture == VMArchitecture::x86_64QEMU ? wizardLavender : textSecondary, {.size = 10}),
             when(form.hardware().hasLegacyBIOS(), [] { return VexoBadge("BIOS", warning, {.size = 10}); })});
        return Group(
            {sidebarCard(
                 Row(11, {VexoTile(facts(os).symbolName, VMVisualStyle::color(os), 44),
                          Column(4, Leading, {Text(wizard.machineName()).font(13, QFont::Bold).lineLimit(2), tags})})),
             // Only the name of an image can have chosen such a guest.
             when(os == VMGuestOS::macOS && !wizard.host().supportsMacOSGuests, [] {
                 return VexoNotice(vexoText("This computer can't run macOS guests.",
                                            "Bu bilgisayar macOS misafirlerini çalıştıramaz."),
                                   warning);
             })});
    });
}

// The button leads to the media step and is left out there, where it would go nowhere; the reason
// itself stays visible on all steps.
static View nothingBootsNotice(VMCreationFormState& form, const QString& why) {
    constexpr auto mediaStep = VMCreationStep::mediaNetworkAndFeatures;
    return sidebarCard({VexoCaption(why), when(*form.step != mediaStep,
                                               [&] {
                                                   return VexoTintedButton(
                                                       vexoText("Choose or Download", "Seç veya İndir"), "opticaldisc",
                                                       warning, [&form] { showStep(form, mediaStep); });
                                               })},
                       warning);
}

// Pressing the button sets autoProvisionSeedISO. If the form can provision, firstBootNotice then
// takes its earlier branch, and the login notice replaces this card.
static View missingSeedNotice(VMCreationFormState& form) {
    return sidebarCard(
        {VexoCaption(vexoText("If this disk is a cloud image, it has no login without the Cloud-Init ISO.",
                              "Bu disk bir bulut imajıysa, Cloud-Init ISO olmadan oturum açılamaz.")),
         VexoTintedButton(vexoText("Add Cloud-Init ISO", "Cloud-Init ISO Ekle"), "wand.and.stars", warning,
                          [&form] { form.autoProvisionSeedISO = true; })},
        warning);
}

// Goes from the gravest case to the mildest: a refused user name, a missing SSH key, then the
// plain login hint. The refusal has to be tested first, since a hint to log in under a name that
// FirstBoot rejects would mislead.
static View loginNotice(const VMCreationWizard& wizard) {
    if (const QString problem = wizard.refusedUser(); !problem.isEmpty())
        return sidebarCard({VexoCaption(problem)}, danger);
    // Asks FirstBoot for the name, using the same specification that submitCreation hands over,
    // instead of reading a form field.
    const QString user = FirstBoot::user(wizard.form.requestedMachine());
    const View login =
        VexoCaption(vexoText("Log in as '{0}'. Cloud-Init & ISO Lab shows the password.",
                             "'{0}' olarak oturum açın. Parolayı Cloud-Init & ISO Lab gösterir.", {user}));
    // The key is looked for repeatedly while the wizard is up, so the warning below can turn into
    // this plain card after `ssh-keygen` has run.
    if (!*wizard.lacksSSHKey) return sidebarCard({login});
    return sidebarCard({login, VexoCaption(vexoText("You have no SSH key, which the studio needs to work in the guest: "
                                                    "run `ssh-keygen` before you create the machine.",
                                                    "Stüdyonun misafirde çalışması için gereken SSH anahtarınız yok: "
                                                    "makineyi oluşturmadan önce `ssh-keygen` çalıştırın."))},
                       warning);
}

// What the first boot will lack or ask for. Here, where every step shows it: a machine can be created from the first.
static View firstBootNotice(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        // An image still on its way has no path in the form yet, so this case must come before the
        // test for an empty path below. Otherwise the person would see nothing about the machine
        // waiting for its download.
        if (form.isoPath->isEmpty() && wizard.unfinishedDownload()) {
            const auto item = form.selectedTemplate();
            // The login is announced early only for a template that supports Cloud-Init.
            return Group({sidebarCard({VexoCaption(vexoText("The machine waits for the download of its image.",
                                                            "Makine, imajının indirilmesini bekler."))}),
                          when(item && item->supportsCloudInit, [&] { return loginNotice(wizard); })});
        }
        const QString why = wizard.whyNothingBoots();
        // Kept apart from the login and seed notices because it can appear with either: an image
        // may hold no boot loader and still be set up for provisioning.
        const View nothingBoots = when(!why.isEmpty(), [&] { return nothingBootsNotice(form, why); });
        // Without an image there is nothing to log in to, so the reason stands alone.
        if (form.isoPath->isEmpty()) return nothingBoots;
        if (*form.autoProvisionSeedISO && form.canProvision()) return Group({nothingBoots, loginNotice(wizard)});
        // Reached when no seed will be made. The hint concerns Linux guests that start from an
        // imported disk; an installer ISO sets up its own login, so it gets none.
        return Group({nothingBoots, when(*form.guestOS == VMGuestOS::linux && form.bootDiskImportPath(),
                                         [&] { return missingSeedNotice(form); })});
    });
}

static View scoreRing(int score, const QColor& tint) {
    // A full circle is 360 degrees for 100 points, hence 3.6 per point: a score of 75 sweeps 270
    // degrees. The arc eases towards a new score, while the number in the middle changes at once.
    const View arc = Eased(score, 250, [tint](double now) {
        return Arc(0, now * 3.6).stroke(tint, Line{.width = 6, .ends = Qt::RoundCap});
    });
    const View number = Column(
        0, {Text(QString::number(score)).font(16, QFont::ExtraBold), Text("/100").font(8.5).foreground(textSecondary)});
    return Layers({Circle().stroke(surface2, 6), arc, number.monospaced().fixedSize()}).size(52, 52).padding(3);
}

static View performanceScoreCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        const VMPerformanceAudit audit = VMPerformanceAdvisor::audit(wizard.form.requestedMachine(), wizard.host());
        QList<VMPerformanceRecommendation> tips; // two that the button applies, and all that it can't
        // Tips the button can't apply pass through the first test and aren't counted, because ||
        // stops before the increment. With applied, applied, manual, applied, the list keeps the
        // first three and drops the last, whose counter already stands at 2.
        for (qsizetype applied = 0; const auto& tip : audit.recommendations)
            if (!tip.isApplied || applied++ < 2) tips << tip;
        // The bounds belong to the better colour: 90 is success, 89 and 70 are warning, 69 is
        // danger. The same tint colours the ring, the tip symbols and the card.
        const QColor tint = audit.score >= 90 ? success : audit.score >= 70 ? warning : danger;
        // Counts what audit.optimizations() reports, not the shortened list above, so the number
        // can be larger than the tips on show.
        const View verdict =
            audit.optimizations() > 0
                ? VexoCaption(
                      vexoText("{0} tuning tip(s) ready", "{0} iyileştirme önerisi var", {audit.optimizations()}))
                : Text(vexoText("Optimal CPU, disk & RAM balance", "CPU, disk ve RAM dengesi mükemmel"))
                      .font(11)
                      .foreground(success);
        const auto tipLine = [&](const VMPerformanceRecommendation& tip) {
            return Row(5, FirstBaseline, {Symbol("sparkle").font(9).foreground(tint), VexoCaption(tip.title)});
        };
        return sidebarCard(
            {Row(10,
                 {scoreRing(audit.score, tint),
                  Column(3, Leading,
                         {Text(vexoText("Performance Score", "Performans Skoru")).font(12, QFont::Bold), verdict})}),
             each(tips, &VMPerformanceRecommendation::id, tipLine),
             when(audit.score < audit.optimizedScore,
                  [&] {
                      // The button depends on a gain in score, not on the number of tips, so tips
                      // can be listed without it. The form changes inside animated, which lets the
                      // cards move to their new values.
                      const auto optimize = [&wizard] { animated(0.2, [&] { wizard.form.applyAutoOptimize(); }); };
                      return Button(Label(vexoText("Auto-Optimize ({0})", "Oto-Optimize Et ({0})",
                                                   {QString::number(audit.optimizedScore)}),
                                          "bolt.fill")
                                        .fillWidth(),
                                    optimize)
                          .with(VexoPrimaryButtonStyle());
                  })
                 .key("optimize")},
            tint);
    });
}

static View summaryRow(const QString& icon, const QString& label, const QString& value) {
    // The value fills the rest of the row and is cut in the middle, so a long file name keeps both
    // its start and its extension.
    return Row(7, {Symbol(icon).font(10.5).foreground(textMuted).width(14), VexoCaption(label).fixedSize(),
                   Text(value)
                       .font(10.5, QFont::DemiBold)
                       .monospaced()
                       .lineLimit(1)
                       .truncation(Qt::ElideMiddle)
                       .fillWidth(Trailing)});
}

// The form has one path for both uses. When bootDiskImportPath() yields a value, the file is a
// disk to be copied; otherwise it counts as boot media, and an empty path reads as none yet.
static View mediaSummaryRow(const VMCreationFormState& form) {
    const QString file = QFileInfo(*form.isoPath).fileName();
    if (form.bootDiskImportPath())
        return summaryRow("internaldrive.badge.plus", vexoText("Disk Import", "Disk İçe Aktar"), file);
    return summaryRow("opticaldisc", vexoText("Media", "İmaj"),
                      file.isEmpty() ? vexoText("None yet", "Henüz yok") : file);
}

static View configurationSummaryCard(const VMCreationWizard& wizard) {
    return Component([&wizard] {
        const auto& form = wizard.form;
        const VMAbilities abilities = wizard.abilities();
        const VMDisplayPreset display = form.selectedDisplayPreset();
        const auto& network = facts(*form.networkMode);
        const qsizetype ports = form.selectedPortPresets->size(), shares = form.sharedFolders->size();
        return sidebarCard(
            {Text(vexoText("Configuration Summary", "Yapılandırma Özeti")).font(12, QFont::Bold),
             summaryRow("cpu.fill", "CPU", processorsText(wizard.cpuCount())),
             summaryRow("memorychip.fill", "RAM", gigabytesText(*form.memoryGB)),
             summaryRow("internaldrive.fill", vexoText("Disk", "Disk"),
                        gigabytesText(*form.diskSizeGB) + " · " + form.requestedMachine().diskBusName()),
             when(abilities.consoleWindow,
                  [&] {
                      return summaryRow("display", vexoText("Display", "Ekran"),
                                        QStringLiteral("%1×%2").arg(display.width).arg(display.height) +
                                            (*form.retinaHiDPI ? " 2×" : ""));
                  }),
             summaryRow("network", vexoText("Network", "Ağ"), vexoText(network.labelEN, network.labelTR)),
             summaryRow("arrow.left.arrow.right", vexoText("Ports", "Portlar"),
                        ports ? QString::number(ports) + " TCP" : vexoText("None", "Yok")),
             mediaSummaryRow(form),
             when(*form.autoProvisionSeedISO && form.canProvision(),
                  [&] {
                      return summaryRow("wand.and.stars", vexoText("Provision", "Otomasyon"),
                                        *form.guestOS == VMGuestOS::windows ? "OEMDRV Unattend" : "Cloud-Init cidata");
                  }),
             when(shares > 0, [&] {
                 // With live shares the row counts the folders, as in "3 VirtioFS". Without them
                 // it says one disk, however many folders were chosen.
                 return summaryRow("folder.fill", vexoText("Shares", "Paylaşım"),
                                   abilities.liveShares ? QString::number(shares) + " VirtioFS"
                                                        : vexoText("1 disk", "1 disk"));
             })});
    });
}

static View miniMeter(const QString& label, qint64 taken, qint64 all, const QColor& tint) {
    // The divisor is at least 1, which avoids a division by zero for a host whose figures are
    // still 0. The share is capped at 1: 6 of 8 gives 0.75 and "75%", while 12 of 8 gives "100%"
    // and a bar that stays within its track.
    const double share = qMin(1.0, double(taken) / qMax(all, 1));
    return Column(
        3, {Row(0, {Text(label).foreground(textSecondary), Spacer(), Text(QString::number(qRound(share * 100)) + "%")})
                .font(10, QFont::Bold)
                .monospaced(),
            headroomBar(share, tint)});
}

static View hostHeadroomCard(VMCreationWizard& wizard) {
    return Component([&wizard] {
        return sidebarCard({VexoCaption(vexoText("Host Allocation Impact", "Ana Makine Kaynak Payı")).bold(),
                            miniMeter("CPU", wizard.cpuCount(), wizard.host().hostCPUCount, VMVisualStyle::accent()),
                            miniMeter("RAM", *wizard.form.memoryGB, wizard.host().hostMemoryGB(), wizardSky)});
    });
}

View VMCreationSummarySidebarView(VMCreationWizard& wizard) {
    return Scroll(Column(10, Leading,
                         {emblemHeaderCard(wizard), firstBootNotice(wizard), performanceScoreCard(wizard),
                          configurationSummaryCard(wizard), hostHeadroomCard(wizard)})
                      .padding(12))
        .width(268)
        .background(Rectangle().fill(faded(Qt::black, 0.22)));
}
