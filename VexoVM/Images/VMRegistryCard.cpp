/*
 * Lets the user pull a machine image from an OCI registry into a new VM, or look at its manifest
 * first. A draft holds the reference and the name that the fields edit, and the two commands read
 * them when they run. Results come back through the images object: an active pull appears as
 * progress with a cancel button, and an inspected manifest as a summary that the page then scrolls
 * to.
 */
#include "VexoKit/Host/VexoByteFormatter.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Images/VMTemplatesCatalogView.h"
#include "VexoVM/Look/Drafts.h"

using namespace UI;
using namespace VexoGlassTokens;
using Platform::Published;

static View pullProgress(VMStudioImages& images) {
    return Component([&images] {
        if (!*images.activeTartPull) return View();
        // The first star reads the published value and the second the optional in it, so the check
        // above has to come first. The copy keeps the figures below consistent with each other.
        const TartPullProgress pull = **images.activeTartPull;
        const QString bytes = VexoByteFormatter::format(pull.bytesDownloaded) + " / " +
                              VexoByteFormatter::format(pull.totalCompressedBytes);
        const View cancel = VexoTintedButton(vexoText("Cancel Pull", "Çekmeyi İptal Et"), "xmark", danger,
                                             [&] { images.cancelTartOCIPull(); });
        // The lower limit of 1 for the total avoids a division by zero while the total is still 0.
        // The byte figures share a line with the layer count, so neither shows until totalLayers
        // is above 0.
        return VexoWell(
            Column(7, Leading,
                   {
                       VexoSpread(Column(3, Leading,
                                         {Text(pull.phase).font(12.5, QFont::DemiBold).foreground(textPrimary),
                                          VexoCode(pull.reference)}),
                                  cancel),
                       ProgressBar(double(pull.bytesDownloaded) / double(qMax(pull.totalCompressedBytes, 1ll))),
                       when(pull.totalLayers > 0,
                            [&] {
                                return VexoCaption(vexoText("{0} / {1} layers", "{0} / {1} katman",
                                                            {pull.completedLayers, pull.totalLayers}) +
                                                   " · " + bytes)
                                    .monospacedDigits();
                            }),
                   }));
    });
}

// A line for each kind of layer: a disk has dozens.
static View manifestSummary(const OCIManifestSummary& manifest) {
    // Each media type gets a summary of its own holding just its layers, so totalBytes() can add
    // up one kind as it does the whole manifest. QMap sorts by key, so the rows follow the media
    // type and not the order in the manifest. Three layers of type A and one of type B give the
    // rows "3 × A" and "1 × B".
    QMap<QString, OCIManifestSummary> kinds;
    for (const OCILayerDescriptor& layer : manifest.layers) kinds[layer.mediaType].layers << layer;
    Views rows{VexoSpread(VexoCode(manifest.reference.canonicalString()),
                          VexoBadge(VexoByteFormatter::format(manifest.totalBytes()), success)),
               VexoCaption(manifest.mediaType)};
    for (const auto& [kind, part] : kinds.asKeyValueRange())
        rows.push_back(VexoSpread(VexoCaption(QString::number(part.layers.size()) + " × " + kind),
                                  VexoCaption(VexoByteFormatter::format(part.totalBytes()))));
    return VexoWell(Column(5, Leading, rows), {.dark = true});
}

// The name may stay empty, but the buttons need a reference that isn't blank.
struct PullDraft {
    Published<QString> reference, name;
};

View VMRegistryCard(VMStudioViewModel& studio, Scroller& page) {
    return Drafting<PullDraft>([&studio, &page](PullDraft& draft) {
        // The names are bound by position, in the order in which PullDraft declares its fields.
        // Both have the same type, so reordering them there would swap reference and name here
        // without a compile error.
        auto& [reference, name] = draft;
        VMStudioImages& images = studio.images();
        // Inspect returns its request so that the task button can follow it. Pull just starts its
        // request, and its course is shown by pullProgress().
        const auto inspect = [&] { return studio.requestAndWait(images.inspectOCIImage(*reference)); };
        const auto pull = [&] { studio.request(images.pullTartOCIImage(*reference, *name)); };
        // Only the two buttons are disabled for a blank reference. The progress part lies outside
        // that group, so a running pull can still be cancelled after the field has been cleared.
        // The key "manifest" on the summary is what page.toRow() is given when the inspected
        // manifest changes, so the two strings must stay the same.
        return VexoTitledCard(
                   {.title = vexoText("OCI Registry & Tart Machines", "OCI Kayıt Defteri & Tart Makineleri"),
                    .symbol = "shippingbox.fill",
                    .subtitle = vexoText("Pull a public Linux machine image into a new VM that is ready to boot.",
                                         "Herkese açık bir Linux makine imajını açılmaya hazır yeni bir VM'e çekin.")},
                   {
                       Row(10, Bottom,
                           {
                               VexoField(vexoText("Image reference", "İmaj başvurusu"),
                                         "registry.example/team/linux:latest", reference),
                               VexoField(vexoText("Machine name", "Makine adı"), vexoText("Optional", "İsteğe bağlı"),
                                         name)
                                   .frame({.maxWidth = 220}),
                           }),
                       Flow(8, 8,
                            {
                                VexoPrimaryButton(vexoText("Pull as VM", "VM Olarak Çek"), "icloud.and.arrow.down.fill",
                                                  pull),
                                VexoTaskButton(vexoText("Inspect", "İncele"), "magnifyingglass", inspect),
                            })
                           .disabled(reference->trimmed().isEmpty()),
                       pullProgress(images),
                       when(images.inspectedOCIManifest->has_value(),
                            [&] { return manifestSummary(**images.inspectedOCIManifest).key("manifest"); }),
                   })
            .onChange(*images.inspectedOCIManifest, [&page](const auto&) { page.toRow("manifest"); });
    });
}
