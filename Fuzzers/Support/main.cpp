#include "Fuzzers/Support/Fuzzer.h"
#include "Tests/Support/OwnHome.h"
#include <csignal>
#include <sys/resource.h>

// No input may fill the disk.
static void limitFileSizes() {
    constexpr rlimit size{64 << 20, 64 << 20};
    ::setrlimit(RLIMIT_FSIZE, &size);
    std::signal(SIGXFSZ, SIG_IGN);
}

// Called by libFuzzer before it reads its arguments. The seeds join the corpus, if one is named.
extern "C" int LLVMFuzzerInitialize(int* argc, char*** argv) {
    static const QTemporaryDir home;
    moveHomeTo(home);
    limitFileSizes();
    static QByteArray sizeSignal = "-handle_xfsz=0";
    static std::vector<char*> arguments(*argv, *argv + *argc);
    arguments.push_back(sizeSignal.data());
    *argc = int(arguments.size());
    *argv = arguments.data();
    new QCoreApplication(*argc, *argv); // libFuzzer ends the program from within
    QLoggingCategory::setFilterRules(QStringLiteral("*.warning=false"));

    const QFileInfo corpus(QFile::decodeName(arguments[1]));
    for (int number = 0; const QByteArray& seed : Fuzzer::seeds()) {
        try {
            Fuzzer::feed(seed);
        } catch (const Platform::Error& error) {
            qFatal("Seed %d is refused, and leads nowhere: %s", number, error.what());
        }
        if (corpus.isDir()) Platform::Files::replace(corpus.filePath() + "/seed-" + QString::number(number), seed);
        ++number;
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, size_t size) {
    try {
        Fuzzer::feed(QByteArray(bytes, qsizetype(size)));
    } catch (const Platform::Error&) {
        // Most inputs are nonsense.
    }
    return 0;
}
