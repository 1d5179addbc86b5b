/*
 * Lets the user start from a template and name the machine. The host's templates are narrowed
 * first to the chosen guest and then to the search text, and what remains is grouped and drawn as
 * cards. A click on a card hands its template to the form, while the search text and the identity
 * fields are bound to the form directly. Since the guest and the search text are read during the
 * build, changing either filters the list anew.
 */
#include "Platform/Foundation/Folded.h"
#include "VexoKit/Look/InkOnTint.h"
#include "VexoVM/Look/VMTemplateGroups.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"

using namespace UI;
using namespace VexoGlassTokens;

// Searches both stored subtitles and the one in the current language, so an English word finds a
// template under a Turkish interface too. Query and text are folded the same way before they are
// compared. An empty or blank query is contained in any text, so it lets all templates through.
static bool matchesQuery(const VMTemplateItem& item, const QString& query) {
    return std::ranges::any_of(QStringList{item.name, item.badgeText, item.subtitleEN, item.subtitleTR,
                                           vexoText(item.subtitleEN, item.subtitleTR)},
                               [words = Platform::folded(query.trimmed())](const QString& text) {
                                   return Platform::folded(text).contains(words);
                               });
}

// Green is for what runs at the host's own speed.
static View engineTag(const VMTemplateItem& item, const HostVirtualizationCapabilities& host) {
    // The legacy BIOS is tested before the architecture, for the text and for the colour alike:
    // such a template reads "BIOS" in the warning colour even if the host could run its
    // architecture natively.
    const bool isLegacy = item.defaultBootMode == VMBootMode::legacyBIOS;
    const QColor& color = isLegacy ? warning : host.runsNatively(item.architecture) ? success : wizardLavender;
    return Text(isLegacy ? "BIOS" : architectureTag(item.architecture))
        .font(9, QFont::ExtraBold)
        .monospaced()
        .foreground(inkOnTint(color));
}

static View templateCard(VMCreationWizard& wizard, const VMTemplateItem& item) {
    const bool selected = *wizard.form.selectedTemplateID == item.id;
    const View badge =
        VexoBadge(item.badgeText, selected ? VMVisualStyle::color(item.guestOS) : textSecondary, {.size = 8.5});
    const auto size = [](const QString& text) { return VexoBadge(text, textSecondary, {.plain = true}); };
    // The item is copied into the handler, since the list it comes from is local to one build of
    // the section and is gone when the click arrives.
    return VexoSelectableCard(
        {.selected = selected}, [&wizard, item] { animated(0.15, [&] { wizard.form.applyTemplate(item, true); }); },
        Column(7, Leading,
               {Row(6, {Text(item.name).font(12, QFont::Bold).lineLimit(1).fillWidth(Leading), badge.fixedSize()}),
                VexoCaption(vexoText(item.subtitleEN, item.subtitleTR)).frame({.minHeight = 28, .align = Top}),
                Row(6, {size(processorsText(item.recommendedCPU)), size(gigabytesText(item.recommendedRAMGB)),
                        size(gigabytesText(item.recommendedDiskGB)), Spacer(), engineTag(item, wizard.host())})}));
}

static View templateSearch(VMCreationFormState& form) {
    return vexoGlassInputField(
        Row(6, {Symbol("magnifyingglass").foreground(textMuted),
                TextField(vexoText("Filter distros…", "Dağıtım ara…"), form.templateSearchQuery).width(110)})
            .font(11),
        8, 9, 4);
}

View templateQuickPickSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        auto& form = wizard.form;
        QList<VMTemplateItem> items = VMTemplateCatalog::templatesFor(wizard.host());
        items.removeIf([&](const VMTemplateItem& item) { return item.guestOS != *form.guestOS; });
        // Counted after the filter by guest but before the one by text. Otherwise the search field
        // would vanish while someone types: with 6 templates and a query that leaves 2, the field
        // stays and the badge shows 2.
        const bool isSearchable = items.size() >= 5;
        items.removeIf([&](const VMTemplateItem& item) { return !matchesQuery(item, *form.templateSearchQuery); });
        return wizardSection(
            {.title = vexoText("Quick-Start Templates", "Hızlı Başlangıç Şablonları"),
             .subtitle =
                 vexoText("Click any profile to pre-tune CPU, RAM, disk, firmware, SSH user & ports.",
                          "CPU, RAM, disk, firmware, SSH kullanıcısı ve portları otomatik doldurmak için seçin."),
             .trailing = Group({when(isSearchable, [&] { return templateSearch(form); }),
                                VexoBadge(QString::number(items.size()), textSecondary)})},
            VMTemplateGroups(items, wizard.host(), [&](const QList<VMTemplateItem>& some) {
                // VMTemplateGroups decides which templates belong together and calls back with
                // some of them at a time; the cards and their grid stay here. The template's id is
                // the key, so a card keeps its identity while the search changes its position.
                return VexoCardGrid(each(some, &VMTemplateItem::id,
                                         [&](const VMTemplateItem& item) { return templateCard(wizard, item); }),
                                    240, 10);
            }));
    });
}

// The three fields are bound to the form and nothing is checked here, so an empty name is accepted
// by this section.
View identitySection(VMCreationFormState& form) {
    return Component([&form] {
        return wizardCard(
            {.title = vexoText("Machine Identity", "Makine Kimliği"), .symbol = "tag.fill"},
            {Row(12, {VexoField(vexoText("VM Name", "Sanal Makine Adı"),
                                vexoText("e.g. FreeBSD ZFS Lab", "ör. FreeBSD ZFS Laboratuvarı"), form.name),
                      VexoField(vexoText("Distribution / Label", "Dağıtım / Etiket"),
                                vexoText("e.g. FreeBSD 14.2 ARM64", "ör. FreeBSD 14.2 ARM64"), form.distroLabel)}),
             VexoField(vexoText("Optional Notes", "İsteğe Bağlı Notlar"),
                       vexoText("Purpose, credentials reminder, project name…", "Kullanım amacı, proje adı, kısa not…"),
                       form.notes)});
    });
}
