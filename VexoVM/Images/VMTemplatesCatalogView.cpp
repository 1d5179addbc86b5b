/*
 * Builds the page from which a new machine's system is picked: download jobs, the registry, a
 * checksum tool and the template cards. The templates come from the catalog for this host, and a
 * card's buttons either open the creation wizard or ask VMStudioImages for a download. Download
 * progress, the checksum and the template list sit in Components of their own, each reading the
 * studio's state where it is drawn. One Scroller is shared by the page and two of its cards, so
 * that a card can bring its own row into view.
 */
#include "VexoVM/Images/VMTemplatesCatalogView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Look/VMTemplateGroups.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVMCore/Images/VMTemplateCatalog.h"

using namespace UI;
using namespace VexoGlassTokens;

// The sizes are the template's recommendations, not limits: they are shown here and checked
// against nothing.
static View templateFacts(const VMTemplateItem& item) {
    const auto fact = [](const QString& text, const QString& symbol) {
        return VexoBadge(text, textSecondary, {.symbol = symbol, .plain = true});
    };
    return Flow(6, 6,
                {
                    fact(QString::number(item.recommendedCPU) + " vCPU", "cpu.fill"),
                    fact(QString::number(item.recommendedRAMGB) + " GB RAM", "memorychip"),
                    fact(QString::number(item.recommendedDiskGB) + " GB", "internaldrive.fill"),
                });
}

// The list of downloads may be scrolled out of sight.
static View templateProgress(VMStudioImages& images, const QUrl& source) {
    // The source is copied into the Component, as it comes from a temporary QUrl in the card.
    return Component([&images, source] {
        // A job is matched by its URL alone, so two templates with the same URL would show the
        // same progress. If several jobs share it, the first in the list counts.
        const auto job = std::ranges::find(*images.downloadJobs, source, &VMDownloadJob::sourceURL);
        // The test against end() has to come first, because the job is dereferenced right after
        // it. The bar is made in a lambda for the same reason, and it goes away once the job is no
        // longer in progress.
        return when(job != images.downloadJobs->end() && job->isInProgress(),
                    [&] { return ProgressBar(job->fractionCompleted()); });
    });
}

static View templateCard(VMStudioViewModel& studio, const VMTemplateItem& item) {
    const QColor color = VMVisualStyle::color(item.guestOS);
    // Both actions copy the item, since they run at a press, long after the reference passed to
    // this function may have ended.
    const auto create = [&studio, item] { studio.presentCreationWizard(item); };
    // Serves the Download button and the Official Page button alike. The whole item is passed on,
    // so the receiver can tell from directISOURL which of the two it is.
    const auto download = [&studio, item] { studio.request(studio.images().startInAppISODownload(item)); };
    // directISOURL is optional. It is dereferenced only inside the last lambda, behind
    // has_value(); a template without it gets no progress bar.
    return VexoCard({
        Row(10,
            {
                VexoTile(facts(item.guestOS).symbolName, color),
                Text(item.name).font(13, QFont::DemiBold).foreground(textPrimary).lineLimit(2).fillWidth(Leading),
                when(!item.badgeText.isEmpty(), [&] { return VexoBadge(item.badgeText, color); }),
            }),
        VexoCaption(vexoText(item.subtitleEN, item.subtitleTR)),
        templateFacts(item),
        Flow(8, 8,
             {
                 VexoTintedButton(vexoText("Create VM", "VM Oluştur"), "plus", VMVisualStyle::accent(), create),
                 item.directISOURL
                     ? VexoTintedButton(vexoText("Download", "İndir"), "arrow.down.circle.fill", success, download)
                     : VexoTintedButton(vexoText("Official Page", "Resmî Sayfa"), "safari", textSecondary, download),
             }),
        when(item.directISOURL.has_value(),
             [&] { return templateProgress(studio.images(), QUrl(*item.directISOURL)); }),
    });
}

static View templateCards(VMStudioViewModel& studio) {
    return Component([&studio] {
        const auto card = [&](const VMTemplateItem& item) { return templateCard(studio, item); };
        const auto& host = *studio.hostCapabilities;
        // VMTemplateGroups decides the grouping and calls back with the templates of a group, for
        // which the grid below is made.
        return Column(
            14, Leading,
            {VMTemplateGroups(VMTemplateCatalog::templatesFor(host), host, [&](const QList<VMTemplateItem>& some) {
                // A card is tied to its template's id and not to its place in the list.
                return VexoCardGrid(each(some, &VMTemplateItem::id, card), 300, 14);
            })});
    });
}

// The well appears once there is a path, but the scrolling hangs on the result: when that changes,
// the page moves to the well.
static View checksumCard(VMStudioViewModel& studio, Scroller& page) {
    return Component([&studio, &page] {
        VMStudioImages& images = studio.images();
        const auto pick = [&] { studio.request(images.computeSHA256ForPickedImage()); };
        return VexoTitledCard(
                   {.title = vexoText("SHA-256 Checksum", "SHA-256 Sağlaması"),
                    .symbol = "checkmark.shield.fill",
                    .subtitle = vexoText("Compare an image with the checksum that its maker publishes.",
                                         "Bir imajı üreticisinin yayımladığı sağlama ile karşılaştırın."),
                    .trailing = VexoButton(vexoText("Choose Image…", "İmaj Seç…"), "doc.text.magnifyingglass", pick)},
                   {when(!images.verifiedSHA256Path->isEmpty(),
                         [&] {
                             // This key is what page.toRow() looks for below. Both strings have to
                             // stay the same, or the page won't find the well.
                             return VexoWell(
                                        VexoField(*images.verifiedSHA256Path, VexoCode(*images.verifiedSHA256Result)),
                                        {.dark = true})
                                 .key("checksum");
                         })})
            .onChange(*images.verifiedSHA256Result, [&page](const auto&) { page.toRow("checksum"); });
    });
}

View VMTemplatesCatalogView(VMStudioViewModel& studio) {
    const VMStudioSection section = VMStudioSection::templates;
    // The Scroller comes from the Component around this body. It goes to VexoPage as well as to
    // the cards, so their toRow() calls move this very page.
    const auto body = [&studio](Scroller& page) {
        return VexoPage(
            {
                VexoPageHeading(
                    {.title = title(section, VexoLanguage::current()),
                     .subtitle = vexoText(
                         "Start from a template, download its image, or pull a ready machine from a registry.",
                         "Bir şablondan başlayın, imajını indirin veya kayıt defterinden hazır bir makine çekin."),
                     .symbol = symbolName(section)}),
                VMDownloadJobsCard(studio),
                VMRegistryCard(studio, page),
                checksumCard(studio, page),
                templateCards(studio),
            },
            &page);
    };
    return Component(body).tint(VMVisualStyle::accent());
}
