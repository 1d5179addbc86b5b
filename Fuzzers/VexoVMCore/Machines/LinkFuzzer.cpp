/*
 * Parses each input as a link and demands that a command to rename a machine carries the new name.
 */
#include "Fuzzers/Support/Fuzzer.h"
#include "VexoVMCore/Machines/VMURLCommand.h"

QList<QByteArray> Fuzzer::seeds() {
    QList<QByteArray> links;
    // Some have awkward forms: an empty path segment, "id" beside "ID", a name that starts with an
    // encoded space.
    for (const char* link : {"templates", "plugin-install/redis", "start//%C3%87ay/?headless=1", "stop?id=a&ID=b",
                             "snapshot/a?label=b", "branch/a?snapshot=b&new=c", "pull?ref=a.example/b:c&name=d",
                             "import?path=/a.iso", "drop/a?path=~/b", "rename/a?to=%20b", "tor/route?vm=a"})
        links << QByteArray("vexovm://") + link;
    return links;
}

void Fuzzer::feed(const QByteArray& input) {
    const auto command = VMURLCommand::parse(QUrl(QString::fromUtf8(input)));
    if (!command) throw Platform::Error("No link of ours.");
    demand(command->action != VMURLCommand::Action::renameMachine || command->newName, "a renaming has a name");
}
