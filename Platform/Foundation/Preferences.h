#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/Notifications.h"

// The user's settings that belong to no record: one value a key, kept across restarts. Any thread may use them;
// reading never touches the disk.
namespace Platform::Preferences {

QJsonValue value(const QString& key);                       // undefined where there is none
void setValue(const QString& key, const QJsonValue& value); // undefined removes it

// The key whose value has just changed, on the thread that changed it.
inline Notification<QString> didChange;

// Absent too where the stored value has another type.
template<class T> std::optional<T> get(const QString& key) {
    const QJsonValue stored = value(key);
    if (stored.isUndefined()) return {};
    try {
        return Json::decode<T>(stored);
    } catch (const Json::Error&) {
        return {};
    }
}
template<class T> void set(const QString& key, const T& value) { setValue(key, Json::encode(value)); }
inline void remove(const QString& key) { setValue(key, QJsonValue(QJsonValue::Undefined)); }

// Changes reach the disk by themselves a moment later, and before the process ends; this waits for it.
void flush();

} // namespace Platform::Preferences
