#pragma once
#include "VexoVMCore/Plugins/VMPluginManifest.h"
#include <QTemporaryDir>

// The checked manifest of a folder, a plugin.json or a ZIP. Throws.
VMPluginManifest readPluginPackage(const QString& path);
// Throws where that would refuse it for its size.
void mustBeReadable(const QString& path, const QByteArray& manifest);

// What else a folder or a ZIP brings to an installed plug-in: its program may need it. Links stay behind. All of it
// blocks and throws.
class PluginFiles {
public:
    PluginFiles(const QString& package, const QString& installed); // also where it is too much
    bool isEmpty() const { return m_names.isEmpty(); }
    void moveIn(); // over those of the same names: by then nobody trusts the plug-in any more

private:
    const QString m_installed;
    QTemporaryDir m_unpacked;
    QString m_folder;
    QStringList m_names;
};
