// How a machine's memory goes to a file, and comes back.
#include "Platform/Virtualization/MachineProcess.h"
#include "Platform/Virtualization/SavedState.h"
#include "Platform/Virtualization/VirtualMachine.h"
#include <QFileInfo>
#include <QTemporaryFile>

namespace Platform {

using namespace Qt::StringLiterals;

bool VirtualMachine::hasSharedFilesOpen() const { return m_hasShare && m_files->hasOpenFiles(); }

QCoro::Task<> VirtualMachine::saveState(QString file, QString draftName) {
    const State before = m_state;
    if (before != State::running && before != State::paused)
        throw VirtualMachineError(translated("The virtual machine can't be saved now."));
    const Process process = m_process;
    setState(State::saving);
    const auto turn = co_await m_turns.next(); // what is half plugged in can't be unplugged for it
    const Failure failure = co_await Failure::of(write(process, file, draftName));
    if (failure) co_await Failure::of(undoSaving(process, before == State::paused));
    if (m_state == State::saving) setState(failure && !process->isHaltedByFullDisk() ? before : State::paused);
    if (failure) throw VirtualMachineError(failure.text());
}

QCoro::Task<> VirtualMachine::write(Process process, QString file, QString draftName) {
    co_await process->cancelDiskCopy();
    SavedState saved = *m_description;
    saved.hadSharesMounted = m_hasShare && m_files->isMounted();
    if (process->network()) saved.guestAddress = process->network()->guestsOwnAddress();
    const auto writer = co_await inBackground([file, draftName, saved, memory = process->memory()] {
        return std::make_shared<SavedState::Writer>(file, draftName, saved, memory);
    });
    {
        // A guest that is to let go of its shared folders has to run for it, and takes its time.
        std::stop_source ahead;
        const auto stopAhead = qScopeGuard([&] { ahead.request_stop(); });
        const auto writing = inBackground([writer, stop = ahead.get_token()] { writer->writeAhead(stop); });
        if (m_hasShare) co_await process->command(u"cont"_s);
        co_await unplugUnsavable(process);
        ahead.request_stop();
        co_await writing;
    }
    co_await process->command(u"stop"_s);
    co_await process->saveDevices(writer->devices());
    co_await inBackground([writer, disks = m_configuration.disks] {
        // After a power cut it would come back to disks that lack what the guest had written.
        for (const MachineDisk& disk : disks)
            if (disk.caching == MachineDisk::Caching::unsafe && !disk.readOnly && !disk.isRemote())
                syncFile(disk.source);
        writer->commit();
    });
}

QCoro::Task<> VirtualMachine::completeState(QString file) {
    co_await inBackground(SavedState::addDiskTimes, file, m_configuration);
}

// The guest goes on as if nothing had been tried. Only running gives it its disks back, so a paused one runs briefly.
QCoro::Task<> VirtualMachine::undoSaving(Process process, bool wasPaused) {
    co_await process->command(u"cont"_s);
    if (wasPaused) co_await process->command(u"stop"_s);
    co_await plugMissing(process);
}

QCoro::Task<> VirtualMachine::unplugUnsavable(Process process) {
    if (m_hasShare) co_await process->unplugShare();
    m_hasShare = false;
    for (const QString& name : m_images.keys()) {
        if (m_images[name].isPlugged) co_await process->unplugImage(name);
        m_images[name].isPlugged = false;
    }
    if (m_hasClipboard) co_await process->unplugClipboard();
    m_hasClipboard = false;
}

QCoro::Task<> VirtualMachine::plugMissing(Process process) {
    const bool wantsShare = m_configuration.share && !m_configuration.share->folders.isEmpty();
    if (wantsShare && !std::exchange(m_hasShare, true)) co_await process->plugShare(m_files);
    if (m_configuration.clipboard && !std::exchange(m_hasClipboard, true)) co_await process->plugClipboard();
    for (const QString& name : m_images.keys())
        if (!std::exchange(m_images[name].isPlugged, true)) co_await process->plugImage(name, m_images[name].disk);
}

QCoro::Task<VirtualMachine::Losses> VirtualMachine::restoreState(QString file) {
    return boot(State::restoring, [this, file] { return bootSaved(file); });
}

QCoro::Task<VirtualMachine::Losses> VirtualMachine::bootSaved(QString path) {
    const auto file = std::make_shared<Descriptor>();
    const SavedState saved = co_await inBackground([path, file] { return SavedState::read(path, *file); });
    const bool isAccelerated = m_configuration.acceleration == Acceleration::available;
    if (saved.isAccelerated() && !isAccelerated)
        throw VirtualMachineError("Its memory was saved while KVM ran it, and KVM is not available now.");
    const QStringList changed =
        co_await inBackground([file, own = m_configuration] { return SavedState::changedDisks(file->get(), own); });
    if (!changed.isEmpty())
        throw VirtualMachineError(u"These disks have changed since it was saved: "_s + changed.join(u", "_s));
    MachineConfiguration configuration = co_await inBackground(&SavedState::asSaved, saved, m_configuration);
    // The guest has its kernel in its memory, but QEMU doesn't start without a file.
    QTemporaryFile standIn;
    const bool lacksKernel = configuration.kernel && !QFileInfo::exists(configuration.kernel->path);
    if (lacksKernel) {
        if (!standIn.open() || !standIn.resize(1 << 16)) throw VirtualMachineError(standIn.errorString());
        configuration.kernel->path = standIn.fileName();
        configuration.kernel->initialRAMDisk.clear();
    }
    Losses losses = co_await launch(configuration, saved);
    if (!saved.fits(*m_description))
        throw VirtualMachineError(translated("The saved memory belongs to other hardware."));

    const Process process = m_process;
    co_await inBackground([file, memory = process->memory()] { SavedState::load(file->get(), *memory); });
    if (const Failure failure = co_await Failure::of(process->restoreDevices(file->get()))) {
        if (losses.disks.isEmpty()) failure.rethrow();
        throw VirtualMachineError(u"These disks can't be reached: "_s + losses.disks.join(u", "_s));
    }
    if (lacksKernel) co_await process->command(u"set-action"_s, {{"reboot", "shutdown"}});
    if (process->network()) co_await process->network()->restore();
    co_await plugMissing(process);

    losses.sharedMounts = saved.hadSharesMounted;
    losses.acceleration = isAccelerated && !saved.isAccelerated();
    for (const MachineDisk& disk : configuration.disks)
        if (disk.standIn) losses.disks << disk.source;
    co_return losses;
}

} // namespace Platform
