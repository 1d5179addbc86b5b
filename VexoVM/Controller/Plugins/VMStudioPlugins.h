#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Plugins/VMPluginFolderWatcher.h"
#include "VexoVMCore/Plugins/VMPluginManagerEngine.h"
#include "VexoVMCore/Plugins/VMPluginPlaceholders.h"

// Services that are installed into guests or run beside them. Installing and importing run nothing; nothing of a
// plug-in runs before it is trusted.
class VMStudioPlugins : public VMStudioCapability {
public:
    explicit VMStudioPlugins(VMStudioViewModel& studio);

    VMPluginManagerEngine pluginEngine{VMPluginManagerEngine::defaultPluginsRootURL()};
    Platform::Published<QList<VMInstalledPlugin>> installedPlugins;
    Platform::PublishedMap<QString, VMPluginRuntimeStatus> pluginRuntimeStatuses;
    Platform::PublishedSet<quint16> pluginOnlinePorts;
    Platform::Published<bool> isProbingPluginPorts, isPluginEditorPresented;
    Platform::Published<std::optional<VMPluginManifest>> editingPluginManifest; // none: a new one

    std::optional<VMInstalledPlugin> find(const QString& id) const; // in any letter case
    // The plug-in's own in that machine. Their host ports may be others than its manifest names.
    QList<VMPortForwardRule> forwardsTo(const VMInstalledPlugin& plugin, const QUuid& vmID) const;
    QList<quint16> hostPorts(const VMInstalledPlugin& plugin) const;     // where something may answer
    std::optional<QString> webUI(const VMInstalledPlugin& plugin) const; // in the machine that runs, if one does
    QList<VMInstalledPlugin> runningPlugins() const;
    void reloadInstalledPlugins();
    void refreshPluginPortHealth(); // returns at once

    // What is installed. Replacing a plug-in asks first.
    Operation installCatalogPlugin(QString id, Asker by = Asker::person);
    Operation installStarterPack(VMPluginStarterPack pack);
    Operation importExternalPluginPanel(std::optional<QString> path = {}, Asker by = Asker::person);
    void presentVisualPluginEditor(std::optional<VMPluginManifest> existing = {});
    Operation saveEditedPlugin(VMPluginManifest manifest);
    Operation removePlugin(QString id); // asks

    // Its settings.
    Operation setEnabled(QString id, bool enabled);
    Operation setAutoStart(QString id, bool autoStart);
    Operation attach(QString id, QUuid vmID);
    Operation detach(QString id, QUuid vmID);
    Operation configure(QString id, VMPluginConfigField field, QString value);
    Operation copySecret(QString id, VMPluginConfigField field);

    // Running. A disabled or untrusted plug-in asks first.
    Operation startHostPluginDaemon(QString id, std::optional<QUuid> targetVM, Asker by = Asker::person);
    Operation stopHostPluginDaemon(QString id);
    Operation runGuestAction(QString id, VMPluginGuestAction action, QUuid vmID);
    Operation openWebUI(QString id);
    bool isStarting(const QString& id) const { return m_underWay.contains(id); }
    bool isUnderWay(const QString& id, const VMPluginGuestAction& action, const QUuid& vmID) const;
    // What an action that is under way in that guest has printed last.
    QString latestLine(const QString& id, const QUuid& vmID) const { return m_latestLines.value(id + vmID.toString()); }

private:
    struct Filling {
        VMPluginPlaceholders::Values values, filePaths;
        QStringList secrets;
    };

    VMInstalledPlugin require(const QString& id) const;
    void updateState(const QString& id, const std::function<void(VMInstalledPluginState&)>& change);
    QCoro::Task<> install(VMPluginManifest manifest, Asker by);
    QCoro::Task<> probePorts();
    QCoro::Task<> probeWhileItComesUp();

    // PluginSettings.cpp
    void addMachine(const VMInstalledPlugin& plugin, const QUuid& vmID, const QSet<quint16>& stillClosing = {});
    void dropMachine(const VMInstalledPlugin& plugin, const QUuid& vmID);
    Operation renewForwards(VMInstalledPlugin plugin, QUuid vmID);
    void followManifests(); // reloads, follows the catalogue, and gives attached machines the ports that have changed
    struct Secret {
        QString text; // empty when there is none
        bool isNew = false;
    };
    QCoro::Task<Secret> secretOf(QString id, VMPluginConfigField field);
    QCoro::Task<> forgetSecrets(VMPluginManifest manifest);

    // RunningPlugins.cpp
    [[nodiscard]] auto beUnderWay(const QString& key);
    QCoro::Task<VMInstalledPlugin> allowedToRun(QString id, Asker by);
    QCoro::Task<Filling> fillingFor(VMInstalledPlugin plugin, QStringList names, std::optional<QUuid> vmID);
    std::function<void(const QString&)> followingOutput(const QString& key, const QStringList& secrets);
    QStringList runningWith(const QUuid& vmID) const; // that start and stop with it, whoever has started them
    void startAutoStartPluginsForVM(const QUuid& vmID);
    void stopAutoStartPluginsForVM(const QUuid& vmID);
    QCoro::Task<> guestWasReset(QUuid vmID);
    Operation autoStart(QString id, QUuid vmID);

    VMPluginFolderWatcher m_watcher{pluginEngine.pluginsRootURL, [this] { followManifests(); }};
    Platform::PublishedSet<QString> m_underWay; // starts and guest actions
    Platform::PublishedMap<QString, QString> m_latestLines;
    QHash<QString, QUuid> m_startedFor;
    bool m_probesAgain = false;
};
