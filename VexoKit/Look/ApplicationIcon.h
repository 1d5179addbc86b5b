#pragma once
#include "VexoKit/Identity/VexoAppIdentity.h"
#include "VexoKit/Look/VexoProductPalette.h"
#include <QImage>

// The picture that the desktop shows for an application: its emblem on a tile of its palette's ground.
QImage applicationIcon(VexoAppIdentity app, VexoProductPalette palette, int side);
