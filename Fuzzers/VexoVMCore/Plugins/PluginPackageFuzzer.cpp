/*
 * Reads each input as a plugin package and checks the manifest that comes out. The seeds are zip
 * archives, with the manifest in a folder or at the top, and bare manifests in JSON.
 */
#include "Fuzzers/Support/Packed.h"
#include "VexoVMCore/Plugins/VMPluginCatalog.h"
#include "VexoVMCore/Plugins/VMPluginPackage.h"

QList<QByteArray> Fuzzer::seeds() {
    const QByteArray least = R"({"id":"a","name":"A"})";
    QList<QByteArray> packages{packed("zip", {{"a/", ""}, {"a/plugin.json", least}}),
                               packed("zip", {{"other", "text"}, {"plugin.json", least}}, "compression=store")};
    for (const VMPluginManifest& manifest : VMPluginCatalog::curatedPlugins())
        packages << Json::write(manifest, {.pretty = false});
    return packages;
}

void Fuzzer::feed(const QByteArray& input) {
    static const QTemporaryDir folder;
    const VMPluginManifest manifest = readPluginPackage(written(folder, "package", input));
    // An identifier "a/b" has the file name "b" and fails, as does "..", which starts with a dot.
    demand(QFileInfo(manifest.id).fileName() == manifest.id && !manifest.id.startsWith(u'.'),
           "an identifier is a plain name");
    // Writing the manifest and reading it again must not change its digest.
    demand(Json::read<VMPluginManifest>(Json::write(manifest)).digest() == manifest.digest(),
           "what is installed is what was trusted");
}
