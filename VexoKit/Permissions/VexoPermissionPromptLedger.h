#pragma once
#include "VexoKit/Permissions/StoredMap.h"

// Remembers which one-time questions the user has seen, and when.
class VexoPermissionPromptLedger {
public:
    explicit VexoPermissionPromptLedger(QString storageKey) : m_shown(std::move(storageKey)) {}

    bool hasPrompted(const QString& key) const { return m_shown.read().contains(key); }
    void markPrompted(const QString& key, const QDateTime& at) {
        m_shown.change([&](auto& shown) { shown[key] = seconds(at); });
    }
    // True for the first who asks, and for nobody else.
    bool claimOneTimePrompt(const QString& key, const QDateTime& at) {
        bool isFirst = false;
        m_shown.change([&](auto& shown) {
            isFirst = !shown.contains(key);
            if (isFirst) shown[key] = seconds(at);
        });
        return isFirst;
    }
    void reset(const QString& key) {
        m_shown.change([&](auto& shown) { shown.remove(key); });
    }
    void resetAll() { m_shown.clear(); }

private:
    static double seconds(const QDateTime& date) { return double(date.toMSecsSinceEpoch()) / 1000; }
    StoredMap<double> m_shown;
};
