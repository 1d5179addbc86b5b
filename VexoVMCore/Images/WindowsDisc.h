#pragma once
#include <QString>

// What a disc of Windows Setup installs, as in "Windows 11 Home", by its own list and whatever its file is called.
// Empty for all other images. Blocks.
QString windowsOnDisc(const QString& disc);
