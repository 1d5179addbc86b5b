#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"

// The checked manifest of a folder, a plugin.json or a ZIP; nothing else is taken from a package. Throws.
VMPluginManifest readPluginPackage(const QString& path);
// What else a folder or a ZIP brings. Whoever wrote it may count on it.
QStringList otherFilesInPluginPackage(const QString& path);
