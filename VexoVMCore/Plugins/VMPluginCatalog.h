#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"

// Plug-ins of the catalogue that are installed together.
struct VMPluginStarterPack {
    QString nameEN, nameTR, symbolName;
    QStringList pluginIDs;

    static void fields(auto& f) {
        f.required("nameEN", &VMPluginStarterPack::nameEN);
        f.required("nameTR", &VMPluginStarterPack::nameTR);
        f.required("symbolName", &VMPluginStarterPack::symbolName);
        f.required("pluginIDs", &VMPluginStarterPack::pluginIDs);
    }
};

// What comes with the program, from Catalog.json.
namespace VMPluginCatalog {
const QList<VMPluginManifest>& curatedPlugins();
const QList<VMPluginStarterPack>& starterPacks();
std::optional<VMPluginManifest> find(const QString& id); // in any letter case
const QStringList& unmarkedDigests(); // of what was installed before VMInstalledPluginState::catalogDigest told it
} // namespace VMPluginCatalog
