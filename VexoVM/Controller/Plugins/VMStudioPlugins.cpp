#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVMCore/Plugins/VMPluginPackage.h"

VMStudioPlugins::VMStudioPlugins(VMStudioViewModel& studio) : VMStudioCapability(studio) {
    const auto refreshIfShown = [this] {
        if (*this->studio.selectedSection == VMStudioSection::plugins) refreshPluginPortHealth();
    };
    pluginEngine.onStateFileProblem = [&studio](const QString& problem) { studio.warn(problem); };
    pluginEngine.onRuntimeStatusChanged = [this, refreshIfShown](const QString& id, const VMPluginRuntimeStatus& now) {
        pluginRuntimeStatuses.set(id, now);
        if (!now.isRunning) m_startedFor.remove(id);
        if (now.problem.isEmpty() || isStarting(id)) return refreshIfShown(); // a start tells by itself how it went
        // A guest that shuts down or restarts ends its connections too, and that is no news: it gets a moment.
        QTimer::singleShot(std::chrono::seconds(15), [this, alive = lifetime(), id] {
            const auto plugin = alive ? find(id) : std::nullopt;
            const auto isUp = [this](const QUuid& vmID) { return facts(this->studio.status(vmID).state).staysUp; };
            if (!plugin || isStarting(id)) return;
            const QString problem = pluginRuntimeStatuses.value(id).problem;
            const QList<QUuid>& machines = plugin->state.attachedVMIDs;
            if (!problem.isEmpty() && (machines.isEmpty() || std::ranges::any_of(machines, isUp)))
                this->studio.warn({.text = plugin->manifest.name + ": " + problem, .holds = [this, id, problem] {
                                       return pluginRuntimeStatuses.value(id).problem == problem;
                                   }});
        });
        refreshIfShown();
    };
    on(studio.events.launched, [this] {
        followManifests();
        m_watcher.start();
    });
    on(studio.events.polled, refreshIfShown);
    on(studio.events.guestHasAddress, [this](QUuid vmID, QString) { startAutoStartPluginsForVM(vmID); });
    on(studio.events.guestWasReset, [this](QUuid vmID) { Platform::spawn(guestWasReset(vmID)); });
    on(studio.events.machineCameToRest, [this](QUuid vmID, VMRuntimeStatus) { stopAutoStartPluginsForVM(vmID); });
    on(studio.events.machineRemoved, [this](VMMachineSpec machine) {
        for (const VMInstalledPlugin& plugin : QList(*installedPlugins))
            if (plugin.state.attachedVMIDs.contains(machine.id))
                Platform::spawn(this->studio.announced(detach(plugin.manifest.id, machine.id)));
    });
    on(studio.events.quitting, [this] {
        m_watcher.stop();
        pluginEngine.stopAllHostDaemons();
    });
}

std::optional<VMInstalledPlugin> VMStudioPlugins::find(const QString& id) const {
    for (const auto sensitivity : {Qt::CaseSensitive, Qt::CaseInsensitive})
        for (const VMInstalledPlugin& plugin : *installedPlugins)
            if (plugin.manifest.id.compare(id, sensitivity) == 0) return plugin;
    return {};
}

VMInstalledPlugin VMStudioPlugins::require(const QString& id) const {
    if (const auto plugin = find(id)) return *plugin;
    throw Platform::Error(vexoText("Plugin '{0}' is not installed yet.", "'{0}' eklentisi henüz takılı değil.", {id}));
}

QList<VMInstalledPlugin> VMStudioPlugins::runningPlugins() const {
    QList<VMInstalledPlugin> plugins = *installedPlugins;
    plugins.removeIf([&](const auto& plugin) { return !pluginRuntimeStatuses.value(plugin.manifest.id).isRunning; });
    return plugins;
}

void VMStudioPlugins::reloadInstalledPlugins() {
    installedPlugins = pluginEngine.loadInstalledPlugins();
    // No control is left for the daemon of a plug-in whose folder has gone.
    for (const auto& [id, status] : QHash(pluginRuntimeStatuses.all()).asKeyValueRange())
        if (status.isRunning && !find(id)) Platform::spawn(pluginEngine.stopHostDaemon(id));
}

