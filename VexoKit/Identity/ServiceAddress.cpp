/*
 * Picks a service's address from the first source that has one: the caller's override, the
 * environment variable, the saved preference, then the built-in address.
 */
#include "VexoKit/Identity/ServiceAddress.h"
#include "Platform/Foundation/Preferences.h"

QString ServiceAddress::resolved(const std::optional<QString>& override) const {
    const QString settled = Platform::Preferences::get<QString>(defaultsKey).value_or(QString());
    for (const QString& candidate :
         {override.value_or(QString()), qEnvironmentVariable(environmentVariable), settled}) {
        // Blank text counts as missing, so the next candidate gets its turn.
        const QString address = candidate.trimmed();
        if (!address.isEmpty()) return address;
    }
    return builtIn;
}

QString ServiceAddress::resolvedBase(const std::optional<QString>& override) const {
    return withoutOuterSlashes(resolved(override));
}

// "//api/v1/" becomes "api/v1"; inner slashes stay, and slashes alone leave an empty text.
QString ServiceAddress::withoutOuterSlashes(QString address) {
    while (address.endsWith(u'/')) address.chop(1);
    while (address.startsWith(u'/')) address.remove(0, 1);
    return address;
}
