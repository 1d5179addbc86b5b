/*
 * Lets a person choose the family of the guest system from a grid of cards. The section lists the
 * families that the host can run, and each card joins fixed words with the colour and symbol of
 * its family and the number of its templates in the catalogue. A press goes to the form's
 * selectGuestOS, and the card whose family the form then holds is marked.
 */
#include "Platform/Foundation/Enum.h"
#include "VexoVM/Wizard/Steps/Steps.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct FamilyWords {
    QString title, subtitle;
    QStringList tags;
};

// There is no default case, so a compiler can warn when a new family has no words here. Running
// past the switch is undefined behaviour.
FamilyWords familyWords(VMGuestOS os) {
    switch (os) {
    case VMGuestOS::macOS:
        return {"macOS",
                vexoText("Metal GPU, Apple IPSW & RAM sleep", "Metal GPU, Apple IPSW ve RAM uykusu"),
                {"ARM64", "IPSW"}};
    case VMGuestOS::linux:
        return {"Linux", vexoText("Ubuntu, Debian, Arch, Kali, Rocky, NixOS", {}), {"ARM64", "x86_64"}};
    case VMGuestOS::windows: return {"Windows", vexoText("Windows 11, 10 & 7, Server", {}), {"UEFI", "BIOS"}};
    case VMGuestOS::bsd:
        return {"BSD & Unix",
                vexoText("FreeBSD, OpenBSD & OPNsense router", "FreeBSD, OpenBSD ve OPNsense router"),
                {"ZFS", "PF"}};
    case VMGuestOS::android: return {"Android", vexoText("Bliss OS 14 & Android-x86 + ADB", {}), {"x86_64", "ADB"}};
    case VMGuestOS::other:
        return {vexoText("Appliance & Retro", "Özel & Retro"),
                vexoText("Home Assistant, Haiku & FreeDOS", {}),
                {"HAOS", "DOS"}};
    }
    Q_UNREACHABLE();
}

View osHeroCard(VMCreationWizard& wizard, VMGuestOS os) {
    const bool selected = *wizard.form.guestOS == os;
    const QColor tint = VMVisualStyle::color(os);
    const FamilyWords words = familyWords(os);
    // Counted from the catalogue, so the badge follows when templates are added or removed.
    const auto count = std::ranges::count(VMTemplateCatalog::allTemplates(), os, &VMTemplateItem::guestOS);
    // The check mark takes the place of the count, so a selected card no longer shows how many
    // templates it has. Both sit in the same top corner.
    const View mark = selected ? Symbol("checkmark.circle.fill").font(15).foreground(tint)
                               : VexoBadge(QString::number(count), textSecondary);
    const View tags = Row(4, each(words.tags, std::identity(), [&](const QString& tag) {
                              return VexoBadge(tag, selected ? tint : textSecondary, {.size = 8.5});
                          }));
    const View title = Text(words.title).font(13, QFont::Bold).lineLimit(2).shrinking(0.85);
    const View name = Column(3, Leading, {title.padding({.trailing = 22}), tags}); // beside the mark
    // The family is captured by value and the wizard by reference, as the press comes after this
    // function has returned. Calling the operation matters: writing guestOS alone would leave the
    // defaults of the previous family in place.
    return VexoSelectableCard(
        {.selected = selected, .color = tint},
        [&wizard, os] { animated(0.16, [&] { wizard.form.selectGuestOS(os); }); },
        Column(8, Leading,
               {Row(9, {VexoTile(facts(os).symbolName, tint), name.fillWidth(Leading)}), VexoCaption(words.subtitle)})
            .overlay(mark, Trailing | Top));
}

QString familiesSubtitle(qsizetype count) {
    return vexoText("{0} OS families supported on x86_64 (UEFI + Legacy BIOS) & ARM64.",
                    "x86_64 (UEFI + Eski BIOS) ve ARM64 üzerinde {0} işletim sistemi ailesi.", {count});
}

} // namespace

View guestOSSelectorSection(VMCreationWizard& wizard) {
    return Component([&wizard] {
        QList<VMGuestOS> families = Platform::allCases<VMGuestOS>();
        // Removed before anything is counted or laid out, so the subtitle and the cards agree on
        // the number of families.
        if (!wizard.host().supportsMacOSGuests) families.removeOne(VMGuestOS::macOS);
        const auto line = [&](const QList<VMGuestOS>& some) {
            return VexoCardGrid(each(some, std::identity(), [&](VMGuestOS os) { return osHeroCard(wizard, os); }), 150,
                                10);
        };
        // The last three families get a grid of their own and the rest go above: six make 3 and 3,
        // five without macOS make 2 and 3. Fewer than three families would break the precondition
        // of first() and last().
        return wizardSection({.title = vexoText("Operating System Family", "İşletim Sistemi Ailesi"),
                              .subtitle = familiesSubtitle(families.size())},
                             {line(families.first(families.size() - 3)), line(families.last(3))});
    });
}
