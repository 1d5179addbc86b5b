#pragma once
#include "Platform/Foundation/Writeback.h"
#include <QTemporaryFile>
#include <optional>

// A file that gets its name when it is whole. Whatever dies before then, by an error or a kill, leaves nothing behind,
// and a file that had the name stays as it was.
class NewFile {
public:
    explicit NewFile(const QString& path); // makes the folder
    int descriptor() const { return m_file.handle(); }
    void append(const char* bytes, qint64 size);
    void sync();   // onto the disk
    void commit(); // into its place

private:
    QString m_path;
    QTemporaryFile m_file;
    qint64 m_size = 0;
    std::optional<Platform::Writeback> m_writeback;
};

void syncFile(const QString& path);   // that another program has written
void syncFolder(const QString& path); // names live in folders
