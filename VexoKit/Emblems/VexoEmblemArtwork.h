#pragma once
#include "VexoKit/Emblems/VexoEmblemTone.h"
#include "VexoKit/Identity/VexoAppIdentity.h"

class QPainter;

// The emblem of every product, drawn on the grid of VexoFlatDraw. Each group draws its own products and answers true;
// for others it draws nothing.
namespace VexoEmblemArtworkProductivity {
bool draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone);
}
namespace VexoEmblemArtworkMedia {
bool draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone);
}
namespace VexoEmblemArtworkSystemNet {
bool draw(VexoAppIdentity app, QPainter& painter, const VexoEmblemTone& tone);
}
