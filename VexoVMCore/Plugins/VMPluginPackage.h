#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"

// The checked manifest of a folder, a plugin.json or a ZIP. Throws.
VMPluginManifest readPluginPackage(const QString& path);
// Adds what else a folder or a ZIP brings to an installed plug-in: its program may need it. Links stay behind. Returns
// how many files that were. Throws, also where it is too much.
int addPluginFiles(const QString& package, const QString& installed);
