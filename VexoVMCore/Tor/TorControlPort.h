#pragma once
#include <QString>

// Logs in to a Tor on this host with its cookie and gives one command. Returns the first line of the answer to that
// command, and throws unless both were accepted. It waits for the peer: never on the main thread.
QString askTorControlPort(quint16 port, const QString& cookieFile, const QByteArray& command);
