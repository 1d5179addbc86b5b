#pragma once
#include <QDir>
#include <QFile>
#include <QTemporaryDir>

// A host's /proc and /sys as files in a folder.
class FakeHost {
public:
    QString root() const { return m_folder.path(); }
    void write(const QString& path, const QByteArray& text) const {
        QDir().mkpath(QFileInfo(root() + path).path());
        QFile file(root() + path);
        if (!file.open(QFile::WriteOnly) || file.write(text) != text.size())
            qFatal("%s", qPrintable(file.errorString()));
    }
    void link(const QString& path, const QString& target) const {
        QDir().mkpath(QFileInfo(root() + path).path());
        if (!QFile::link(root() + target, root() + path)) qFatal("%s: no link", qPrintable(path));
    }

private:
    QTemporaryDir m_folder;
};
