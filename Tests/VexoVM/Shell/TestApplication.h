#pragma once
#include "Platform/Foundation/Enum.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Shell/VexoVMAppDelegate.h"

// The whole application, on folders of its own and on a desktop that follows a script.
struct TestApplication : TestStudio {
    explicit TestApplication(const QStringList& names = {}, const Edit& edit = {})
        : TestStudio(names, edit, WithoutStudio())
        , app(std::make_unique<VexoVMAppDelegate>(store, desktop)) {}
    ~TestApplication() { QCoreApplication::processEvents(); }
    VMStudioViewModel& model() const override { return app->viewModel(); }
    void quit(Asker by = Asker::person) const {
        const auto asked = desktop.alerts.size();
        Platform::spawn(app->quitting().begin(by));
        // The question comes after a look at the drives.
        eventually([&] { return desktop.alerts.size() > asked || !status().isEmpty() || app->quitting().isOver(); });
    }
    bool quits() const {
        return eventually([&] { return app->quitting().isOver(); });
    }
    std::unique_ptr<VexoVMAppDelegate> app;
};
