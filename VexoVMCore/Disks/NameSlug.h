#pragma once
#include <QString>

// A name as it appears in file names, in its full length.
QString nameSlug(const QString& name);
