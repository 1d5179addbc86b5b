#pragma once
#include <QList>
#include <QString>
#include <stop_token>

// One entry of a disc: the given bytes, or a file or folder of the host.
struct DiscFile {
    QString name; // may lie in folders, as in "linux/install.sh"
    QByteArray contents = {};
    bool isExecutable = false;
    QString hostPath = {}; // in place of the contents
};

// Writes an ISO 9660 image whose long names every guest system reads. It is built beside the file that has the name and
// takes its place when it is whole, so a guest that has the old one open keeps it. Only the user may read it.
// Blocks, and throws Platform::Error.
void writeDiscImage(const QString& path, const QString& volumeLabel, const QList<DiscFile>& files,
                    std::stop_token stop = {});
