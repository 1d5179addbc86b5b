/*
 * Changes the records of machines and the settings, and passes them to the store. A caller hands
 * in a function that edits a copy; only if the copy then differs is it published and persisted.
 * Renaming, tags and notes go through updateMachine as well, which also lets an active machine
 * take over new port forwards, network conditions and shared folders.
 */
#include "VexoVM/Controller/Studio.h"

// What a machine that runs, or is about to, takes over at once. What can't be applied now holds from the next start on.
static QCoro::Task<> applyLive(VMRuntimeController& runtime, VMMachineSpec before, VMMachineSpec now) {
    // The forwards come before the folders, whose sync is awaited and may fail; they depend on
    // neither its time nor its outcome.
    if (now.portForwards != before.portForwards || now.networkConditionProfile != before.networkConditionProfile)
        runtime.syncPortForwards(now);
    if (now.sharedFolders == before.sharedFolders) co_return;
    try {
        co_await runtime.hotSyncSharedFolders(now);
    } catch (const std::exception& error) {
        // The changed record has been handed to the store by now and nobody awaits this task, so a
        // failure is logged and the record stays.
        VexoAppLogger::shared(QStringLiteral("VexoVM"))
            .warn(QStringLiteral("Shared folders of %1: %2").arg(now.name, Platform::errorText(error)),
                  QStringLiteral("vm"));
    }
}

// The identifier may be one of the list that is replaced here: it is a copy.
void VMStudioViewModel::updateMachine(QUuid id, const std::function<void(VMMachineSpec&)>& change) {
    // The edit happens in a copy of the list, so that readers of machines see either the old
    // record or the finished new one.
    QList<VMMachineSpec> list = *machines;
    const auto machine = std::ranges::find(list, id, &VMMachineSpec::id);
    if (machine == list.end()) return;
    const VMMachineSpec before = *machine;
    change(*machine);
    // An edit that changes nothing publishes nothing and writes nothing.
    if (*machine == before) return;
    // Has to be copied before the list is moved away, since the iterator points into that list.
    const VMMachineSpec now = *machine;
    machines = std::move(list);
    persist();
    // Spawned, so updateMachine returns before the running machine has taken the change over.
    if (facts(status(id).state).isActive) Platform::spawn(applyLive(runtimeController, before, now));
}

void VMStudioViewModel::updateSettings(const std::function<void(VexoVMSettings&)>& change) {
    VexoVMSettings changed = *settings;
    change(changed);
    if (changed == *settings) return;
    settings = std::move(changed);
    persist();
}

// The store gets machines, stacks and settings together, whichever of them has changed.
void VMStudioViewModel::persist() { store.persist({*machines, *stacks, *settings}); }

bool VMStudioViewModel::renameMachine(const QUuid& id, const QString& name) {
    const QString wanted = name.trimmed();
    if (wanted.isEmpty()) {
        errorBanner = vexoText("VM name cannot be empty.", "VM adı boş bırakılamaz.");
        return false;
    }
    const auto before = machine(id);
    // Only an empty name counts as a failure. An unknown machine, or a name that is the same once
    // trimmed, such as ' dev ' for 'dev', gives true with no banner.
    if (!before || before->name == wanted) return true;
    updateMachine(id, [&](VMMachineSpec& machine) { machine.name = wanted; });
    if (onUpdateConsoleTitle) onUpdateConsoleTitle(*machine(id));
    const QString alias = VMManagerService::sanitizeBundleSlug(wanted) + QStringLiteral(".vexovm");
    statusBanner = vexoText("Renamed VM to '" + wanted + "' (SSH alias: ssh " + alias + ").",
                            "VM adı '" + wanted + "' olarak güncellendi (SSH takma adı: ssh " + alias + ").");
    return true;
}

QCoro::Task<> VMStudioViewModel::promptRenameMachine(QUuid id) {
    // The token is taken before the wait because the studio may be gone when the dialog closes. It
    // is checked before any member is touched.
    const auto alive = m->lifetime.token();
    const auto machine = this->machine(id);
    if (!machine) co_return;
    Platform::Alert alert;
    alert.message = vexoText("Rename Virtual Machine", "Sanal Makineyi Yeniden Adlandır");
    alert.information = vexoText("Enter a new display name for '" + machine->name +
                                     "'. SSH aliases and *.vexovm.localhost routes update automatically without "
                                     "stopping the VM.",
                                 "'" + machine->name +
                                     "' için yeni bir görünen ad girin. SSH takma adları ve *.vexovm.localhost yolları "
                                     "VM durdurulmadan otomatik güncellenir.");
    alert.buttons = {{.title = vexoText("Rename", "Yeniden Adlandır"), .isDefault = true},
                     {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}};
    alert.field = Platform::Alert::Field{.text = machine->name};
    desktop.activate();
    // Goes straight to the desktop and not through ask, so removing the machine doesn't withdraw
    // the dialog. renameMachine then finds no machine and changes nothing.
    const Platform::AlertAnswer answer = co_await desktop.ask(alert);
    if (alive && answer.button == 0) renameMachine(id, answer.text);
}

void VMStudioViewModel::updateMachineTagsAndNotes(const QUuid& id, const QString& rawTags, const QString& notes) {
    const auto machine = this->machine(id);
    if (!machine) return;
    updateMachine(id, [&](VMMachineSpec& record) {
        // The raw text is parsed within the change, so updateMachine compares the parsed tags:
        // other spelling that yields equal tags and notes isn't saved again.
        record.tags = VMMachineSpec::parseTags(rawTags);
        record.notes = notes.trimmed();
    });
    statusBanner = vexoText("Saved tags & notes for '" + machine->name + "'.",
                            "'" + machine->name + "' etiketleri ve notları kaydedildi.");
}
