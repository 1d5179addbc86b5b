// Where machines lie. People move them to another drive, or copy them there.
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVM/Controller/Studio.h"
#include <QDir>
#include <QLocale>

static QString folderOf(const VMMachineSpec& machine) { return QFileInfo(QDir::cleanPath(machine.bundlePath)).path(); }

static QString listed(const QList<VMMachineSpec>& machines) {
    QStringList names;
    for (const VMMachineSpec& machine : machines) names << machine.name;
    return names.join(", ");
}

static QString foundIn(const QString& folder, const QString& names) {
    return vexoText("Now in {0}: {1}", "Artık {0} içinde: {1}", {folder, names});
}

QCoro::Task<std::optional<MovedBundles::Found>> VMStudioViewModel::Private::findMoved(QUuid id) {
    const auto machine = studio.machine(id);
    if (!machine) co_return std::nullopt;
    const VMStore::PersistedState inventory{*studio.machines, {}, *studio.settings};
    co_return co_await Platform::inBackground(MovedBundles::find, *machine, inventory);
}

void VMStudioViewModel::Private::follow(const VMMachineSpec& machine, const QString& bundlePath) {
    studio.logger.info(QStringLiteral("'%1' is in %2 now.").arg(machine.name, bundlePath), "vm");
    studio.updateMachine(machine.id, [&](VMMachineSpec& record) {
        if (record.bundlePath == machine.bundlePath) MovedBundles::follow(record, bundlePath);
    });
}

// At the launch, and when another storage folder is chosen: so says who has moved the machines to a bigger drive.
QCoro::Task<> VMStudioViewModel::Private::findMovedMachines() {
    QMap<QString, QList<VMMachineSpec>> moved; // by where they are now
    for (const VMMachineSpec& machine : QList(*studio.machines)) {
        const auto found = co_await findMoved(machine.id);
        if (!found) continue;
        if (found->isOutdated) {
            studio.warn(vexoText("The folder of '{0}' is missing from {1}. An older copy is in {2}.",
                                 "'{0}' şurada bulunamadı: {1}. Daha eski bir kopyası şurada: {2}",
                                 {machine.name, folderOf(machine), QFileInfo(found->path).path()}),
                        machine.id);
            continue;
        }
        follow(machine, found->path);
        moved[QFileInfo(found->path).path()] << machine;
    }
    for (const auto& [folder, machines] : moved.asKeyValueRange()) studio.note(foundIn(folder, listed(machines)));
    studio.refreshDiskAndHibernationCache();
}

QCoro::Task<QString> VMStudioViewModel::Private::whatIsUnlisted(QString folder) {
    const QStringList bundles =
        co_await Platform::inBackground(MovedBundles::unlisted, QDir::cleanPath(folder), QList(*studio.machines));
    if (bundles.isEmpty()) co_return QString();
    QStringList names;
    for (const QString& bundle : bundles.first(qMin(bundles.size(), 20))) names << QFileInfo(bundle).fileName();
    if (names.size() < bundles.size()) names << "…";
    co_return vexoText(
        // Copied over the list of a studio that has quit, theirs would be the only one.
        "These machines are in {0}, but not in your list: {1}. Theirs is in {2} of the home that they come from: copy "
        "that folder to the same place here while VexoVM runs, then quit it and start it again. Your own machines stay "
        "in the list. Without theirs, drop a machine's disk.img on this window to make a new one of it.",
        "Şu makineler {0} içinde, ancak listenizde değil: {1}. Listeleri geldikleri kullanıcının {2} klasöründe: "
        "VexoVM çalışırken o klasörü burada aynı yere kopyalayın, sonra VexoVM'den çıkıp yeniden başlatın. Kendi "
        "makineleriniz listede kalır. Liste yoksa yeni bir makine yapmak için makinenin disk.img dosyasını bu "
        "pencereye bırakın.",
        {QFileInfo(bundles.first()).path(), names.join(", "), "~/.local/share/VexoVM"});
}

QCoro::Task<> VMStudioViewModel::Private::storageFolderChanged() {
    co_await findMovedMachines();
    co_await work.storageRoot(); // learns its drive while that is there
    const QString chosen = QDir::cleanPath(studio.settings->vmStorageRootPath);
    if (const QString unlisted = co_await whatIsUnlisted(chosen); !unlisted.isEmpty()) studio.warn(unlisted);
    QList<VMMachineSpec> others = *studio.machines;
    others.removeIf([&](const VMMachineSpec& machine) { return folderOf(machine) == chosen; });
    if (others.isEmpty()) co_return;
    // Whoever has copied them there would else work on in the old place, and delete it one day.
    studio.note(vexoText("New machines go to {0}. These stay where they are: {1}",
                         "Yeni makineler şuraya kaydedilecek: {0}. Şunlar yerinde kalıyor: {1}",
                         {chosen, listed(others)}));
}

QCoro::Task<> VMStudioViewModel::Private::followBeforeStart(QUuid id, Asker by) {
    const auto found = co_await findMoved(id);
    if (!found) co_return;
    const VMMachineSpec machine = studio.requireMachine(id);
    if (found->isOutdated) {
        const auto shown = [](const QDateTime& date) {
            return QLocale().toString(date.toLocalTime(), QLocale::ShortFormat);
        };
        const QString name = machine.name, ran = shown(*machine.lastBootedAt), written = shown(found->lastWritten),
                      from = folderOf(machine), to = QFileInfo(found->path).path();
        const QString question =
            vexoText("Go on from an older copy of '{0}'?", "'{0}' daha eski bir kopyasından sürdürülsün mü?", {name});
        const QString facts = vexoText("'{0}' last ran on {1} and is missing from {2}. The copy in {3} is from {4}: "
                                       "what was done since isn't in it.",
                                       "'{0}' en son {1} tarihinde çalıştı ve şurada bulunamıyor: {2}. {3} içindeki "
                                       "kopya {4} tarihli: sonrasında yapılanlar onda yok.",
                                       {name, ran, from, to, written});
        const QString advice =
            vexoText("Cancel if the drive can be connected again.", "Sürücü yeniden bağlanabilecekse vazgeçin.");
        co_await studio.confirmLoss(question, facts + u' ' + advice,
                                    vexoText("Use the Older Copy", "Eski Kopyayı Kullan"),
                                    {.machine = id, .by = by, .isBeforeStart = true, .refusal = facts});
        if (!co_await findMoved(id)) co_return; // its drive is back
    }
    follow(machine, found->path);
    if (found->isOutdated && machine.writesToNetworkDisks()) // which have gone on without the copy's memory
        co_await studio.snapshots().discardHibernatedState(id);
    studio.note(foundIn(QFileInfo(found->path).path(), machine.name), id);
}
