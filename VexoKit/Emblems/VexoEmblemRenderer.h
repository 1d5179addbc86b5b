#pragma once
#include "VexoKit/Emblems/VexoEmblemTone.h"
#include "VexoKit/Identity/VexoAppIdentity.h"
#include <QByteArray>
#include <QImage>

class QPainter;

struct VexoEmblemImage {
    QImage picture;
    double pointSize = 0;
    bool isTemplate = false; // to be drawn in the colour of its surroundings
};

namespace VexoEmblemRenderer {

// Draws on a painter that already carries the grid of VexoFlatDraw.
bool drawFlatEmblem(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone);

// In white glass. Drawn once for each product, number of pixels and kind; from then on from memory.
VexoEmblemImage image(VexoAppIdentity app, double pointSize, double scale, bool asTemplate);

QByteArray pngData(VexoAppIdentity app, int pixelSize); // empty when there is no such picture

// Lays the grid over a square of that side.
void placeGrid(QPainter& painter, double side);

} // namespace VexoEmblemRenderer
