#include "VexoVMCore/Host/HostVirtualizationProbe.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <benchmark/benchmark.h>

// What every tick of the studio's polling loop takes of the host, and the full look around at its start.

static void liveSample(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(HostVirtualizationProbe::sampleLiveTelemetry());
}
BENCHMARK(liveSample)->Unit(benchmark::kMicrosecond);

static void powerSample(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(VMSecurityVaultEngine::sampleHostPowerTelemetry());
}
BENCHMARK(powerSample)->Unit(benchmark::kMicrosecond);

static void fullProbe(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(HostVirtualizationProbe::inspect());
}
BENCHMARK(fullProbe)->Unit(benchmark::kMicrosecond);