void VMStudioPlugins::updateState(const QString& id, const std::function<void(VMInstalledPluginState&)>& change) {
    pluginEngine.updateState(require(id).manifest.id, change);
    reloadInstalledPlugins();
}

// ------------------------------------------------------------------------------------------------ port health
void VMStudioPlugins::refreshPluginPortHealth() {
    m_probesAgain = true;
    if (!*isProbingPluginPorts) Platform::spawn(probePorts());
}

QList<quint16> VMStudioPlugins::hostPorts(const VMInstalledPlugin& plugin) const {
    QList<quint16> ports;
    for (const VMPluginPortSpec& port : plugin.manifest.portForwards)
        if (port.guestPort == 0 || plugin.state.attachedVMIDs.isEmpty()) ports << port.hostPort;
    // The forward of a paused guest accepts and stays silent, as a service does that waits for its client's first word.
    for (const QUuid& vmID : plugin.state.attachedVMIDs)
        if (studio.status(vmID).state != VMRunState::paused)
            for (const VMPortForwardRule& rule : forwardsTo(plugin, vmID)) ports << rule.hostPort;
    return ports;
}

QCoro::Task<> VMStudioPlugins::probePorts() {
    isProbingPluginPorts = true;
    while (std::exchange(m_probesAgain, false)) {
        std::map<quint16, Platform::BackgroundWork<bool>> probes;
        for (const VMInstalledPlugin& plugin : *installedPlugins)
            for (const quint16 port : hostPorts(plugin))
                if (!probes.contains(port))
                    probes.emplace(port, Platform::inBackground(VMPluginManagerEngine::isPortOnline, port));
        QSet<quint16> online;
        for (const auto& probe : probes)
            if (co_await probe.second) online << probe.first;
        pluginOnlinePorts.setAll(online);
    }
    isProbingPluginPorts = false;
}

// A daemon takes its time to listen, and the next poll may be half a minute away.
QCoro::Task<> VMStudioPlugins::probeWhileItComesUp() {
    for (const int seconds : {0, 2, 4, 8}) {
        co_await QCoro::sleepFor(std::chrono::seconds(seconds));
        refreshPluginPortHealth();
    }
}

// ------------------------------------------------------------------------------------------------ installing
QCoro::Task<> VMStudioPlugins::install(VMPluginManifest manifest, Asker by) {
    manifest.check();
    const auto old = find(manifest.id);
    if (old && old->manifest.id != manifest.id)
        throw Platform::Error(vexoText("A plugin with the ID '{0}' is installed already.",
                                       "'{0}' kimlikli bir eklenti zaten takılı.", {old->manifest.id}));
    const bool isBeingEdited = old && *isPluginEditorPresented && *editingPluginManifest == old->manifest;
    if (old && old->manifest != manifest && !isBeingEdited)
        co_await studio.confirmLoss(
            vexoText("Replace the plugin '{0}'?", "'{0}' eklentisi değiştirilsin mi?", {old->manifest.name}),
            vexoText("'{0}' has the same ID. It takes over the settings and machines.",
                     "'{0}' aynı kimliğe sahip. Ayarları ve makineleri devralır.", {manifest.name}),
            vexoText("Replace", "Değiştir"), {.by = by});
    pluginEngine.install(manifest);
    followManifests();
}

Operation VMStudioPlugins::installCatalogPlugin(QString id, Asker by) {
    const auto manifest = VMPluginCatalog::find(id);
    if (!manifest)
        throw Platform::Error(
            vexoText("Unknown catalog plugin ID '{0}'.", "Katalogda '{0}' kimlikli eklenti bulunamadı.", {id}));
    co_await install(*manifest, by);
    co_return {vexoText("Plugged in '{0}'.", "'{0}' takıldı.", {manifest->name})};
}

