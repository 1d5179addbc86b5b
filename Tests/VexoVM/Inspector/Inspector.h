#pragma once
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Inspector/VMDetailAndConsoleCardView.h"

// The section of machines on a studio of its own, high enough for a whole tab.
struct Inspector {
    explicit Inspector(const QStringList& names, const std::function<void(VMStore::PersistedState&)>& edit = {})
        : studio(names, edit)
        , screen(pane(*studio.studio), {1000, 1500}) {
        await(studio->hostIsKnown());
        studio->hostCapabilities.change([](HostVirtualizationCapabilities& host) { // that runs them at its own speed
            host.isAppleSilicon = true;
            host.hasVirtualizationEntitlement = true;
        });
        screen.settle();
    }
    ~Inspector() { screen.root.dismantle(); }
    VMStudioViewModel* operator->() const { return studio.studio.get(); }
    VMMachineSpec machine(int i = 0) const { return studio.machine(i); }

    void open(VMInspectorTab tab) {
        studio->selectedInspectorTab = tab;
        screen.settle();
    }
    // Presses a button and waits until one of the banners says so.
    testing::AssertionResult answers(const QString& button, const QString& news) {
        studio.forgetNews();
        screen.click(button);
        const auto says = [&] { return studio.status().contains(news) || studio.error().contains(news); };
        eventually([&] { return says() || !studio.error().isEmpty(); }, 400); // a busy computer encrypts slowly
        screen.settle();
        return testing::AssertionResult(says()) << (studio.status() + " | " + studio.error()).toStdString();
    }
    void step(const QString& stepper, Qt::Key key) {
        screen.widget(stepper)->setFocus();
        screen.key(key);
    }
    void choose(const QString& picker, const QString& choice) {
        screen.click(QPointF(screen.widget(picker)->mapTo(&screen.root, QPoint(10, 10))));
        screen.click(choice);
    }

    TestStudio studio;
    Screen screen;

private:
    static UI::View pane(VMStudioViewModel& studio) {
        installVexoLook(VexoProductPalette::deepCobalt);
        return VMDetailAndConsoleCardView(studio).background(VexoGroundBackground(VexoProductPalette::deepCobalt));
    }
};
