#include "Platform/Virtualization/SavedState.h"
#include "Platform/Foundation/Json.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "Platform/Virtualization/MachineArguments.h"
#include <QFile>
#include <QFileInfo>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Platform {

using namespace Qt::StringLiterals;

static constexpr QByteArrayView magic = "machine memory 1\n";
static constexpr qsizetype timesStart = 1 << 19;  // behind the description
static constexpr qsizetype memoryStart = 1 << 20; // behind both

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

namespace {
struct DiskTimes {
    qint64 memory = 0; // of the file itself, in seconds like the others
    QList<qint64> disks;
    static void fields(auto& f) {
        f.required("memory", &DiskTimes::memory);
        f.required("disks", &DiskTimes::disks);
    }
};

QStringList ownDisks(const MachineConfiguration& configuration) {
    QStringList paths;
    for (const MachineDisk& disk : configuration.disks)
        if (!disk.readOnly && !disk.isRemote()) paths << disk.source;
    return paths;
}

qint64 timeOf(const QString& path) { return QFileInfo(path).lastModified().toSecsSinceEpoch(); }
// Some drives and archives keep no finer time.
bool isSame(qint64 one, qint64 other) { return qAbs(one - other) <= 2; }
} // namespace

void SavedState::addDiskTimes(const QString& path, const MachineConfiguration& configuration) {
    const Descriptor file(::open(QFile::encodeName(path).constData(), O_WRONLY | O_CLOEXEC));
    DiskTimes times{.memory = QDateTime::currentSecsSinceEpoch()};
    for (const QString& disk : ownDisks(configuration)) times.disks << timeOf(disk);
    const QByteArray text = Json::write(times, {.pretty = false}) + '\n';
    const timespec now{times.memory, 0}, both[] = {now, now};
    if (!file || ::pwrite(file.get(), text.constData(), size_t(text.size()), timesStart) != text.size() ||
        ::fsync(file.get()) != 0 || ::futimens(file.get(), both) != 0)
        fail(path);
}

QStringList SavedState::changedDisks(int file, const MachineConfiguration& configuration) {
    QByteArray text(memoryStart - timesStart, Qt::Uninitialized);
    text.truncate(qMax<ssize_t>(::pread(file, text.data(), size_t(text.size()), timesStart), 0));
    struct stat info {};
    if (!text.startsWith('{') || ::fstat(file, &info) != 0) return {};
    const auto times = Json::read<DiskTimes>(text.first(qMax(text.indexOf('\n'), 0)));
    const QStringList disks = ownDisks(configuration);
    // It was copied without its times, and its disks with it; or one of them is away, which others notice.
    if (!isSame(times.memory, info.st_mtim.tv_sec) || times.disks.size() != disks.size()) return {};
    QStringList changed;
    for (qsizetype i = 0; i < disks.size(); ++i)
        if (!isSame(times.disks[i], timeOf(disks[i]))) changed << QFileInfo(disks[i]).fileName();
    return changed;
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
