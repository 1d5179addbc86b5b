#pragma once
#include <QString>

// The suite's names in the world of reverse-DNS identifiers: settings, notifications, applications.
inline QString vexoIdentifier(const QString& name) { return QStringLiteral("example.pellandon.") + name; }
