#pragma once
#include <QHash>
#include <QString>

// One of the scripts and pages in Resources, with each {{key}} replaced. Values are put in as they are, and never
// searched for keys themselves.
QString renderGuestFile(const QString& name, const QHash<QString, QString>& values = {});
