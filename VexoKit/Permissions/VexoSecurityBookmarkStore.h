#pragma once
#include "VexoKit/Permissions/FileBookmark.h"
#include "VexoKit/Permissions/StoredMap.h"

// Files and folders that the user once chose, found again in later runs. For any thread; resolving waits for the disk.
// This host asks for no leave to open them, so a scope only keeps what was resolved while it is open.
class VexoSecurityBookmarkStore {
public:
    explicit VexoSecurityBookmarkStore(QString storageKey) : m_bookmarks(std::move(storageKey)) {}

    void saveBookmark(const QString& path); // throws Files::Error when there is no such file
    bool hasBookmark(const QString& path) const;
    QStringList savedPaths() const { return m_bookmarks.read().keys(); }
    void removeBookmark(const QString& path);

    // Where it is now. One that has moved is saved under its new path too.
    std::optional<QString> resolveBookmark(const QString& path);
    QStringList resolveAllBookmarks();

    std::optional<QString> startAccessing(const QString& path);
    QStringList startAccessingAllSavedBookmarks();
    void stopAccessing(const QString& path);
    void stopAccessingAll();
    static auto withScopedAccess(const QString&, auto body) { return body(); }

private:
    StoredMap<FileBookmark> m_bookmarks;
    std::mutex m_lock;
    QHash<QString, QString> m_activeScopes;
};
