#include "Fuzzers/Support/Fuzzer.h"
#include "Tests/Platform/Virtualization/SharedFolders/FolderDevicePeer.h"

using namespace FolderDevicePeer;

// An input is the places of the ring, and then the guest's memory.
QList<QByteArray> Fuzzer::seeds() {
    return {bytesOf(Places()) + memoryWithARequest(false), bytesOf(Places()) + memoryWithARequest(true)};
}

void Fuzzer::feed(const QByteArray& input) {
    const auto places = qFromUnaligned<Places>(input.leftJustified(sizeof(Places), 0).constData());
    if (!isAnswered(input.mid(sizeof places), places)) throw Platform::Error("Nothing was answered.");
}
