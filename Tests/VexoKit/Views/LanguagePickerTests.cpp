/*
 * Tests the two ways to choose a language, the menu button and the combo box, and the mirroring of
 * a row. The fixture keeps two records: announced holds what vexoLanguageDidChange reports, told
 * what the menu's binding passes to its owner. Comparing them with the stored preference shows who
 * stored a language and in which order.
 */
#include "Tests/Platform/UI/Screen.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Views/VexoLanguagePicker.h"
#include <QComboBox>
#include <QMenu>

using namespace UI;

namespace {

struct LanguagePicker : testing::Test {
    Published<VexoLanguage> language{VexoLanguage::de};
    QList<VexoLanguage> told, announced;
    Platform::Subscription subscription =
        vexoLanguageDidChange.subscribe([this](VexoLanguage now) { announced.append(now); });

    LanguagePicker() {
        installVexoLook(VexoProductPalette::deepCobalt);
        VexoLanguage::setCurrent(VexoLanguage::de);
        // Setting German above may itself be announced, and the tests should count from zero.
        announced.clear();
    }
    Binding<VexoLanguage> binding() {
        return {language.get(), [this](VexoLanguage now) {
                    told.append(now);
                    VexoLanguage::setCurrent(now); // as the application's controller does
                    language = now;
                }};
    }
};

QMenu* openedMenu() { return qobject_cast<QMenu*>(QApplication::activePopupWidget()); }
QStringList checkedLines(QMenu* menu) {
    QStringList lines;
    for (auto* action : menu->actions())
        if (action->isChecked()) lines.append(action->text());
    return lines;
}

} // namespace

TEST_F(LanguagePicker, TheMenuTicksWhatIsStored) {
    Screen screen(Component([&] { return VexoLanguageMenuButton(binding()); }));
    screen.click("DE");
    auto* menu = openedMenu();
    ASSERT_TRUE(menu);
    EXPECT_EQ(checkedLines(menu), QStringList("Deutsch (German)"));
    EXPECT_EQ(menu->actions()[2]->text(), "English"); // the desktop's
    EXPECT_TRUE(menu->actions()[3]->isSeparator());
    EXPECT_EQ(menu->actions()[4]->text(), "العربية (Arabic)");
    // The lines from Arabic on have the indexes 4 to 38, which makes 35. Adding a language changes
    // this number.
    EXPECT_EQ(menu->actions().size(), 39);

    // The first line means following the system. The owner is told the resolved language, yet the
    // preference must remain "follow", so the menu opened next ticks this line and not the one
    // naming that language.
    menu->actions().first()->trigger();
    menu->close();
    screen.settle();
    EXPECT_EQ(told, QList{VexoLanguage::systemResolved()});
    EXPECT_TRUE(VexoLanguage::isFollowingSystem()) << "the owner's own setCurrent must not store a language";
    screen.click(VexoLanguage::systemResolved().shortCode());
    ASSERT_TRUE(openedMenu());
    EXPECT_EQ(checkedLines(openedMenu()), QStringList(openedMenu()->actions().first()->text()));
    openedMenu()->close();
}

TEST_F(LanguagePicker, ThePickerStoresAndAnnouncesBeforeItTellsItsOwner) {
    int announcedFirst = 0;
    Screen screen(Component([&] {
        return VexoLanguagePicker({language.get(),
                                   [&](VexoLanguage now) {
                                       // Notes how many announcements had been made when the owner
                                       // is told. After two key presses it must be 2; telling the
                                       // owner first would leave it at 1.
                                       announcedFirst = int(announced.size());
                                       language = now;
                                   }},
                                  {.showTitle = false});
    }));
    // The box is found by its German name, as the fixture sets German, although its title is
    // hidden.
    auto* box = screen.widget<QComboBox>("Sprache");
    ASSERT_TRUE(box);
    EXPECT_EQ(box->currentText(), "Deutsch (German)");
    EXPECT_GE(box->width(), 190);
    EXPECT_LE(box->width(), 260);
    box->setFocus();
    screen.key(Qt::Key_Down); // the desktop's
    screen.key(Qt::Key_Down); // by their English names, also after that one was chosen
    EXPECT_EQ(language.get(), VexoLanguage(VexoLanguage::ar));
    EXPECT_EQ(announcedFirst, 2);
    EXPECT_EQ(VexoLanguage::storedPreferenceCode(), "ar");
}

TEST_F(LanguagePicker, ReadingDirectionFollowsTheLanguage) {
    for (const VexoLanguage each : VexoLanguage::allCases()) {
        Screen screen(vexoContentLayoutDirection(Row(0, {Text("1").width(20), Text("2").width(20)}), each), {100, 20});
        // From left to right "1" starts left of "2", so the comparison is false; in a language
        // such as Arabic the row is mirrored and it is true.
        EXPECT_EQ(screen.find("1")->frame().x() > screen.find("2")->frame().x(), each.isRTL());
    }
}
