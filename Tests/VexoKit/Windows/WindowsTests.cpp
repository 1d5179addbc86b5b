#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/LogoutByClosing.h"
#include "Tests/Platform/UI/Screen.h"
#include "VexoKit/Windows/VexoAppActivationDelegate.h"
#include "VexoKit/Windows/VexoDraggableFloatingPanel.h"
#include "VexoKit/Windows/VexoFloatingPanelController.h"
#include "VexoKit/Windows/VexoTearOffDragRegion.h"
#include <QSlider>
#include <QWindow>

namespace {

void mouse(QWidget& window, QEvent::Type type, QPoint at, QPoint onScreen) {
    const auto buttons = type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton;
    QMouseEvent event(type, at, at, onScreen, type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, buttons,
                      Qt::NoModifier);
    QCoreApplication::sendEvent(window.windowHandle(), &event);
}

struct DraggablePanel {
    DraggablePanel() : panel({100, 100, 300, 200}), button("Press", &panel), slider(Qt::Horizontal, &panel) {
        button.setGeometry(10, 10, 100, 40);
        slider.setGeometry(10, 100, 200, 30);
        QObject::connect(&button, &QPushButton::clicked, [this] { ++clicks; });
        panel.screenMouseLocationProvider = [this] { return pointer; };
        panel.onDragBegan = [this](const QRect&) { told << "began"; };
        panel.onDragEnded = [this](QPoint at) { told << QString("ended %1,%2").arg(at.x()).arg(at.y()); };
        panel.onDragCancelled = [this] { told << "cancelled"; };
        panel.show();
    }
    void drag(QPoint from, QPoint by) {
        press(from, by);
        mouse(panel, QEvent::MouseButtonRelease, from, pointer);
    }
    void press(QPoint from, QPoint by) {
        pointer = panel.pos() + from;
        mouse(panel, QEvent::MouseButtonPress, from, pointer);
        pointer += by;
        mouse(panel, QEvent::MouseMove, from + by, pointer);
    }
    VexoDraggableFloatingPanel panel;
    QPushButton button;
    QSlider slider;
    QPoint pointer;
    QStringList told;
    int clicks = 0;
};

TEST(VexoDraggableFloatingPanel, MovesByItsControlsWithoutPressingThem) {
    DraggablePanel p;
    p.drag({20, 20}, {2, 2});
    EXPECT_EQ(p.clicks, 1);
    EXPECT_EQ(p.panel.pos(), QPoint(100, 100));
    p.drag({20, 20}, {30, 5});
    EXPECT_EQ(p.clicks, 1);
    EXPECT_FALSE(p.button.isDown());
    EXPECT_EQ(p.panel.pos(), QPoint(130, 105));
    EXPECT_EQ(p.told, QStringList({"began", "ended 130,105"}));
    p.drag({50, 110}, {40, 0});
    EXPECT_EQ(p.panel.pos(), QPoint(130, 105)) << "the slider follows this drag";
}

TEST(VexoDraggableFloatingPanel, EscapeCancelsADrag) {
    DraggablePanel p;
    p.panel.onEscapePressed = [&] { p.told << "escape"; };
    p.press({250, 20}, {30, 0});
    QKeyEvent escape(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier);
    QCoreApplication::sendEvent(&p.panel, &escape);
    EXPECT_EQ(p.told, QStringList({"began", "cancelled", "escape"}));
    EXPECT_FALSE(QGuiApplication::overrideCursor());
}

TEST(VexoFloatingPanelController, DismissesOnce) {
    int dismissed = 0;
    VexoFloatingPanelController panel({.size = {300, 120}, .onDismiss = [&] { ++dismissed; }});
    const auto content = [] { return UI::Text("Find a machine"); };
    panel.toggle({.anchorFrame = QRect(50, 60, 10, 200)}, content);
    QCoreApplication::processEvents();
    ASSERT_TRUE(panel.isVisible());
    EXPECT_EQ(QApplication::activeWindow()->geometry(), QRect(50, 140, 300, 120));
    QWidget other;
    UI::bringToFront(&other);
    QCoreApplication::processEvents();
    EXPECT_FALSE(panel.isVisible());
    EXPECT_EQ(dismissed, 1);
}

TEST(VexoTearOffDragRegion, TellsWhenItLeavesTheWindow) {
    QStringList told;
    Screen screen(VexoTearOffDragRegion({.onTearOffStateChanged = [&](bool out) { told << (out ? "out" : "in"); },
                                         .onTearOffDropped = [&](QPoint) { told << "dropped"; }}),
                  {200, 100});
    eventually([] { return false; }, 1); // a window that has just come by itself takes no press
    const QRect frame = screen.root.frameGeometry();
    const auto at = [&](QEvent::Type type, int beyondRight) {
        const QPoint point(frame.right() + beyondRight, frame.center().y());
        mouse(screen.root, type, point - frame.topLeft(), point);
    };
    at(QEvent::MouseButtonPress, -50);
    at(QEvent::MouseMove, 3);
    EXPECT_TRUE(told.isEmpty());
    at(QEvent::MouseMove, 6);
    at(QEvent::MouseMove, 20);
    at(QEvent::MouseMove, -20);
    EXPECT_EQ(told, QStringList({"out", "in"}));
    at(QEvent::MouseMove, 20);
    at(QEvent::MouseButtonRelease, 20);
    EXPECT_EQ(told, QStringList({"out", "in", "out", "in", "dropped"}));
}

TEST(VexoAppActivationDelegate, BringsTheMainWindowBackOrAsksForIt) {
    int asked = 0;
    const auto subscription = vexoReopenStudioWindow.subscribe([&] { ++asked; });
    VexoAppActivationDelegate delegate;
    QWidget window;
    window.showMinimized();
    EXPECT_TRUE(delegate.applicationShouldHandleReopen(true));
    EXPECT_FALSE(window.isMinimized());
    EXPECT_EQ(asked, 0);
    delegate.applicationShouldHandleReopen(false);
    EXPECT_EQ(asked, 1);
}

// It isn't known at once where a bus tells it, which this program doesn't have.
TEST(LogoutByClosing, LetsAWindowGoWhereTheAnswerIsThereAtOnce) {
    const UI::LogoutByClosing logout([]() -> QCoro::Task<> { co_return; });
    QWidget window;
    window.show();
    window.close();
    EXPECT_TRUE(eventually([&] { return !window.isVisible(); }));
}

} // namespace
