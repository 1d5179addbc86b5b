/*
 * Times work on whole machines (cloning, archiving, unpacking, vault export, compaction), much of
 * it beside shell tools that do the same job. One machine with 1 GiB of data is shared: machine()
 * builds it on the first call, and its folder also holds the results. Archive leaves there the
 * file that Unpack and UnpackByTar read, so it has to run before them. Cases that need another
 * amount of data build a Machine of their own ahead of their loop.
 */
#include "Platform/Security/Cipher.h"
#include "VexoVMCore/Disks/Compaction.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <QProcess>
#include <QTemporaryDir>
#include <benchmark/benchmark.h>
#include <sys/resource.h>

// Operations on whole machines, each beside the tool that a user would take. VEXO_BENCHMARK_FOLDER names the disk.
namespace {

namespace Engine = DiskAndAPFSSnapshotEngine;
using Use = VMMachineClaim::Use;
constexpr qint64 MiB = 1 << 20;

struct Machine {
    // A disk of 64 GiB with some data, half of it compressible, spread over all of its length.
    explicit Machine(qint64 dataMiB)
        : folder(qEnvironmentVariable("VEXO_BENCHMARK_FOLDER", QDir::tempPath()) + QStringLiteral("/vexo-XXXXXX")) {
        VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
        request.diskSizeGB = 64;
        spec = VMManagerService::createMachine(request, folder.path(), {});
        QFile disk(spec.diskImagePath());
        if (!disk.open(QIODevice::ReadWrite)) qFatal("no disk");
        QByteArray piece(MiB, '\0');
        for (qint64 i = 0; i < dataMiB; ++i) {
            auto* words = reinterpret_cast<quint32*>(piece.data());
            // MiB / 8 = 131072 words of 4 bytes fill the first 512 KiB with noise that doesn't
            // compress. The seed i + 1 differs for each piece but not between runs, so results
            // stay comparable.
            QRandomGenerator(quint32(i + 1)).generate(words, words + MiB / 8);
            for (qsizetype at = MiB / 2; at < MiB; at += 16) memcpy(piece.data() + at, "a line of a log\n", 16);
            // The disk has 65536 MiB, so 1024 pieces start 64 MiB apart, the last at 65472 MiB,
            // with holes between them. Beyond 65536 pieces the step would be 0 and all would land
            // on the start.
            disk.seek(i * (65536 / dataMiB) * MiB);
            disk.write(piece);
        }
    }
    VMMachineClaim claim(Use use) const { return VMMachineClaim::take(spec.bundlePath, use); }
    QString path(const char* name) const { return folder.filePath(QLatin1StringView(name)); }
    // Lines run in the machine's folder, so their names are relative to it and *.vexovm finds the
    // bundle. With -e the first command that fails ends the line, and with it the program, rather
    // than giving a time for half the work.
    void shell(const QString& line) const {
        QProcess process;
        process.setProcessChannelMode(QProcess::ForwardedErrorChannel);
        process.setWorkingDirectory(folder.path());
        process.start(QStringLiteral("/bin/sh"), {QStringLiteral("-ec"), line});
        if (!process.waitForFinished(-1) || process.exitCode() != 0) qFatal("%s", qPrintable(line));
    }
    QTemporaryDir folder;
    VMMachineSpec spec;
};

const Machine& machine() {
    static const Machine made(1024);
    return made;
}

void Clone(benchmark::State& run) {
    // Builds the shared machine before the clock starts. Otherwise the first iteration would
    // include writing 1 GiB.
    machine();
    for (auto _ : run) Engine::cloneFileAPFS(machine().spec.diskImagePath(), machine().path("copy"));
    run.counters["copyMiB"] = double(Engine::actualAllocatedBytes(machine().path("copy")) / MiB);
}
// The clone is on the disk when it is done: so are these.
void CloneByCpSparse(benchmark::State& run) {
    for (auto _ : run) machine().shell(QStringLiteral("cp --sparse=always *.vexovm/disk.img copy; sync copy"));
}
void CloneByCpReflink(benchmark::State& run) {
    for (auto _ : run) machine().shell(QStringLiteral("cp --reflink=auto *.vexovm/disk.img copy; sync copy"));
}

void Archive(benchmark::State& run) {
    for (auto _ : run)
        Engine::exportBundleArchive(machine().claim(Use::exporting), machine().spec, machine().path("archive"));
    run.counters["archiveMiB"] = double(QFileInfo(machine().path("archive")).size() / MiB);
}
// Writes to a name of its own, so that the archive which the unpacking cases read stays the one
// that Archive made.
void ArchiveByTarAndPigz(benchmark::State& run) {
    for (auto _ : run)
        machine().shell(QStringLiteral("tar --format=pax -cS *.vexovm | pigz -1 >archive2; sync archive2"));
    run.counters["archiveMiB"] = double(QFileInfo(machine().path("archive2")).size() / MiB);
}
// Each iteration deletes what it imported, within the measured time. UnpackByTar does the same
// with its rm.
void Unpack(benchmark::State& run) {
    for (auto _ : run) {
        const auto made = Engine::importBundleArchive(machine().path("archive"), machine().path("imported")).machine;
        VMManagerService::deleteMachineBundle(VMMachineClaim::take(made.bundlePath, Use::deleting), made);
    }
}
void UnpackByTar(benchmark::State& run) {
    for (auto _ : run)
        machine().shell(QStringLiteral("mkdir out; tar -xzf archive -C out; sync out/*/disk.img; rm -r out"));
}
// With 1 MiB of data in 64 GiB, this shows what the holes cost. Its machine is built outside the
// loop.
void ArchiveOfAnAlmostEmptyDisk(benchmark::State& run) {
    const Machine empty(1);
    for (auto _ : run) Engine::exportBundleArchive(empty.claim(Use::exporting), empty.spec, empty.path("archive"));
}

void ExportToVault(benchmark::State& run) {
    for (auto _ : run)
        VMSecurityVaultEngine::exportEncryptedBundle(machine().claim(Use::exporting), machine().spec,
                                                     machine().path("vault"), QStringLiteral("password"));
    // The peak belongs to the process since its start, so cases that ran earlier count too. Linux
    // gives ru_maxrss in KiB, hence the division by 1024.
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    run.counters["peakMB"] = double(usage.ru_maxrss / 1024);
}
// What the vault adds to an archive. Compare with: openssl speed -evp aes-256-gcm -bytes 1048576
void Seal(benchmark::State& run) {
    using Platform::Security::AesGcm;
    // One cipher and one buffer serve all iterations, so neither key setup nor allocation is
    // timed.
    AesGcm cipher(AesGcm::Direction::seal, QByteArray(32, 'k'), QByteArray(12, 'n'));
    QByteArray piece(MiB, 'x');
    for (auto _ : run) cipher.apply(piece.data(), piece.size());
    run.SetBytesProcessed(run.iterations() * piece.size());
}

// Time follows what is allocated (in MiB here), not the 64 GiB that the disk could hold.
void Compact(benchmark::State& run) {
    const Machine some(run.range(0));
    for (auto _ : run) Engine::compactSparseRawDisk(some.claim(Use::compacting), some.spec.diskImagePath());
}

// Cases run in the order of these lines, which the shared machine and archive depend on. Real time
// is used because work in child processes and waits for the disk don't show in this thread's CPU
// time.
BENCHMARK(Clone)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(CloneByCpSparse)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(CloneByCpReflink)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Archive)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ArchiveByTarAndPigz)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Unpack)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(UnpackByTar)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ArchiveOfAnAlmostEmptyDisk)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(ExportToVault)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Seal);
BENCHMARK(Compact)->Arg(16)->Arg(128)->Arg(1024)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
