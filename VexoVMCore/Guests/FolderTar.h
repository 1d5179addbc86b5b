#pragma once
#include "Platform/Foundation/Error.h"

// A guest gets many files in one stream, as a tar archive: file by file it would answer for each of them.
namespace FolderTar {

// Nobody reads any more. Whoever did knows why.
struct ReceiverLeft : Platform::Error {
    ReceiverLeft() : Error(QStringLiteral("The receiver of an archive left")) {}
};
// Writes a folder into a socket as "items", with names, dates and modes, but without owners. It blocks. Where an
// archive is cut off, some unpack what has come and call it whole: so a file of ours is the last to arrive.
void send(const QString& folder, const QString& lastName, const QByteArray& lastContent, int socket);

} // namespace FolderTar
