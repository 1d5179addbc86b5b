#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"
#include <QCoroTask>

class VMGuestExecError : public Platform::Error {
public:
    enum class Kind { invalidTarget, transferFailed, guestIPUnavailable };
    const Kind kind;

    static VMGuestExecError invalidTarget(const QString& part) {
        return {Kind::invalidTarget, QStringLiteral("Rejected unsafe SSH/SCP target: ") + part};
    }

private:
    VMGuestExecError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};

// Reaches guests with the host's own SSH client and the keys that the user has set up there: nobody is asked for a
// password, and the user's list of known hosts stays as it is.
namespace VMGuestSSHExecEngine {

struct Target {
    QString host, user;
    bool operator==(const Target&) const = default;
};
// Without blanks around them, and with a usual name for no user. Refuses what the client could take for an option.
Target validateSSHTarget(const QString& host, const QString& username);

// Runs a command in the guest's shell to its end. What the command or the connection says of itself is a result, with
// 255 for no connection; it throws when nothing was run. On the main thread.
QCoro::Task<VMGuestExecResult> runCommand(QString host, QString username, quint16 port, QString command);

} // namespace VMGuestSSHExecEngine
