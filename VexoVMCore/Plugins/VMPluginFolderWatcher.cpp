/*
 * Watches the plug-ins' folder, its direct subfolders and their manifests, and calls back 280 ms
 * after the last change of a burst, since each signal restarts the timer.
 */
#include "VexoVMCore/Plugins/VMPluginFolderWatcher.h"
#include "Platform/Foundation/OwnFiles.h"
#include <QDir>

VMPluginFolderWatcher::VMPluginFolderWatcher(QString directoryURL, std::function<void()> onChange)
    : m_directory(std::move(directoryURL)) {
    m_quiet.setSingleShot(true);
    m_quiet.setInterval(280);
    m_quiet.callOnTimeout([this, onChange] {
        // Watching again comes before onChange(), so that what changes during the callback is
        // noticed too.
        start(); // folders have come, and files were replaced
        onChange();
    });
}

void VMPluginFolderWatcher::start() {
    QDir().mkpath(m_directory);
    QStringList paths{m_directory};
    for (const QFileInfo& folder : QDir(m_directory).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        paths << folder.filePath();
        if (const QString manifest = folder.filePath() + "/plugin.json"; OwnFiles::exists(manifest)) paths << manifest;
    }
    // A new watcher each time, because QFileSystemWatcher lets go of a file that was removed or
    // replaced.
    m_watcher = std::make_unique<QFileSystemWatcher>(paths);
    for (const auto change : {&QFileSystemWatcher::directoryChanged, &QFileSystemWatcher::fileChanged})
        QObject::connect(m_watcher.get(), change, &m_quiet, qOverload<>(&QTimer::start));
}

void VMPluginFolderWatcher::stop() {
    m_watcher.reset();
    m_quiet.stop();
}
