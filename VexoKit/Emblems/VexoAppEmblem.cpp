/*
 * Builds a view that renders a product's emblem into an image when the view is made and later
 * paints that image. Template images get their colour at paint time, from the environment's
 * foreground brush.
 */
#include "VexoKit/Emblems/VexoAppEmblem.h"
#include "Platform/UI/Element.h"
#include "VexoKit/Emblems/VexoEmblemRenderer.h"

struct EmblemNode : UI::NodeOf<class EmblemElement> {
    VexoEmblemImage image;
    double size = 0;
};

class EmblemElement : public UI::ElementOf<EmblemNode> {
public:
    void update(const EmblemNode*) override { repaint(); }
    UI::Size fit(UI::Proposal) override { return {node().size, node().size}; }
    void paint(QPainter& painter) override {
        // Tinting works on this copy, so the node keeps its untinted image for the next paint.
        QImage picture = node().image.picture;
        if (node().image.isTemplate) {
            QPainter tint(&picture);
            // SourceIn takes the colour from the fill and keeps the picture's alpha as the shape.
            tint.setCompositionMode(QPainter::CompositionMode_SourceIn);
            tint.fillRect(picture.rect(), environment().foreground.brush(picture.rect()));
        }
        painter.drawImage(frame(), picture);
    }
};

UI::View VexoAppEmblem(VexoAppIdentity app, double size, bool asTemplate) {
    return UI::make<EmblemNode>([&](EmblemNode& n) {
        n.image = VexoEmblemRenderer::image(app, size, 2, asTemplate);
        n.size = size;
    });
}
