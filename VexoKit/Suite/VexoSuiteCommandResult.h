#pragma once
#include <QString>

// How a command reached its application.
struct VexoSuiteCommandTransport {
    enum Kind {
        cli,                 // run by its command-line tool
        liveDaemonSilentIPC, // handed to the running application
        guiLaunch,           // handed to the application as it starts
        unavailable          // not at all
    } kind = unavailable;
    QString binaryName = {}; // of the tool
    bool operator==(const VexoSuiteCommandTransport&) const = default;
};

struct VexoSuiteCommandResult {
    bool succeeded = false;
    qint32 exitCode = 0;
    QString stdout;
    QString stderr;
    VexoSuiteCommandTransport transport;
    QString summary; // one line for people
    bool operator==(const VexoSuiteCommandResult&) const = default;
};
