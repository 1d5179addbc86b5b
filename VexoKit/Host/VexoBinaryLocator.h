#pragma once
#include <QStringList>
#include <optional>

// Finds the tools that the program runs.
namespace VexoBinaryLocator {

// Where the application keeps what it brings along: <prefix>/share/VexoVM beside <prefix>/bin.
QString resourceFolder();

// The path of the first executable file of that name: in the resources ("bin", then the folder itself), in the folders
// given, in the usual tool folders, on PATH.
std::optional<QString> locate(const QString& name, const QStringList& extraSearchDirectories = {},
                              const QString& resources = resourceFolder());

} // namespace VexoBinaryLocator
