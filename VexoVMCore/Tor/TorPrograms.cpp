/*
 * Finds Tor and the transport a bridge mode needs in a fixed list of folders, and names the
 * packages to install for them.
 */
#include "VexoVMCore/Tor/TorPrograms.h"
#include "Platform/Foundation/DebianPackages.h"
#include <QFileInfo>

namespace TorPrograms {

// Folders come before names: an obfs4proxy in the first folder wins over a lyrebird in the last.
// An empty list of names finds nothing.
static std::optional<QString> locate(const QStringList& names) {
    for (const char* folder : {"/opt/homebrew/bin/", "/usr/local/bin/", "/opt/local/bin/", "/usr/bin/"})
        for (const QString& name : names)
            if (const QFileInfo file(folder + name); file.isFile() && file.isExecutable()) return file.filePath();
    return {};
}

static QStringList transportNames(VMTorBridgeMode mode) {
    if (mode == VMTorBridgeMode::obfs4) return {"lyrebird", "obfs4proxy"};
    if (mode == VMTorBridgeMode::snowflake) return {"snowflake-client", "lyrebird"};
    return {};
}

std::optional<QString> locateTorBinary() { return locate({"tor"}); }

// A mode for which transportNames() has no entry counts as needing none, so start() won't complain
// about it.
bool needsTransport(VMTorBridgeMode mode) { return !transportNames(mode).isEmpty(); }

std::optional<QString> locatePluggableTransport(VMTorBridgeMode mode) { return locate(transportNames(mode)); }

QString installHint(VMTorBridgeMode mode) {
    return Platform::DebianPackages::install(mode == VMTorBridgeMode::obfs4       ? "obfs4proxy"
                                             : mode == VMTorBridgeMode::snowflake ? "snowflake-client"
                                                                                  : "tor tor-geoipdb");
}

} // namespace TorPrograms
