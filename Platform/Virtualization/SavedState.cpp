#include "Platform/Virtualization/SavedState.h"
#include "Platform/Foundation/Json.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "Platform/Virtualization/MachineArguments.h"
#include <QFile>
#include <QFileInfo>
#include <fcntl.h>
#include <unistd.h>

namespace Platform {

using namespace Qt::StringLiterals;

static constexpr QByteArrayView magic = "machine memory 1\n";
static constexpr qsizetype memoryStart = 1 << 20; // behind the description

[[noreturn]] static void fail(const QString& path) { throw Error(path + u": "_s + qt_error_string(errno)); }

static bool isImage(const MachineDisk& disk) { return disk.readOnly && !disk.isRemote(); }

static qint64 sizeOf(const MachineDisk& disk) {
    return disk.standIn ? disk.standIn->size : disk.isRemote() ? 0 : QFileInfo(disk.source).size();
}

SavedState SavedState::describe(const MachineConfiguration& configuration) {
    SavedState state;
    for (const MachineDisk& disk : configuration.disks) {
        state.diskSizes << sizeOf(disk);
        state.disks << Disk{QFileInfo(disk.source).fileName(), disk.bus, isImage(disk),
                            MachineArguments::isOptical(disk)};
    }
    state.displayWidth = configuration.display.value_or(QSize(0, 0)).width();
    state.displayHeight = configuration.display.value_or(QSize(0, 0)).height();
    state.identifier = configuration.identifier.toString();
    if (configuration.network) state.macAddress = configuration.network->guestsMACAddress();
    return state;
}

bool SavedState::isAccelerated() const {
    return hardware.contains(u"kvm"_s) || !hardware.filter(u",accel=kvm"_s).isEmpty(); // a PC's, and an ARM64 machine's
}

MachineConfiguration SavedState::asSaved(MachineConfiguration configuration) const {
    if (!isAccelerated()) configuration.acceleration = Acceleration::none;
    if (configuration.display && displayWidth > 0) configuration.display = QSize(displayWidth, displayHeight);
    if (const QUuid saved(identifier); !saved.isNull()) configuration.identifier = saved;
    // A guest goes on under the address that its card had when its memory was saved. Not on a bridge: a branch of a
    // snapshot would have the same address there as the machine that the snapshot is of.
    if (auto& card = configuration.network; card && card->bridge.isEmpty()) card->formerMACAddress = macAddress;
    if (disks.size() != diskSizes.size()) return configuration;
    QList<MachineDisk> present = std::exchange(configuration.disks, {});
    for (qsizetype i = 0; i < disks.size(); ++i) {
        const Disk& saved = disks[i];
        // An image may have moved, and is known by its size. The others keep their order, or nothing fits.
        const auto found = std::ranges::find_if(present, [&](const MachineDisk& disk) {
            return saved.isImage ? isImage(disk) && disk.bus == saved.bus && sizeOf(disk) == diskSizes[i]
                                 : !isImage(disk);
        });
        if (found != present.end())
            configuration.disks << present.takeAt(found - present.begin());
        else if (saved.isImage)
            configuration.disks << MachineDisk{
                .source = saved.name, .bus = saved.bus, .readOnly = true, .standIn = {{diskSizes[i], saved.isOptical}}};
    }
    return configuration;
}

SavedState SavedState::read(const QString& path, Descriptor& file) {
    file = Descriptor(::open(QFile::encodeName(path).constData(), O_RDONLY | O_CLOEXEC));
    if (!file) fail(path);
    QByteArray start(memoryStart, Qt::Uninitialized);
    const ssize_t count = ::pread(file.get(), start.data(), size_t(start.size()), 0);
    if (count < 0) fail(path);
    start.truncate(count);
    const qsizetype end = start.indexOf('\n', magic.size());
    if (!start.startsWith(magic) || end < 0) throw Error(path + u": no saved memory"_s);
    auto state = Json::read<SavedState>(start.mid(magic.size(), end - magic.size()));
    if (!GuestNetwork::canBeAGuests(state.guestAddress)) state.guestAddress.clear(); // it may come from an import
    return state;
}

void SavedState::load(int file, const GuestMemory& memory) {
    memory.load(file, memoryStart);
    ::lseek(file, memoryStart + memory.size(), SEEK_SET);
}

SavedState::Writer::Writer(const QString& path, const QString& draftName, const SavedState& state,
                           std::shared_ptr<const GuestMemory> memory)
    : m_path(path)
    , m_memory(std::move(memory))
    , m_file(path, draftName) {
    const QByteArray start = magic.toByteArray() + Json::write(state, {.pretty = false}) + '\n';
    if (::write(devices(), start.constData(), size_t(start.size())) != start.size()) fail(path);
    ::lseek(devices(), memoryStart + m_memory->size(), SEEK_SET);
}

void SavedState::Writer::writeAhead(std::stop_token stop) { m_memory->save(devices(), memoryStart, m_saved, stop); }

void SavedState::Writer::commit() {
    m_memory->save(devices(), memoryStart, m_saved);
    m_file.sync();
    m_file.commit();
}

} // namespace Platform
