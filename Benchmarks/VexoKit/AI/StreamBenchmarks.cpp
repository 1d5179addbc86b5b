/*
 * Streams canned replies of growing length from a local server through the AI client, counts the
 * fragments that arrive and reports the process's peak memory.
 */
#include "Tests/Support/Await.h"
#include "Tests/VexoKit/AI/CannedServer.h"
#include "VexoKit/AI/Chat/VexoAIReplyStream.h"
#include "VexoKit/Account/VexoCreditsAccountManager.h"
#include <QTemporaryFile>
#include <benchmark/benchmark.h>
#include <sys/resource.h>

// Takes the stream by value, so the coroutine's frame owns it until the last fragment is read.
static QCoro::Task<int> countFragments(std::unique_ptr<VexoAIReplyStream> reply) {
    int count = 0;
    while (co_await reply->next()) ++count;
    co_return count;
}

// The peak of memory must not grow with the length of the reply.
static void StreamedEvents(benchmark::State& state) {
    QTemporaryFile events;
    events.open();
    const QByteArray event = R"(data: {"choices":[{"delta":{"content":")" + QByteArray(200, 'x') + "\"}}]}\n\n";
    for (int i = 0; i < state.range(); ++i) events.write(event);
    // The server is given the file by name, so buffered events must be written out first.
    events.flush();
    CannedServer server;
    server.replies["/"] = {{.contentType = "text/event-stream", .file = events.fileName()}};
    const VexoAIClient client(VexoCreditsAccountManager::shared());
    for (auto _ : state)
        state.counters["fragments"] = await(
            countFragments(client.completeStreaming("", "", {{VexoAIProvider::openAI, server.url("/"), "m"}, "k"})));
    // Linux gives this peak in KiB and it never falls, so the lengths have to run from short to
    // long for growth to show.
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    state.counters["peak_MB"] = double(usage.ru_maxrss) / 1024;
}
BENCHMARK(StreamedEvents)
    ->Arg(10'000)
    ->Arg(100'000)
    ->Arg(1'000'000)
    ->Iterations(1)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
