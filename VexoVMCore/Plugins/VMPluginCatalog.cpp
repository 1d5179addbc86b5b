/*
 * Reads the built-in catalogue from a resource, each list once, on its first use, and keeps it for
 * the rest of the run.
 */
#include "VexoVMCore/Plugins/VMPluginCatalog.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"

template<class T> static QList<T> catalogList(const char* key) {
    return Json::decode<QList<T>>(Json::parse(OwnFiles::read(":/plugins/Catalog.json"))[QLatin1StringView(key)]);
}

// Q_INIT_RESOURCE declares a function, so it must be expanded outside of any namespace. The lists
// call this before they read, as a resource from a static library may not be registered yet.
static void loadCatalogResource() { Q_INIT_RESOURCE(Catalog); }

const QList<VMPluginManifest>& VMPluginCatalog::curatedPlugins() {
    static const auto plugins = (loadCatalogResource(), catalogList<VMPluginManifest>("plugins"));
    return plugins;
}

const QList<VMPluginStarterPack>& VMPluginCatalog::starterPacks() {
    static const auto packs = (loadCatalogResource(), catalogList<VMPluginStarterPack>("packs"));
    return packs;
}

const QStringList& VMPluginCatalog::unmarkedDigests() {
    static const auto digests = (loadCatalogResource(), catalogList<QString>("unmarkedDigests"));
    return digests;
}

std::optional<VMPluginManifest> VMPluginCatalog::find(const QString& id) {
    for (const VMPluginManifest& manifest : curatedPlugins())
        if (manifest.id.compare(id, Qt::CaseInsensitive) == 0) return manifest;
    return {};
}
