#pragma once
#include <QImage>

// One pixel a module, within the white margin that scanners need. Null for a text that is too long.
QImage renderQRCodeImage(const QString& text);
