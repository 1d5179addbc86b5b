#pragma once
#include <QByteArray>
#include <QCoroGenerator>

namespace Platform {

// What an open folder holds, one by one: a guest may have made more than our memory holds. Throws Files::Error where a
// drive fails halfway, which would else look like the folder's end.
QCoro::Generator<QByteArray> namesIn(int folder);

} // namespace Platform
