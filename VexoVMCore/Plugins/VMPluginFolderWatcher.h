#pragma once
#include <QFileSystemWatcher>
#include <QTimer>

// Tells once of each burst of changes in the plug-ins' folder, also of a manifest that is edited in place.
class VMPluginFolderWatcher {
public:
    VMPluginFolderWatcher(QString directoryURL, std::function<void()> onChange);
    void start();
    void stop();

private:
    const QString m_directory;
    std::unique_ptr<QFileSystemWatcher> m_watcher;
    QTimer m_quiet;
};
