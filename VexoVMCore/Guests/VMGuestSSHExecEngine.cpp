#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Virtualization/GuestNetwork.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include <QElapsedTimer>

namespace VMGuestSSHExecEngine {

static bool isSafe(const QString& part) {
    return !part.startsWith(u'-') &&
           std::ranges::none_of(part, [](QChar c) { return c.isSpace() || c.category() == QChar::Other_Control; });
}

Target validateSSHTarget(const QString& host, const QString& username) {
    Target target{host.trimmed(), username.trimmed()};
    if (target.user.isEmpty()) target.user = QStringLiteral("ubuntu");
    if (target.host.isEmpty() || !isSafe(target.host)) throw VMGuestExecError::invalidTarget("host '" + host + "'");
    if (!isSafe(target.user)) throw VMGuestExecError::invalidTarget("username '" + username + "'");
    return target;
}

QCoro::Task<VMGuestExecResult> runCommand(QString host, QString username, quint16 port, QString command) {
    const Target target = validateSSHTarget(host, username);
    QElapsedTimer timer;
    timer.start();
    const Platform::GuestNetwork::Endpoint endpoint = co_await Platform::GuestNetwork::reach(target.host, port);
    const QStringList arguments{"-o",   "BatchMode=yes",
                                "-o",   "ConnectTimeout=5",
                                "-o",   "StrictHostKeyChecking=accept-new",
                                "-o",   "UserKnownHostsFile=/dev/null",
                                "-o",   "LogLevel=ERROR",
                                "-p",   QString::number(endpoint.port),
                                "--",   target.user + u'@' + endpoint.host,
                                command};
    const auto run = [arguments] {
        return VexoProcessRunner::run(QStringLiteral("/usr/bin/ssh"), arguments, {.captureFullStdout = true});
    };
    const VexoProcessResult result = co_await Platform::inBackground(run);
    co_return VMGuestExecResult{.id = QUuid::createUuid(),
                                .command = command,
                                .exitCode = result.exitCode,
                                .standardOutput = result.stdoutString(),
                                .standardError = result.stderrString(),
                                .durationSeconds = double(timer.elapsed()) / 1000,
                                .executedAt = QDateTime::currentDateTimeUtc()};
}

} // namespace VMGuestSSHExecEngine
