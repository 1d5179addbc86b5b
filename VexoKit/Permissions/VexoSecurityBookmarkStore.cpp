/*
 * Keeps bookmarks in a stored map keyed by normalized path and finds their files again, even after
 * a move. Resolving reads the map, looks at the disk and writes back only what changed. Open
 * scopes are a separate table in memory, guarded by m_lock, which is not held while a bookmark is
 * resolved.
 */
#include "VexoKit/Permissions/VexoSecurityBookmarkStore.h"
#include "VexoKit/Permissions/NormalizedPath.h"

void VexoSecurityBookmarkStore::saveBookmark(const QString& path) {
    const auto bookmark = FileBookmark::of(normalizedPath(path));
    if (!bookmark) throw Platform::Files::Error(path, Platform::systemError());
    m_bookmarks.change([&](auto& map) { map[bookmark->path] = *bookmark; });
}

bool VexoSecurityBookmarkStore::hasBookmark(const QString& path) const {
    return m_bookmarks.read().contains(normalizedPath(path));
}

void VexoSecurityBookmarkStore::removeBookmark(const QString& path) {
    stopAccessing(path);
    // Both spellings go, so a key that its path no longer normalizes to can still be removed by
    // its saved name.
    m_bookmarks.change([&](auto& map) {
        map.remove(path);
        map.remove(normalizedPath(path));
    });
}

std::optional<QString> VexoSecurityBookmarkStore::resolveBookmark(const QString& path) {
    const auto map = m_bookmarks.read();
    const auto saved = map.find(normalizedPath(path));
    const auto now = saved == map.end() ? std::nullopt : saved->resolved();
    if (!now) return {};
    // The old key stays, so the file can still be asked for by its former path.
    if (*now != *saved) m_bookmarks.change([&](auto& map) { map[now->path] = *now; });
    return now->path;
}

QStringList VexoSecurityBookmarkStore::resolveAllBookmarks() {
    QStringList paths;
    for (const QString& saved : savedPaths())
        if (const auto path = resolveBookmark(saved)) paths << *path;
    paths.sort();
    paths.removeDuplicates(); // one that has moved is saved twice
    return paths;
}

std::optional<QString> VexoSecurityBookmarkStore::startAccessing(const QString& path) {
    const QString key = normalizedPath(path);
    // The lock ends with this statement. Two threads may therefore both resolve the same path, and
    // the later one sets the scope.
    if (const std::lock_guard lock(m_lock); m_activeScopes.contains(key)) return m_activeScopes[key];
    const auto resolved = resolveBookmark(key);
    if (const std::lock_guard lock(m_lock); resolved) m_activeScopes[key] = *resolved;
    return resolved;
}

QStringList VexoSecurityBookmarkStore::startAccessingAllSavedBookmarks() {
    const QStringList paths = resolveAllBookmarks();
    for (const QString& path : paths) startAccessing(path);
    return paths;
}

void VexoSecurityBookmarkStore::stopAccessing(const QString& path) {
    const std::lock_guard lock(m_lock);
    m_activeScopes.remove(normalizedPath(path));
}

void VexoSecurityBookmarkStore::stopAccessingAll() {
    const std::lock_guard lock(m_lock);
    m_activeScopes.clear();
}