Operation VMStudioPlugins::installStarterPack(VMPluginStarterPack pack) {
    for (const QString& id : pack.pluginIDs)
        if (!find(id)) co_await installCatalogPlugin(id);
    const QString name = vexoText(pack.nameEN, pack.nameTR);
    co_return {vexoText("The plugins of '{0}' are plugged in.", "'{0}' eklentileri takıldı.", {name})};
}

Operation VMStudioPlugins::importExternalPluginPanel(std::optional<QString> path, Asker by) {
    const Whereabouts asked(studio);
    if (!path)
        path = co_await studio.work().chooseFile(
            {.title = vexoText("Import Plugin", "Eklentiyi İçe Aktar"), .extensions = {"vexovmplugin", "json", "zip"}});
    const VMPluginManifest manifest = co_await Platform::inBackground(readPluginPackage, *path);
    co_await install(manifest, by);
    asked.leadTo(VMStudioSection::plugins);
    // The catalogue's are trusted as they are, without files that somebody adds.
    if (!VMPluginCatalog::curatedPlugins().contains(manifest)) try {
            const auto files =
                co_await Platform::inBackground([package = *path, folder = pluginEngine.folderOf(manifest.id)] {
                    return std::make_shared<PluginFiles>(package, folder);
                });
            if (!files->isEmpty()) {
                // Before the first of them is there: the rest may fail.
                updateState(manifest.id, [](VMInstalledPluginState& state) { state.trustedDigest.clear(); });
                co_await Platform::inBackground([files] { files->moveIn(); });
            }
        } catch (const std::exception& error) {
            throw Platform::Error(vexoText("Only the plugin.json of '{0}' ({1}) was taken: {2}",
                                           "'{0}' ({1}) eklentisinin yalnızca plugin.json dosyası alındı: {2}",
                                           {manifest.name, manifest.id, Platform::errorText(error)}));
        }
    co_return {
        vexoText("Imported plugin '{0}' ({1}).", "'{0}' ({1}) eklentisi içe aktarıldı.", {manifest.name, manifest.id})};
}

void VMStudioPlugins::presentVisualPluginEditor(std::optional<VMPluginManifest> existing) {
    editingPluginManifest = std::move(existing);
    isPluginEditorPresented = true;
}

Operation VMStudioPlugins::saveEditedPlugin(VMPluginManifest manifest) {
    for (const VMPluginGuestAction& action : manifest.guestActions)
        VMPluginPlaceholders::script(action, {}); // or throws
    if (manifest.hostCommand) co_await VMPluginManagerEngine::SafeCommand::of(*manifest.hostCommand);
    co_await install(manifest, Asker::person);
    updateState(manifest.id, [&](VMInstalledPluginState& state) { state.trustedDigest = manifest.digest(); });
    isPluginEditorPresented = false;
    co_return {vexoText("Saved plugin '{0}'.", "'{0}' eklentisi kaydedildi.", {manifest.name})};
}

Operation VMStudioPlugins::removePlugin(QString id) {
    const QString name = require(id).manifest.name;
    co_await studio.confirmLoss(
        vexoText("Remove the plugin '{0}'?", "'{0}' eklentisi kaldırılsın mı?", {name}),
        vexoText("Its folder, settings, passwords and port forwards go. What it installed in guests stays there.",
                 "Klasörü, ayarları, parolaları ve port yönlendirmeleri silinir. Misafirlere kurdukları kalır."),
        vexoText("Remove", "Kaldır"));
    co_await pluginEngine.stopHostDaemon(require(id).manifest.id);
    const VMInstalledPlugin plugin = require(id);
    for (const QUuid& vmID : plugin.state.attachedVMIDs) dropMachine(plugin, vmID);
    pluginEngine.remove(plugin.manifest.id);
    pluginRuntimeStatuses.remove(plugin.manifest.id);
    reloadInstalledPlugins();
    co_await forgetSecrets(plugin.manifest);
    co_return {vexoText("Removed plugin '{0}'.", "'{0}' eklentisi kaldırıldı.", {name})};
}
