#pragma once
#include "VexoVMCore/Plugins/VMPluginCatalog.h"

// What a person has decided about a plug-in. It holds no secrets.
struct VMInstalledPluginState {
    bool isEnabled = true, autoStart = false;
    QList<QUuid> attachedVMIDs;
    QList<QUuid> portForwardRuleIDs;        // those that attaching added, on any machine
    QList<VMPluginPortSpec> forwardedPorts; // of the manifest, when those rules were made
    QMap<QString, QString> configValues;
    QString trustedDigest; // of the manifest that was saved in the editor or accepted
    QString catalogDigest; // of the catalogue's version that the copy was: until somebody edits it, it follows
    bool operator==(const VMInstalledPluginState&) const = default;

    static void fields(auto& f) {
        using S = VMInstalledPluginState;
        f.field("isEnabled", &S::isEnabled);
        f.field("autoStart", &S::autoStart);
        f.field("attachedVMIDs", &S::attachedVMIDs);
        f.field("portForwardRuleIDs", &S::portForwardRuleIDs);
        f.field("forwardedPorts", &S::forwardedPorts);
        f.field("configValues", &S::configValues);
        f.field("trustedDigest", &S::trustedDigest);
        f.field("catalogDigest", &S::catalogDigest);
    }
};

struct VMInstalledPlugin {
    VMPluginManifest manifest;
    VMInstalledPluginState state;
    QString manifestDirectoryPath;
    bool operator==(const VMInstalledPlugin&) const = default;

    bool isTrusted() const {
        return VMPluginCatalog::curatedPlugins().contains(manifest) || state.trustedDigest == manifest.digest();
    }
};

// Of a plug-in's host daemon.
struct VMPluginRuntimeStatus {
    bool isRunning = false;
    QString problem = {}; // why it ended without being asked to
    bool operator==(const VMPluginRuntimeStatus&) const = default;
};
