#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"

// The checked manifest of a folder, a plugin.json or a ZIP; nothing else is taken from a package. Throws.
VMPluginManifest readPluginPackage(const QString& path);
