#include "VexoVMCore/Machines/VexoVMSettings.h"
#include "Platform/Foundation/Files.h"

QString VexoVMSettings::defaultStorageRoot() { return Platform::Files::home() + QStringLiteral("/VexoVMs"); }
QString VexoVMSettings::defaultImagesCacheRoot() { return defaultStorageRoot() + QStringLiteral("/Images"); }
