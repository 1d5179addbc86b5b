/*
 * Builds the plug-ins' page as one list of keyed cards: the installed plug-ins, then the starter
 * packs, then the catalogue. Installed state is read from studio.plugins() while the page is
 * built, and buttons start their work through the studio or its plug-ins controller. The
 * catalogue's category filter belongs to its own component. When the page appears, it asks for the
 * plug-ins' port health to be refreshed.
 */
#include "VexoVM/Plugins/VMPluginsStudioView.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Plugins/PluginCards.h"

using namespace UI;

static View starterPacksCard(VMStudioViewModel& studio) {
    Views packs;
    for (const VMPluginStarterPack& pack : VMPluginCatalog::starterPacks()) {
        // A pack counts as complete when each of its plug-ins is found. With two of three
        // installed it keeps its own symbol and can still be pressed; a pack that lists none would
        // count as complete.
        const bool isComplete = std::ranges::all_of(
            pack.pluginIDs, [&](const QString& id) { return studio.plugins().find(id).has_value(); });
        // The handler holds a copy of the pack, since it runs after the loop's reference has gone.
        packs.push_back(VexoButton(vexoText(pack.nameEN, pack.nameTR), isComplete ? "checkmark" : pack.symbolName,
                                   [&studio, pack] { studio.request(studio.plugins().installStarterPack(pack)); })
                            .tooltip(pack.pluginIDs.join(", "))
                            .disabled(isComplete));
    }
    return VexoTitledCard(
        {.title = vexoText("Starter Packs", "Hazır Paketler"),
         .symbol = "square.stack.3d.up.fill",
         .subtitle = vexoText("Plugging in runs nothing. Attach a plugin to a machine, then press its Install.",
                              "Takmak hiçbir şey çalıştırmaz. Eklentiyi bir makineye bağlayın, sonra Kur'a basın.")},
        {Flow(7, 7, packs)});
}

static View pluginCatalog(VMStudioViewModel& studio) {
    return Component([&studio](Published<std::optional<VMPluginCategory>>& filter) {
        // An empty category stands for all. Comparing the optionals directly also marks the "All"
        // pill as selected while no filter is set.
        const auto pill = [&](const QString& text, std::optional<VMPluginCategory> category) {
            return VexoSelectablePill(
                {.selected = *filter == category}, [&filter, category] { filter = category; }, text);
        };
        Views pills{pill(vexoText("All", "Tümü"), {})}, cards;
        for (const VMPluginCategory category : Platform::allCases<VMPluginCategory>())
            pills.push_back(pill(title(category), category));
        // The first * reads the published value and the second opens the optional, which the test
        // before it has shown to be set.
        for (const VMPluginManifest& manifest : VMPluginCatalog::curatedPlugins())
            if (!*filter || manifest.category == **filter)
                cards.push_back(CatalogPluginCard(studio, manifest).key(manifest.id));
        return Column(12, Leading,
                      {VexoHeading({vexoText("Catalog", "Katalog")}), Flow(6, 6, pills), VexoCardGrid(cards, 300)});
    });
}

View VMPluginsStudioView(VMStudioViewModel& studio) {
    return Component([&studio] {
        VMStudioPlugins& plugins = studio.plugins();
        const auto section = VMStudioSection::plugins;
        const View actions =
            Row(7, {VexoButton(vexoText("Import…", "İçe Aktar…"), "square.and.arrow.down",
                               [&studio] { studio.request(studio.plugins().importExternalPluginPanel()); }),
                    VexoPrimaryButton(vexoText("New Plugin", "Yeni Eklenti"), "wand.and.stars",
                                      [&plugins] { plugins.presentVisualPluginEditor(); })});
        Views cards{VexoPageHeading({.title = title(section, VexoLanguage::current()),
                                     .subtitle = vexoText("Services for your machines, reached from this computer.",
                                                          "Makineleriniz için, bu bilgisayardan ulaşılan servisler."),
                                     .symbol = symbolName(section),
                                     .trailing = actions})};
        // The prefix keeps a plug-in whose ID is "packs" or "catalog" from sharing a key with the
        // cards below.
        for (const VMInstalledPlugin& plugin : *plugins.installedPlugins)
            cards.push_back(InstalledPluginCard(studio, plugin).key("plugin " + plugin.manifest.id));
        cards.push_back(starterPacksCard(studio).key("packs"));
        cards.push_back(pluginCatalog(studio).key("catalog"));
        return VexoPage(cards).onAppear([&plugins] { plugins.refreshPluginPortHealth(); });
    });
}
