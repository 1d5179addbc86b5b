#pragma once
#include <QString>

// A file of AIResources.qrc, by its path from this folder.
QByteArray aiResource(const QString& path);
