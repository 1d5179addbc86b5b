#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Tasks.h"
#include "VexoVMCore/Plugins/VMInstalledPlugin.h"

// The folder of installed plug-ins, their state file, and their daemons. Used on the main thread; it asks nobody, so
// whoever starts a daemon has seen to its trust.
class VMPluginManagerEngine : public Platform::TaskOwner {
public:
    static QString defaultPluginsRootURL();
    explicit VMPluginManagerEngine(QString pluginsRootURL) : pluginsRootURL(std::move(pluginsRootURL)) {}

    const QString pluginsRootURL;
    std::function<void(const QString& id, const VMPluginRuntimeStatus&)> onRuntimeStatusChanged;
    std::function<void(const QString& problem)> onStateFileProblem;

    QList<VMInstalledPlugin> loadInstalledPlugins(); // by name; what can't be read is passed over
    QString folderOf(const QString& id) const;       // where it is installed, or would be
    // These throw when nothing was written.
    void install(const VMPluginManifest& manifest);
    void followCatalog(); // brings copies of the catalogue's plug-ins that nobody has edited up to date
    void remove(const QString& id);
    void updateState(const QString& id, const std::function<void(VMInstalledPluginState&)>& change);

    // A command whose files no guest can change: by those it could run programs on this computer.
    class SafeCommand {
    public:
        // Throws for any other. A guest may well change the keys that a login names.
        static QCoro::Task<SafeCommand> of(VMPluginHostCommand command, QStringList login = {});

    private:
        friend VMPluginManagerEngine;
        explicit SafeCommand(VMPluginHostCommand command) : m_command(std::move(command)) {}
        VMPluginHostCommand m_command;
    };
    // Returns once these ports answer. Throws when the daemon is running already, or fails at its outset.
    QCoro::Task<> startHostDaemon(QString id, SafeCommand safe, QStringList secretsToMask, QList<quint16> ports);
    QCoro::Task<bool> stopHostDaemon(QString id); // once it has ended; false when none ran
    void stopAllHostDaemons();

    // It waits. A port that accepts and ends without a byte is a forward to nothing.
    static bool isPortOnline(quint16 port);

private:
    struct Daemon;
    using States = QMap<QString, VMInstalledPluginState>;

    QList<VMInstalledPlugin> installed() const; // without their states
    QString stateFile() const { return pluginsRootURL + "/plugins-state.json"; }
    States readStates();
    void writeStates(const States& states);
    QCoro::Task<> follow(QString id, std::shared_ptr<Daemon> daemon);

    Json::StoredDocument m_document; // the states as they were last read
    QHash<QString, std::shared_ptr<Daemon>> m_daemons;
};
