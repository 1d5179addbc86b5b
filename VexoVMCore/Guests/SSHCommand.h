#pragma once
#include "VexoVMCore/Guests/VMGuestSSHExecEngine.h"

// Every line that starts ssh, scp or sftp, whoever runs it. What the user allows all hosts is meant for those that they
// log in to themselves: it may hand a hostile guest their keys.
namespace SSHCommand {

struct Login {
    VMGuestSSHExecEngine::Target target;
    quint16 port = VMGuestSSHExecEngine::sshPort;
    QString card = {}; // see GuestNetwork::Endpoint
    QString address() const { return target.user + u'@' + target.host; }
};

struct Line {
    QString program;
    QStringList arguments;
};

// For the program to run by itself. These block.
Line run(const Login& login, const QString& command); // in the user's own shell, whose language may be any
// Takes a Unix guest: it may lack sudo, and have any login shell. What the script reads is its own.
Line runScript(const Login& login, const QString& script);
Line copy(const Login& login, const QStringList& items, const QString& folder);
Line fileCommands(const Login& login); // from its standard input
Line probe(const Login& login);        // says on stderr how the login goes
// What follows the forwardings in a line of ssh's that is there for these alone.
QStringList forwarding(const Login& login);

// For the person's own terminal.
QString shell(const QString& alias);
QString shell(const Login& login);
QString fileTransfer(const Login& login);
QString giveKey(const Login& login); // makes one first where there is none

} // namespace SSHCommand
