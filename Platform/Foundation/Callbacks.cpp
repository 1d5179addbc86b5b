/*
 * Logs an error that a callback threw and posts its text, unless the same text was told within ten
 * minutes.
 */
#include "Platform/Foundation/Callbacks.h"
#include <QDeadlineTimer>
#include <QHash>

void Platform::survive(const std::exception& error) {
    static std::mutex mutex;
    static auto& told = *new QHash<QString, QDeadlineTimer>; // threads outlast static objects
    const QString text = errorText(error);
    {
        const std::lock_guard lock(mutex);
        // Expired entries go first, so contains() finds only texts whose ten minutes still run.
        told.removeIf([](const auto& entry) { return entry.value().hasExpired(); });
        if (told.contains(text)) return;
        told.insert(text, QDeadlineTimer(std::chrono::minutes(10)));
    }
    qCritical("Something failed that nobody waits for: %s", error.what());
    callbackHasFailed.post(text);
}
