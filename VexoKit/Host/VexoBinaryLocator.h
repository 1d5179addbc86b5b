#pragma once
#include "Platform/Foundation/Files.h"
#include <QStringList>
#include <optional>

// Finds the tools that the program runs.
namespace VexoBinaryLocator {

// The path of the first executable file of that name: in the resources ("bin", then the folder itself), in the folders
// given, in the usual tool folders, on PATH.
std::optional<QString> locate(const QString& name, const QStringList& extraSearchDirectories = {},
                              const QString& resources = Platform::Files::resources());

} // namespace VexoBinaryLocator
