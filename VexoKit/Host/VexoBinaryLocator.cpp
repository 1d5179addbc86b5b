/*
 * Looks for a tool by walking through folders in order of preference, afresh on each call.
 */
#include "VexoKit/Host/VexoBinaryLocator.h"
#include <QFileInfo>

namespace VexoBinaryLocator {

std::optional<QString> locate(const QString& name, const QStringList& extraSearchDirectories,
                              const QString& resources) {
    QStringList folders;
    if (!resources.isEmpty()) folders << resources + QStringLiteral("/bin") << resources;
    // The fixed folders also help where a program is started with a short PATH.
    folders << extraSearchDirectories << QStringLiteral("/opt/homebrew/bin") << QStringLiteral("/usr/local/bin")
            << QStringLiteral("/usr/bin") << QStringLiteral("/bin")
            << qEnvironmentVariable("PATH").split(u':', Qt::SkipEmptyParts);
    for (const QString& folder : folders) {
        const QFileInfo file(folder + u'/' + name);
        // Folders can carry the executable permission too, hence the first test.
        if (file.isFile() && file.isExecutable()) return file.absoluteFilePath();
    }
    return {};
}

} // namespace VexoBinaryLocator
