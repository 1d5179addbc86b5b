#pragma once
#include "VexoKit/Suite/VexoSuiteCommandEnvelope.h"
#include "VexoKit/Suite/VexoSuiteCommandResult.h"
#include <QCoroTask>

struct VexoSuiteCLIInvocation {
    VexoSuiteApp targetApp;
    QStringList arguments;
    bool operator==(const VexoSuiteCLIInvocation&) const = default;
};

// Drives the suite's applications through their command-line tools. Failures are results too: nothing here throws.
namespace VexoSuiteCLIBridge {

// Nothing where the tool can't do it, or where a text that it needs is missing.
std::optional<VexoSuiteCLIInvocation> invocation(const VexoSuiteCommandEnvelope& envelope);
// The line for people: what the tool says of itself in JSON, else its first line, else how it ended.
QString extractSummary(const QString& stdout, const QString& stderr, const QString& binaryName, qint32 exitCode);

// Nothing where there is no command line or no tool.
QCoro::Task<std::optional<VexoSuiteCommandResult>> runCLI(VexoSuiteCommandEnvelope envelope,
                                                          QStringList extraSearchDirectories, double timeoutSeconds);
QCoro::Task<VexoSuiteCommandResult> runRawCLI(VexoSuiteApp app, QStringList arguments,
                                              QStringList extraSearchDirectories, double timeoutSeconds);

// Tells the suite that an application's data changed.
QString dataChangedNotificationName(VexoSuiteApp app);
void postDataChanged(VexoSuiteApp app);

} // namespace VexoSuiteCLIBridge
