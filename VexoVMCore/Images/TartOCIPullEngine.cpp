#include "VexoVMCore/Images/TartOCIPullEngine.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/NewBundle.h"
#include "VexoVMCore/Disks/VMDiskError.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Images/DigestCheck.h"
#include "VexoVMCore/Images/OCIRegistryPullEngine.h"
#include "VexoVMCore/Images/TartImage.h"
#include "VexoVMCore/Images/TartLayerDecoder.h"
#include "VexoVMCore/Images/TransferFailure.h"
#include "VexoVMCore/Images/TransferPatience.h"
#include <deque>
#include <unistd.h>

using Platform::Failure;
using Platform::inBackground;
using Platform::PromisedRoom;
namespace Http = Platform::Http;

namespace {

constexpr int layersAtOnce = 4;

// The bundle with its disk, in the making. All of it blocks, its end too.
struct PulledBundle {
    PulledBundle(const QString& storageRoot, qint64 diskBytes, qint64 packedBytes)
        : folder(storageRoot)
        , disk(folder.path(QStringLiteral("disk.img")))
        , room(disk.descriptor(), packedBytes) {
        if (::ftruncate(disk.descriptor(), diskBytes) != 0)
            throw VMDiskError::sparseCreationFailed(Platform::systemError());
    }
    QString commit(const VMMachineSpec& machine, const VMDiskWork& work) {
        SparseFile::finish(disk, work);
        return folder.commit(machine.name, machine.id);
    }

    NewBundle folder;
    Platform::NewFile disk;
    PromisedRoom room; // unpacked, the layers take more, but nobody knows how much of that is zeros
};

// Turns the pieces of one blob into its stretch of the disk, and writes nowhere else. Blocks.
class LayerWriter {
public:
    LayerWriter(const TartImage::DiskLayer& layer, int disk, PromisedRoom& room, std::stop_token stop)
        : m_packed(layer.blob.digest, layer.blob.size)
        , m_unpacked(layer.digest, layer.size)
        , m_disk(disk)
        , m_room(room)
        , m_position(layer.offset)
        , m_stop(std::move(stop))
        , m_writeback(disk, layer.offset) {}

    // After it, `stillToCome` bytes follow for all layers: their room stays promised.
    void add(const QByteArray& piece, qint64 stillToCome) {
        m_stillToCome = stillToCome;
        m_packed.add(piece);
        m_decoder.add(piece);
    }
    void finish() {
        m_packed.finish();
        m_decoder.finish();
        m_unpacked.finish();
    }

private:
    void write(QByteArrayView bytes) {
        if (m_stop.stop_requested()) throw VMDiskWorkStopped();
        m_unpacked.add(bytes);
        const qint64 size = SparseFile::isZero(bytes.data(), bytes.size()) ? 0 : bytes.size();
        m_room.extend(m_disk, size + m_stillToCome);
        if (!SparseFile::write(m_disk, bytes.data(), bytes.size(), m_position))
            throw VMDiskError::conversionFailed(Platform::systemError());
        m_room.wrote(size);
        m_writeback.wrote(m_position, bytes.size());
        m_position += bytes.size();
    }

    DigestCheck m_packed, m_unpacked;
    int m_disk;
    PromisedRoom& m_room;
    qint64 m_position, m_stillToCome = 0;
    std::stop_token m_stop;
    Platform::Writeback m_writeback;
    TartLayerDecoder m_decoder{[this](QByteArrayView bytes) { write(bytes); }};
};

// Whoever makes one waits for its tasks.
class TartPull {
public:
    TartPull(const OCIImageReference& reference, TartOCIPullEngine::Options options)
        : m_options(std::move(options))
        , m_registry(reference, m_end.get_token())
        , m_progress{.reference = reference.canonicalString()} {}

    QCoro::Task<> run() {
        const TartImage image(co_await m_registry.manifest());
        VMMachineSpec wanted = image.machineFrom(co_await m_registry.smallBlob(image.configuration));
        if (const QString name = m_options.customName.value_or(QString()).trimmed(); !name.isEmpty())
            wanted.name = name;
        machine = VMManagerService::fittedMachine(wanted, m_options.host);

        co_await inBackground([&, size = machine.diskSizeBytes()] {
            bundle = std::make_unique<PulledBundle>(m_options.storageRoot, size, image.compressedBytes);
        });
        for (const TartImage::DiskLayer& layer : image.diskLayers) m_waiting.push_back({layer});
        m_progress.totalLayers = image.diskLayers.size();
        m_progress.totalCompressedBytes = image.compressedBytes;
        enter(m_downloading);
        m_patience.hasNews();
        std::vector<QCoro::Task<>> workers;
        for (int count = 0; count < layersAtOnce; ++count) workers.push_back(takeLayers());
        for (auto& worker : workers) co_await worker;
        if (m_failure) m_failure.rethrow();
        if (m_end.stop_requested()) throw VMDiskWorkStopped();

        enter(vexoText("Finishing the machine…", "Makine tamamlanıyor…"));
        machine.bundlePath =
            co_await inBackground(&PulledBundle::commit, bundle.get(), machine, VMDiskWork{.stop = m_end.get_token()});
    }

