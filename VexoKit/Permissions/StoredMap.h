#pragma once
#include "Platform/Foundation/Preferences.h"
#include <mutex>

// A table under one key of the user's preferences, for any thread. A stored value of another shape counts as empty.
template<class T> class StoredMap {
public:
    explicit StoredMap(QString key) : m_key(std::move(key)) {}

    QMap<QString, T> read() const {
        return Platform::Preferences::get<QMap<QString, T>>(m_key).value_or(QMap<QString, T>());
    }
    void change(const std::function<void(QMap<QString, T>&)>& edit) {
        const std::lock_guard lock(m_lock);
        auto map = read();
        edit(map);
        Platform::Preferences::set(m_key, map);
    }
    void clear() {
        const std::lock_guard lock(m_lock);
        Platform::Preferences::remove(m_key);
    }

private:
    const QString m_key;
    std::mutex m_lock;
};
