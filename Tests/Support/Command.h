#pragma once
#include <QEventLoop>
#include <QProcess>

struct CommandResult {
    bool ok = false;
    QString output, error; // trimmed
};

// Runs a program to its end. The event loop goes on meanwhile, so the program may talk to what is being tested.
inline CommandResult runCommand(const QString& program, const QStringList& arguments) {
    QProcess process;
    QEventLoop loop;
    QObject::connect(&process, &QProcess::finished, &loop, &QEventLoop::quit);
    process.setStandardInputFile(QProcess::nullDevice());
    process.start(program, arguments);
    if (!process.waitForStarted(-1)) return {.error = program + QStringLiteral(": ") + process.errorString()};
    loop.exec();
    return {process.exitStatus() == QProcess::NormalExit && process.exitCode() == 0,
            QString::fromUtf8(process.readAllStandardOutput()).trimmed(),
            QString::fromUtf8(process.readAllStandardError()).trimmed()};
}