    VMMachineSpec machine;
    std::unique_ptr<PulledBundle> bundle;

private:
    struct Layer {
        TartImage::DiskLayer stretch;
        qint64 most = 0; // that has come of it at a time
        int inVain = 0;  // how often a part of it came since, and no more than that
    };

    // The first failure ends the others, and is the one that counts.
    QCoro::Task<> takeLayers() {
        while (!m_waiting.empty() && !m_end.stop_requested()) {
            Layer layer = std::move(m_waiting.front());
            m_waiting.pop_front();
            const Failure failure = co_await Failure::of(fetch(layer));
            if (failure && m_end.request_stop()) m_failure = failure;
        }
    }

    // A failure that passes costs this layer only.
    QCoro::Task<> fetch(Layer& layer) {
        for (;;) {
            qint64 received = 0;
            const qint64 mostBefore = layer.most;
            const Failure failure = co_await Failure::of(fetchOnce(layer, received));
            if (!failure) break;
            layer.inVain = layer.most > mostBefore ? 0 : layer.inVain + (received > 0);
            if (layer.inVain > 10) failure.rethrow(); // a proxy may always cut it short
            enter(failure.text());
            co_await m_patience.outlast(failure, m_end.get_token());
            m_progress.bytesDownloaded -= received;
            // Zeros aren't written, so nothing of this try may stand where they belong.
            co_await inBackground(&SparseFile::release, bundle->disk.descriptor(), layer.stretch.offset,
                                  layer.stretch.offset + layer.stretch.size);
        }
        ++m_progress.completedLayers;
        report();
    }

    QCoro::Task<> fetchOnce(Layer& layer, qint64& received) {
        LayerWriter writer(layer.stretch, bundle->disk.descriptor(), bundle->room, m_end.get_token());
        const auto stream = co_await m_registry.openBlob(layer.stretch.blob);
        for (;;) {
            const QByteArray piece = co_await stream->read();
            if (piece.isEmpty()) break;
            co_await inBackground(&LayerWriter::add, &writer, piece,
                                  m_progress.totalCompressedBytes - m_progress.bytesDownloaded - piece.size());
            received += piece.size();
            if (received > layer.most) m_patience.hasNews();
            layer.most = std::max(layer.most, received);
            m_progress.bytesDownloaded += piece.size();
            m_progress.phase = m_downloading;
            if (m_sinceReport.hasExpired(100)) report();
        }
        writer.finish();
    }

    void enter(const QString& phase) {
        m_progress.phase = phase;
        report();
    }
    void report() {
        m_sinceReport.start();
        if (m_options.onProgress && !m_end.stop_requested()) m_options.onProgress(m_progress);
    }

    TartOCIPullEngine::Options m_options;
    std::stop_source m_end;
    std::stop_callback<std::function<void()>> m_whenStopped{m_options.stop, [this] { m_end.request_stop(); }};
    OCIRegistryPullEngine m_registry;
    std::deque<Layer> m_waiting;
    Failure m_failure;
    const QString m_downloading = vexoText("Downloading and unpacking the disk…", "Disk indiriliyor ve açılıyor…");
    TartPullProgress m_progress;
    TransferPatience m_patience{std::chrono::hours(1)}; // nothing is left of a pull that gives up
    QElapsedTimer m_sinceReport;
};

} // namespace

QCoro::Task<VMMachineSpec> TartOCIPullEngine::pullAndCreateMachine(QString reference, Options options) {
    TartPull pull(OCIImageReference::parse(reference), options);
    const Failure failure = co_await Failure::of(pull.run());
    if (!failure) co_return pull.machine;
    co_await inBackground([&] { pull.bundle.reset(); });
    if (options.stop.stop_requested()) throw VMDiskWorkStopped();
    try {
        failure.rethrow();
    } catch (const Platform::Http::Error& error) {
        throw Platform::Error(explained(error, OCIImageReference::parse(reference).registry));
    }
}
