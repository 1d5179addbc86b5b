#pragma once
#include <QString>

// Names that a phone chose, made fit for this host.

QString sanitizeDisplayName(const QString& name, const QString& fallback);
QString sanitizeUploadedFilename(const QString& requested); // always one plain component of a path
