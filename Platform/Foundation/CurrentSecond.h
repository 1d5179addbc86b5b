#pragma once
#include <QDateTime>

namespace Platform {

// Now, for a record: files hold whole seconds, and what is read back shall equal what was written.
inline QDateTime currentSecond() { return QDateTime::fromSecsSinceEpoch(QDateTime::currentSecsSinceEpoch(), Qt::UTC); }

} // namespace Platform
