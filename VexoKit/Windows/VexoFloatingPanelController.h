#pragma once
#include "Platform/UI/View.h"
#include <QRect>

// A window without a frame that floats above ordinary ones and is dragged by its ground. Under Wayland the compositor
// alone decides where it stands, and whether it stays above.
class VexoFloatingPanelController {
public:
    struct Options {
        QSize size;
        bool dismissOnResignKey = true; // closes when another window gets the focus
        std::function<void()> onDismiss = {};
    };
    explicit VexoFloatingPanelController(Options options);
    ~VexoFloatingPanelController();

    struct Placement {
        bool centeredOnActiveScreen = true;    // the one with the mouse
        std::optional<QRect> anchorFrame = {}; // comes first: the panel stands on its lower left corner
    };
    bool isVisible() const;
    void show(const Placement& placement, std::function<UI::View()> content);
    void toggle(const Placement& placement, std::function<UI::View()> content);
    void hide();

private:
    class Panel;
    const Options m_options;
    std::unique_ptr<Panel> m_panel;
};
