#pragma once
#include "Platform/Foundation/Error.h"

// A guest gets many files in one stream, as a tar archive: file by file it would answer for each of them.
namespace FolderTar {

// Nobody reads any more. Whoever did knows why.
struct ReceiverLeft : Platform::Error {
    ReceiverLeft() : Error(QStringLiteral("The receiver of an archive left")) {}
};
// Writes all that a folder holds into a socket, with names, dates and modes, but without owners. It blocks.
void send(const QString& folder, int socket);

} // namespace FolderTar
