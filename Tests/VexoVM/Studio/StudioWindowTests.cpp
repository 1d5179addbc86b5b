#include "Platform/Foundation/Enum.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/VexoVM/Controller/TestStudio.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoVM/Studio/MainVMStudioView.h"

namespace {

const QStringList names{"Ubuntu 24.04", "Debian 12 build server", "Fedora", "Windows 11 for the accounting department",
                        "FreeBSD 14", "Android", "macOS 15", "Alpine", "NAS"};

// One machine for each state, of every kind of guest.
void dress(VMStore::PersistedState& state) {
    using enum VMGuestOS;
    const VMGuestOS guests[] = {linux, linux, linux, windows, bsd, android, macOS, linux, other};
    for (int i = 0; i < state.machines.size(); ++i) {
        state.machines[i].guestOS = guests[i % 9];
        state.machines[i].distroLabel = facts(guests[i % 9]).displayName;
    }
    state.machines[0].tags = {"web", "staging"};
    state.machines[1].tags = {"continuous-integration"};
}

struct StudioWindow {
    StudioWindow(const QStringList& names, const std::function<void(VMStore::PersistedState&)>& edit = {},
                 QSize size = {1060, 680})
        : studio(names, edit)
        , screen((installVexoLook(VexoProductPalette::deepCobalt), MainVMStudioView(*studio.studio)), size) {}
    ~StudioWindow() { screen.root.dismantle(); }
    VMStudioViewModel* operator->() const { return studio.studio.get(); }

    QStringList menuOf(const QString& machine) {
        screen.click(machine, Qt::RightButton);
        QStringList titles;
        auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        if (!menu) return titles;
        for (const auto* action : menu->actions()) titles << (action->isSeparator() ? "-" : action->text());
        menu->close();
        screen.settle();
        return titles;
    }

    TestStudio studio;
    Screen screen;
};

} // namespace

// With VEXO_GALLERY=FOLDER the pictures are kept there, to be looked at.
TEST(StudioWindow, ShowsEveryStateInBothLanguagesWideAndNarrow) {
    const QString folder = qEnvironmentVariable("VEXO_GALLERY");
    StudioWindow window(names, dress);
    for (const auto state : Platform::allCases<VMRunState>())
        if (state != VMRunState::stopped) window.studio.report(state, int(state));
    for (const VexoLanguage language : {VexoLanguage::en, VexoLanguage::tr})
        for (const QSize size : {QSize(1060, 680), QSize(1600, 1000)}) {
            VexoLanguage::setCurrent(language);
            window.screen.root.resize(size);
            for (int i = 0; i < names.size(); ++i) {
                window->selectedMachineID = window.studio.id(i);
                window.screen.settle();
                // Its name has room beside its badges and buttons.
                EXPECT_TRUE(window.screen.shows(names[i]));
                const auto state = window->status(window.studio.id(i)).state;
                const QString label = language == VexoLanguage::en ? facts(state).labelEN : facts(state).labelTR;
                auto* pill = window.screen.find(label);
                ASSERT_TRUE(pill) << label.toStdString();
                EXPECT_LT(pill->frameInWindow().right(), size.width());
                if (!folder.isEmpty())
                    window.screen.picture(QString("%1/studio-%2-%3-%4.png")
                                              .arg(folder, language.rawValue())
                                              .arg(size.width())
                                              .arg(i));
            }
        }
    VexoLanguage::setCurrent(VexoLanguage::en);
}
