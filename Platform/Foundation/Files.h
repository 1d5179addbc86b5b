#pragma once
#include "Platform/Foundation/Error.h"
#include <QByteArray>
#include <QFileDevice>
#include <QString>

// Where files live, and how they are replaced without loss.
namespace Platform::Files {

class Error : public Platform::Error {
public:
    Error(const QString& path, const QString& problem)
        : Platform::Error(path + QStringLiteral(": ") + problem)
        , path(path) {}
    explicit Error(const QFileDevice& file); // of its last operation
    QString path;
};

inline constexpr QFileDevice::Permissions privateFile = QFileDevice::ReadOwner | QFileDevice::WriteOwner;
inline constexpr QFileDevice::Permissions sharedFile = privateFile | QFileDevice::ReadGroup | QFileDevice::ReadOther;

QString applicationSupport(); // the user's data folder, e.g. ~/.local/share
QString caches();
QString home();
QString resources(); // what the application brings along: <prefix>/share/VexoVM beside <prefix>/bin
QString temporary(); // a folder of this process, 0700, removed when it ends

// Makes the folder with its parents; one that holds secrets is 0700, also if it stood there before.
void makeFolder(const QString& path);
void makePrivateFolder(const QString& path);

QByteArray read(const QString& path);
QByteArray contents(const QString& path); // nothing where it can't be read
// The file holds the old bytes or the new ones, never a mixture, also after a power cut.
void replace(const QString& path, const QByteArray& bytes, QFileDevice::Permissions permissions = sharedFile);
// Puts a finished file in the place of another on the same file system. That place never holds a mixture of the two.
void moveOver(const QString& from, const QString& to);

// Joins a folder and a name that came from outside; throws unless the name is one plain component.
QString child(const QString& folder, const QString& name);

} // namespace Platform::Files
