#pragma once
#include "Platform/Foundation/Error.h"
#include "Platform/Virtualization/Network/GuestNetwork.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMGuestExecResult.h"
#include <QCoroTask>
#include <optional>

struct VMMachineSpec;

class VMGuestExecError : public Platform::Error {
public:
    enum class Kind { invalidTarget, transferFailed, guestIPUnavailable };
    const Kind kind;

    static VMGuestExecError invalidTarget(const QString& part) {
        return {Kind::invalidTarget, vexoText("Rejected unsafe SSH/SCP target: '{0}'",
                                              "Güvenli olmayan SSH/SCP hedefi reddedildi: '{0}'", {part})};
    }
    static VMGuestExecError transferFailed(const QString& problem) {
        return {Kind::transferFailed, vexoText("File transfer to guest failed: {0}",
                                               "Misafire dosya aktarımı başarısız oldu: {0}", {problem})};
    }
    static VMGuestExecError guestIPUnavailable() {
        return {Kind::guestIPUnavailable,
                vexoText("Guest IP address is not available yet. Ensure the VM is running and connected to NAT or "
                         "Bridged LAN.",
                         "Misafirin IP adresi henüz yok. VM'in çalıştığından ve NAT'a ya da köprülü LAN'a bağlı "
                         "olduğundan emin olun.")};
    }

private:
    VMGuestExecError(Kind kind, const QString& text) : Error(text), kind(kind) {}
};

// Reaches guests with the host's own SSH client and the keys that the user has set up there: nobody is asked for a
// password, and the user's list of known hosts stays as it is. Used on the main thread.
namespace VMGuestSSHExecEngine {

inline constexpr quint16 sshPort = 22;
inline constexpr qint32 noConnection = 255;         // the client's own exit code
inline constexpr qsizetype keptOutput = 256 * 1024; // the end of a command's output; a first line tells of a cut

struct Target {
    QString host, user;
    bool operator==(const Target&) const = default;
};
// Without blanks around them, and with a usual name for no user. Refuses what the client could take for an option.
Target validateSSHTarget(const QString& host, const QString& username);
// The same for names that become words of a longer text: refuses quotes, colons and whatever else means something in
// a configuration file or in scp's destination.
Target validatePlainTarget(const QString& host, const QString& username);

// Runs a command to its end: a script for a Unix guest's sh, whatever its login shell is, and for Windows a line of its
// own. What the command or the connection says of itself is a result; it throws when nothing was run. Secrets belong
// into its input, which no list of processes shows.
QCoro::Task<VMGuestExecResult> runCommand(Platform::GuestNetwork::Endpoint endpoint, VMMachineSpec machine,
                                          QString command, VexoProcessRunner::Options options = {});

// Whether files can get into the guest by a shared folder. Blocks.
bool hasWritableShare(const VMMachineSpec& spec);
// Copies files and folders into the inbox of the machine's first shared folder that it may write to, else by scp into
// its downloads. Returns where they went, for people.
QCoro::Task<QString> transferFilesToGuest(QStringList paths, VMMachineSpec spec, std::optional<QString> guestIP);

} // namespace VMGuestSSHExecEngine
