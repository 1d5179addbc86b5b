#pragma once
#include "Platform/Foundation/Enum.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoVM/Shell/VexoVMAppDelegate.h"

// The whole application, on folders of its own and on a desktop that follows a script.
struct TestApplication : TestStudio {
    explicit TestApplication(const QStringList& names = {},
                             const std::function<void(VMStore::PersistedState&)>& edit = {})
        : TestStudio(names, edit) {
        studio.reset(); // the application makes its own
        app = std::make_unique<VexoVMAppDelegate>(store, desktop);
    }
    ~TestApplication() { QCoreApplication::processEvents(); }
    VMStudioViewModel& model() const { return app->viewModel(); }
    void report(VMRunState state, int i = 0) const {
        model().runtimeController.onStatusChange((*model().machines)[i].id, {.state = state});
    }
    QString status() const { return latest(model(), false).text; }
    QString error() const { return latest(model(), true).text; }
    void quit(Asker by = Asker::person) const {
        const auto asked = desktop.alerts.size();
        Platform::spawn(app->quit(by));
        // The question comes after a look at the drives.
        eventually([&] { return desktop.alerts.size() > asked || !status().isEmpty() || app->hasQuit(); }, 2);
    }
    bool quits() const {
        return eventually([&] { return app->hasQuit(); });
    }
    std::unique_ptr<VexoVMAppDelegate> app;
};
