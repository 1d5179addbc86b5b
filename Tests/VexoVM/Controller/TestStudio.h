#pragma once
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoVM/Controller/Disks/VMStudioDisks.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Images/VMStudioImages.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Disks/DiskImages.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <gtest/gtest.h>

// A studio on folders of its own, with machines that have their files. The engines' reports are the test's.
struct TestStudio {
    using Edit = std::function<void(VMStore::PersistedState&)>;
    explicit TestStudio(const QStringList& names = {}, const Edit& edit = {}) {
        save(names, edit);
        studio = std::make_unique<VMStudioViewModel>(store, desktop);
        for (VMEngine* engine : studio->engines) engine->shutdownGrace = std::chrono::seconds(2); // for deaf guests
    }
    virtual ~TestStudio() {
        studio.reset();
        Platform::blockingPool().waitForDone(); // what still runs writes into the folder
    }
    virtual VMStudioViewModel& model() const { return *studio; }
    VMStudioViewModel* operator->() const { return &model(); }

    // As a person's request, to its end: the outcome if it was carried out. The news tell the rest.
    std::optional<Outcome> request(Operation operation) const {
        try {
            return await(model().requested(std::move(operation)));
        } catch (const std::exception&) {
            return {};
        }
    }
    bool passes(QCoro::Task<> guard) const {
        const auto guarded = [](QCoro::Task<> guard) -> Operation {
            co_await guard;
            co_return {};
        };
        return request(guarded(std::move(guard))).has_value();
    }

    QUuid id(int i = 0) const { return (*model().machines)[i].id; }
    VMMachineSpec machine(int i = 0) const { return (*model().machines)[i]; }
    void report(VMRunState state, int i = 0) const {
        model().runtimeController.onStatusChange(id(i), {.state = state});
    }
    QString status() const { return latest(model(), false).text; }
    QString error() const { return latest(model(), true).text; }
    static VMNews latest(const VMStudioViewModel& studio, bool isProblem) {
        VMNews latest;
        for (const VMNews& news : studio.news.all())
            if ((news.kind == VMNews::problem) == isProblem) latest = news;
        return latest;
    }
    void forgetNews() const {
        model().news.closeIf([](const VMNews& news) { return news.kind != VMNews::work; });
    }

    QTemporaryDir folder;
    VMStore store{folder.filePath("App")};
    ScriptedDesktop desktop;
    std::unique_ptr<VMStudioViewModel> studio;

protected:
    struct WithoutStudio {};
    TestStudio(const QStringList& names, const Edit& edit, WithoutStudio) { save(names, edit); }

private:
    void save(const QStringList& names, const Edit& edit) {
        VMStore::PersistedState state;
        state.settings.vmStorageRootPath = folder.filePath("VMs");
        state.settings.imagesCacheDirectory = folder.filePath("Images");
        state.settings.localDomainGatewayPort = 0; // a free one
        for (const QString& name : names) {
            VMMachineSpec request = VMMachineSpec::forGuest(VMGuestOS::linux);
            request.name = name;
            state.machines.append(
                VMManagerService::createMachine(request, state.settings.vmStorageRootPath,
                                                {.maxAllowedCPUCount = 8, .maxAllowedMemoryBytes = 8ull << 30}));
        }
        if (edit) edit(state);
        // Their disk may be a word: it wasn't cut off.
        for (VMMachineSpec& machine : state.machines) DiskAndAPFSSnapshotEngine::fitToCutOffDisks(machine);
        store.save(state);
    }
};
