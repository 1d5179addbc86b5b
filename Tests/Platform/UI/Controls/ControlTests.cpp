/*
 * Drives the controls as a person would, by mouse, keys, clipboard and accessibility calls, and
 * checks what reaches the state behind them. Each test builds its views in a Screen and mostly
 * looks up the Qt widgets by name. State lives in Published values: a control shows the value it
 * is given and hands an entry to a setter, which decides what to store. When a test changes state
 * itself, it lets the screen settle before it looks at the widgets again.
 */
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Controls/Button.h"
#include "Platform/UI/Controls/Disclosure.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Picker.h"
#include "Platform/UI/Controls/Stepper.h"
#include "Platform/UI/Controls/TextField.h"
#include "Platform/UI/Controls/Toggle.h"
#include "Platform/UI/KeyList.h"
#include "Platform/UI/Scroll.h"
#include "Tests/Platform/UI/Screen.h"
#include <QAbstractButton>
#include <QAccessible>
#include <QClipboard>
#include <QComboBox>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <numeric>

using namespace UI;

// A binding that counts what people write, to show that nothing else does.
template<class T> struct Watched {
    Published<T> value;
    int writes = 0;
    explicit Watched(T value) : value(std::move(value)) {}
    Binding<T> binding() {
        // The value is read here, once, so a view needs a new binding on each build to show a
        // later one. The setter holds this: a Watched must stay where it is and outlive its
        // screen.
        return {value.get(), [this](T next) {
                    ++writes;
                    value = next;
                }};
    }
};

// Lets pending events run first, as one of them may open or close a menu. Null if no popup is
// active or the active one is no QMenu.
static QMenu* openedMenu() {
    QCoreApplication::processEvents();
    return qobject_cast<QMenu*>(QApplication::activePopupWidget());
}
// Compares the raw text of the action, so a title needs its ampersands doubled and its shortcut
// after a tab. Null if no line has it.
static QAction* line(QMenu* menu, const QString& title) {
    for (auto* action : menu->actions())
        if (action->text() == title) return action;
    return nullptr;
}

TEST(Controls, TheTabKeyPassesAListInOneStepAndTheArrowKeysGoFromRowToRow) {
    QList<int> machines(200);
    std::iota(machines.begin(), machines.end(), 0);
    Published<int> chosen{3};
    const auto row = [&](int machine) {
        return Button(QString::number(machine), [&chosen, machine] { chosen = machine; });
    };
    Screen screen(Column(
        4,
        {Button("Before", [] {}),
         Scroll(KeyList([&] { return keyText(*chosen); }, LazyColumn(4, machines, std::identity(), row))).height(200),
         Button("After", [] {})}));
    // Presses the keys in turn and tells the name of what has the focus then.
    const auto after = [&](std::initializer_list<Qt::Key> keys) {
        for (const auto key : keys) screen.key(key);
        return screen.root.focusWidget()->accessibleName();
    };
    // The first Tab reaches Before, the second enters the list at the chosen row, not at the top.
    EXPECT_EQ(after({Qt::Key_Tab, Qt::Key_Tab}), "3");
    EXPECT_EQ(after({Qt::Key_Tab}), "After");
    EXPECT_EQ(after({Qt::Key_Backtab}), "3");
    // From 3 to 4, to 5 and back to 4.
    EXPECT_EQ(after({Qt::Key_Down, Qt::Key_Down, Qt::Key_Up}), "4");
    EXPECT_EQ(after({Qt::Key_End}), "199") << "also where no row has been built yet";
    EXPECT_EQ(after({Qt::Key_Down}), "199");
    // Return presses row 198 and so chooses it; that is why Backtab comes back to it from After.
    EXPECT_EQ(after({Qt::Key_Up, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Backtab}), "198");
    EXPECT_EQ(*chosen, 198);
    EXPECT_EQ(after({Qt::Key_Home, Qt::Key_Backtab}), "Before");
}

TEST(Controls, ShowingAValueNeverWritesIt) {
    // Between the steps, outside the span, none of the choices.
    Watched<qint64> cores(7), memory(900);
    Watched<QString> system("beos"), name("a  b\nc");
    Watched<bool> on(true);
    const QList<Choice<QString>> choices{{"linux", "Linux"}, {"windows", "Windows"}};
    Screen screen(Component([&] {
        return Column(4, {Stepper("Cores", cores.binding(), {2, 64, 8}), Slider("Cores", cores.binding(), {2, 64, 8}),
                          Stepper("Memory", memory.binding(), {4, 64, 4}),
                          Slider("Memory", memory.binding(), {4, 64, 4}), PopUp("System", system.binding(), choices),
                          Segments("System", system.binding(), choices), TextField("Name", name.binding()),
                          TextArea("Notes", name.binding(), {2, 5}), Toggle("On", on.binding())});
    }));
    screen.root.resize(500, 500);
    screen.settle();
    EXPECT_EQ(cores.writes + memory.writes + system.writes + name.writes + on.writes, 0);
}

TEST(Controls, ALongSegmentGetsTheRoomThatOthersSpare) {
    Watched<int> tab(0);
    const QList<Choice<int>> tabs{{0, "A"}, {1, "Netzwerk und Freigaben"}, {2, "B"}};
    Screen screen(Column(4, {Segments("Tight", tab.binding(), tabs).width(270)}));
    const auto width = [&](const char* name) { return screen.widget(name)->width(); };
    // Equal shares of the 266 would be some 89 each. The long title must get more than 130 of it,
    // while the three together still fill the width.
    EXPECT_GT(width("Netzwerk und Freigaben"), 130);
    EXPECT_NEAR(width("A") + width("Netzwerk und Freigaben") + width("B"), 266, 4);
}

TEST(Controls, TakeWhatAScreenReaderEnters) {
    Watched<QString> system("linux"), name("a");
    Watched<bool> on(false);
    Watched<qint64> memory(4);
    Screen screen(Component([&] {
        return Column(4,
                      {Segments("System", system.binding(), QList<Choice<QString>>{{"linux", "L"}, {"windows", "W"}}),
                       TextField("Name", name.binding()), Toggle("On", on.binding()),
                       Slider("Memory", memory.binding(), {4, 64, 4})});
    }));
    // Asks for the same interface that a screen reader gets, so no mouse or key event is involved.
    const auto control = [&](const char* name) { return QAccessible::queryAccessibleInterface(screen.widget(name)); };
    for (const char* name : {"W", "On"})
        control(name)->actionInterface()->doAction(QAccessibleActionInterface::toggleAction());
    control("Name")->setText(QAccessible::Value, "box");
    EXPECT_EQ(control("Memory")->valueInterface()->currentValue().toDouble(), 4);
    control("Memory")->valueInterface()->setCurrentValue(16);
    screen.settle();
    EXPECT_EQ(*memory.value, 16);
    EXPECT_EQ(*system.value, "windows");
    EXPECT_EQ(*name.value, "box");
    EXPECT_TRUE(*on.value);
    // One write for each of the four entries: none may arrive twice.
    EXPECT_EQ(system.writes + name.writes + on.writes + memory.writes, 4);
}

TEST(Controls, SteppingStartsFromTheValueAndStaysInTheSpan) {
    Watched<qint64> value(12);
    Screen screen(Component([&] { return Stepper("Memory", value.binding(), {4, 20, 8}); }));
    auto* stepper = screen.widget("Memory");
    ASSERT_TRUE(stepper);
    stepper->setFocus();
    // Sets the value from outside, lets the control take it over, then presses one key.
    const auto after = [&](int key, int from) {
        value.value = from;
        screen.settle();
        screen.key(key);
        return value.value.get();
    };
    // The step counts from the value itself: 5 + 8 = 13. At the ends it is cut: 15 + 8 = 23
    // becomes 20, and 5 - 8 becomes 4.
    EXPECT_EQ(after(Qt::Key_Up, 5), 13);
    EXPECT_EQ(after(Qt::Key_Up, 15), 20);
    EXPECT_EQ(after(Qt::Key_Down, 5), 4);
    EXPECT_EQ(after(Qt::Key_Up, 100), 100) << "a value above the span must not fall when a person adds";
    // 100 - 8 = 92 would still lie above the span, so it goes to the upper end at once.
    EXPECT_EQ(after(Qt::Key_Down, 100), 20);
    // The upper half adds, the lower takes away.
    value.value = 12;
    screen.settle();
    const QRect place(stepper->mapTo(&screen.root, QPoint()), stepper->size());
    // Up from 12 by 8 to 20, and with the next click down to 12 again.
    screen.click(place.center() - QPointF(0, 5));
    EXPECT_EQ(value.value.get(), 20);
    screen.click(place.center() + QPointF(0, 6));
    EXPECT_EQ(value.value.get(), 12);
}

TEST(Controls, ASliderGoesWhereItIsPressedAndMirrors) {
    for (const bool mirrored : {false, true}) {
        Watched<qint64> value(0);
        Screen screen(Component([&] {
                          return Slider("Size", value.binding(), {0, 100, 10}).width(216);
                      }).mirrored(mirrored));
        auto* slider = screen.widget("Size");
        const QPointF left(slider->mapTo(&screen.root, QPoint()));
        // With 8 left free at each end, the 216 pixels leave 200 for the span. A press 62 along is
        // 31 of 100, which goes to the step at 30; mirrored, it counts from the right, 69, and
        // goes to 70.
        screen.click(left + QPointF(8 + 62, 10));
        EXPECT_EQ(value.value.get(), mirrored ? 70 : 30);
        slider->setFocus();
        screen.key(Qt::Key_Right);
        // The right arrow key moves the knob to the right, so in the mirrored slider it takes 10
        // away. End means the highest value either way.
        EXPECT_EQ(value.value.get(), mirrored ? 60 : 40);
        screen.key(Qt::Key_End);
        EXPECT_EQ(value.value.get(), 100);
    }
}

TEST(Controls, AButtonIsPressedByMouseKeyboardAndShortcut) {
    int pressed = 0, cancelled = 0;
    Published<bool> enabled{true};
    Screen screen(Component([&] {
        return Row(8, {Button("Start", [&] { ++pressed; }, {.shortcut = Qt::Key_Return}).disabled(!enabled.get()),
                       Button("Close", [&] { ++cancelled; }, {.role = Role::Cancel, .shortcut = Qt::Key_Escape})});
    }));
    screen.click("Start");
    EXPECT_EQ(pressed, 1);
    screen.widget("Start")->setFocus();
    screen.key(Qt::Key_Space);
    EXPECT_EQ(pressed, 2);
    // The Component reads this value, so the row is built again with the button disabled, and a
    // click on it must then do nothing.
    enabled = false;
    screen.settle();
    screen.click("Start");
    EXPECT_EQ(pressed, 2);
    EXPECT_EQ(cancelled, 0);
    enabled = true;
    screen.settle();
    screen.widget("Close")->setFocus();
    screen.key(Qt::Key_Return); // this button's, not that of the default action
    EXPECT_EQ(pressed, 2);
    EXPECT_EQ(cancelled, 1);
}

TEST(Controls, TheTabKeyReachesTheChosenSegmentInItsPlaceAndGoesOnWhereAButtonWas) {
    Published<int> tab{1};
    Published<bool> runs{false}, isBusy{false};
    const QList<Choice<int>> tabs{{0, "Compute"}, {1, "Disks"}, {2, "Network"}};
    Screen screen(Component([&] {
        // Two buttons lose the focus by their own action: Boot is replaced by a row of another
        // kind, Scan is disabled while it has the focus.
        return Column(4, {Button("First", [] {}), Segments("Tabs", tab, tabs),
                          runs.get() ? Row(4, {Text("Runs"), Button("Display", [] {})})
                                     : Column(4, {Button("Boot", [&] { runs = true; })}),
                          Button("Scan", [&] { isBusy = true; }).disabled(isBusy.get()), Button("Last", [] {})});
    }));
    const auto after = [&](int key) {
        screen.key(key);
        return screen.root.focusWidget()->accessibleName();
    };
    screen.widget("First")->setFocus();
    // Tab enters the segments at the chosen one, not at Compute, and the next Tab leaves the whole
    // group.
    EXPECT_EQ(after(Qt::Key_Tab), "Disks");
    EXPECT_EQ(after(Qt::Key_Tab), "Boot");
    // Boot is gone, and the focus rests on something without a name. If it moved on to a button, a
    // second press of the space bar would trigger that one unseen.
    EXPECT_EQ(after(Qt::Key_Space), "") << "no other button may take the next key press";
    // Tab goes on from the place where Boot was, to what now stands there, instead of starting
    // again at First.
    EXPECT_EQ(after(Qt::Key_Tab), "Display");
    EXPECT_EQ(after(Qt::Key_Tab), "Scan");
    EXPECT_EQ(after(Qt::Key_Space), "");
    EXPECT_EQ(after(Qt::Key_Tab), "Last");
}

TEST(Controls, TypingInAMenuMarksTheFirstLineThatBeginsSo) {
    const auto items = [] {
        return MenuItems{{.title = "Burner İzole Başlat", .action = [] {}},
                         {.title = "Klasörü Aç", .action = [] {}, .enabled = false},
                         {.title = "Çalışırken Klonla", .action = [] {}},
                         {.title = "Klonla", .action = [] {}},
                         {.title = "İptal", .action = [] {}}};
    };
    Screen screen(MenuButton("Machine", {}, items));
    // Opens the menu anew for each text, types it letter by letter and tells which line is marked,
    // or an empty string if none is.
    const auto marked = [&](const QString& typed) {
        screen.click("Machine");
        QMenu* menu = openedMenu();
        for (const QChar letter : typed) {
            // The key code is 0, so the menu has only the letter's text to go by.
            QKeyEvent press(QEvent::KeyPress, 0, Qt::NoModifier, letter);
            QCoreApplication::sendEvent(menu, &press);
        }
        const QString line = menu->activeAction() ? menu->activeAction()->text() : QString();
        menu->close();
        screen.settle();
        return line;
    };
    // Passes over the disabled "Klasörü Aç", and over "Çalışırken Klonla", where only the second
    // word begins so.
    EXPECT_EQ(marked("kl"), "Klonla");
    // Neither case nor the marks on a letter count: c finds Ç, and below, i finds İ.
    EXPECT_EQ(marked("cal"), "Çalışırken Klonla");
    EXPECT_EQ(marked("ip"), "İptal");
    // Letters from the middle of a title mark nothing.
    EXPECT_EQ(marked("lonla"), "");
}

TEST(Controls, AClickAnywhereOnAPaintedFieldStartsTyping) {
    Published<QString> query;
    Screen screen(
        Column(9, {Button("Other", [] {}),
                   FieldGround(Row(6, {Text("icon"), TextField("Filter", query).with(TextFieldStyle::Plain).width(100)})
                                   .padding(12)
                                   .background(Rounded(8).fill(Qt::black)))}));
    const QPointF corner = screen.find("icon")->frameInWindow().topLeft();
    // The padding is 12, so a point 8 up and to the left of the icon lies on the painted ground,
    // on neither the icon nor the text field.
    screen.click(corner - QPointF(8, 8));
    EXPECT_EQ(screen.root.focusWidget(), screen.widget("Filter"));
}

TEST(Controls, AToggleShowsWhatItsOwnerDecides) {
    Published<bool> on{false};
    int asked = 0;
    // This setter only counts and stores nothing.
    Screen screen(Component([&] { return Toggle("Kill switch", {on.get(), [&](bool) { ++asked; }}); }));
    screen.click("Kill switch"); // the owner refuses
    EXPECT_EQ(asked, 1);
    // A checkable Qt button flips itself when clicked; the toggle must nevertheless go on showing
    // its owner's value.
    EXPECT_FALSE(screen.widget<QAbstractButton>("Kill switch")->isChecked());
    on = true;
    screen.settle();
    EXPECT_TRUE(screen.widget<QAbstractButton>("Kill switch")->isChecked());
}

TEST(Controls, PickersChooseByMouseAndKeyboard) {
    Watched<QString> system("linux");
    const QList<Choice<QString>> choices{{"macos", "macOS"}, {"linux", "Linux"}, {}, {"windows", "Windows"}};
    Published<bool> shown{true};
    Screen screen(Component([&] {
        if (!shown.get()) return Text("Gone");
        // Both controls work on one value, so each must follow what the other writes.
        return Column(8,
                      {PopUp("System", system.binding(), choices),
                       Segments("Kind", system.binding(), QList<Choice<QString>>{{"linux", "L"}, {"windows", "W"}})});
    }));
    auto* box = screen.widget<QComboBox>("System");
    EXPECT_EQ(box->currentText(), "Linux");
    screen.click(QPointF(box->mapTo(&screen.root, QPoint(10, 10))));
    auto* menu = openedMenu();
    ASSERT_TRUE(menu);
    EXPECT_TRUE(line(menu, "Linux")->isChecked());
    // trigger() runs the action as a click would but leaves the menu open, hence the close().
    line(menu, "Windows")->trigger();
    menu->close();
    screen.settle();
    EXPECT_EQ(system.value.get(), "windows");
    box->setFocus();
    // Up from Windows must pass over the empty choice and land on Linux.
    screen.key(Qt::Key_Up);
    EXPECT_EQ(system.value.get(), "linux");
    screen.click("W");
    EXPECT_EQ(system.value.get(), "windows");
    screen.key(Qt::Key_Left); // the arrow keys go on from the chosen segment
    EXPECT_EQ(system.writes, 3);

    // Its view goes while the menu is open.
    screen.click(QPointF(box->mapTo(&screen.root, QPoint(10, 10))));
    ASSERT_TRUE(openedMenu());
    shown = false;
    screen.settle();
    EXPECT_FALSE(openedMenu());
}

TEST(Controls, MenusShowTheirItemsAndCloseWithTheirView) {
    Published<bool> shown{true};
    int deleted = 0;
    const auto items = [&]() -> MenuItems {
        return {
            {.title = "Start & stop", .action = [] {}, .shortcut = "Ctrl+R"},
            MenuDivider(),
            {.title = "More", .items = {{.title = "Delete", .action = [&] { ++deleted; }, .role = Role::Destructive}}}};
    };
    Screen screen(
        Component([&] { return shown.get() ? ContextMenu(MenuButton("Machine", {}, items), items) : Text("Gone"); }));
    screen.click("Machine");
    auto* menu = openedMenu();
    ASSERT_TRUE(menu);
    // In the text of a Qt action a single ampersand would underline the next letter, and a tab
    // sets off the shortcut.
    ASSERT_TRUE(line(menu, "Start && stop\tCtrl+R")) << "an ampersand is text, no mnemonic";
    line(line(menu, "More")->menu(), "Delete")->trigger();
    EXPECT_EQ(deleted, 1);
    // The menu is still open here, as trigger() hasn't closed it; it must go along with the view
    // that opened it.
    shown = false;
    screen.settle();
    EXPECT_FALSE(openedMenu());
    EXPECT_TRUE(screen.shows("Gone"));
}

// Whoever goes on by keyboard sees where they are.
TEST(Controls, TheFocusIsStillMarkedAfterAMenu) {
    Screen screen(Column(8, {MenuButton("Machine", {}, [] { return MenuItems{{.title = "Start"}}; })}));
    auto* button = screen.widget("Machine");
    // Compares by pixels, so the test needs no knowledge of how the focus is drawn.
    const auto picture = [&] {
        screen.settle();
        return screen.root.grab().toImage();
    };
    const QImage plain = picture();
    // Given as by the Tab key, since a focus mark may depend on the reason for which the focus
    // came.
    button->setFocus(Qt::TabFocusReason);
    const QImage marked = picture();
    EXPECT_NE(marked, plain);
    screen.click("Machine");
    ASSERT_TRUE(openedMenu());
    openedMenu()->close();
    // Qt gives the focus back after a popup with another reason than the Tab key, yet the mark
    // must be the same.
    EXPECT_EQ(picture(), marked);
}

TEST(Controls, TextFieldsKeepTheCaretAndSubmit) {
    Published<QString> name{"vm"};
    QString submitted;
    int fallback = 0;
    Screen screen(Component([&] {
        return Column(8, {TextField("Name", name, {.onSubmit = [&] { submitted = name.get(); }}),
                          TextField("Password", name, {.masked = true}),
                          Button("Create", [&] { ++fallback; }, {.shortcut = Qt::Key_Return})});
    }));
    auto* field = screen.widget<QLineEdit>("Name");
    field->setFocus();
    // Each letter goes to name and comes back with the next build of the view. If that set the
    // text anew, the caret would jump to the end after the first letter, and "my-" typed before
    // "vm" would end as "mvmy-".
    field->setCursorPosition(0);
    screen.type("my-");
    EXPECT_EQ(name.get(), "my-vm");
    EXPECT_EQ(field->cursorPosition(), 3);
    // The field's own onSubmit takes the key; the button that has Return as its shortcut mustn't
    // be pressed as well.
    screen.key(Qt::Key_Return);
    EXPECT_EQ(submitted, "my-vm");
    EXPECT_EQ(fallback, 0);
    // It is bound to the same name, so this shows that the text is masked and not merely absent.
    EXPECT_EQ(screen.widget<QLineEdit>("Password")->displayText().contains("vm"), false);
}

TEST(Controls, ATextAreaGrowsWithItsLines) {
    Published<QString> notes;
    Screen screen(Component([&] { return TextArea("Notes", notes, {2, 5}).width(200); }));
    auto* area = screen.widget<QPlainTextEdit>("Notes");
    // Sets the text from outside and measures after the layout has settled.
    const auto heightOf = [&](const QString& text) {
        notes = text;
        screen.settle();
        return area->height();
    };
    // The span {2, 5} bounds the visible lines: one line is as high as two, and eight are as high
    // as five.
    const int two = heightOf("one"), four = heightOf("1\n2\n3\n4"), five = heightOf("1\n2\n3\n4\n5");
    EXPECT_EQ(heightOf("one\ntwo"), two);
    EXPECT_GT(four, two);
    EXPECT_GT(five, four);
    EXPECT_EQ(heightOf("1\n2\n3\n4\n5\n6\n7\n8"), five);
    heightOf("1");
    area->setFocus();
    area->moveCursor(QTextCursor::End);
    // Four line breaks after "1" make five lines, just as many as fit. The text area must grow
    // before it would scroll to follow the caret, or the first line stays hidden.
    for (int i = 0; i < 4; ++i) screen.key(Qt::Key_Return, Qt::NoModifier, "\r");
    EXPECT_EQ(area->height(), five);
    EXPECT_EQ(area->verticalScrollBar()->value(), 0) << "nothing scrolls out of sight while all lines fit";
    EXPECT_GT(heightOf("words that are wrapped at the width of the field count as lines of their own, too"), two);
}

TEST(Controls, ATextAreaTakesWhateverAGuestHasPutOnTheClipboard) { // one endless word took minutes
    Published<QString> notes;
    Screen screen(TextArea("Notes", notes, {2, 5}).width(200));
    // 700,000 letters without a single place to wrap, and the binding must still receive all of
    // them.
    const QString word(700'000, u'D');
    QGuiApplication::clipboard()->setText(word);
    screen.widget<QPlainTextEdit>("Notes")->paste();
    EXPECT_TRUE(*notes == word);
}

TEST(Controls, TakeTheFontAndTheWidthThatAViewAsksFor) {
    Published<bool> on{true};
    Published<int> size{64};
    const QList<Choice<int>> sizes{{64, "64 GB"}, {128, "128 GB"}};
    Screen screen(Column(4, {Toggle("Caption", on).with(ControlSize::Small).font(TextStyle::Caption2),
                             Toggle("Own size", on).with(ControlSize::Small),
                             PopUp("Ceiling", size, sizes).with(ControlSize::Small).width(170),
                             PopUp("Free", size, sizes).with(ControlSize::Small)}));
    // The height expected of one line of text, rounded up to whole pixels.
    const auto lineHeight = [](double size) { return std::ceil(QFontMetricsF(Font{size}.resolved()).height()); };
    // The font that the view asks for wins over the one that the small size brings; the toggle
    // below, which asks for none, keeps that size's 11.5.
    EXPECT_EQ(screen.find("Caption")->frame().height(), lineHeight(10));
    EXPECT_EQ(screen.find("Own size")->frame().height(), lineHeight(11.5));
    // A given width is kept exactly, and without one the pop-up stays as narrow as its content
    // lets it.
    EXPECT_EQ(screen.widget("Ceiling")->width(), 170);
    EXPECT_LT(screen.widget("Free")->width(), 100);
}

TEST(Controls, APlaceholderStandsWhereTypingBegins) {
    Published<QString> notes;
    for (const bool mirrored : {false, true}) {
        Screen screen(TextArea("Notes", notes, {2, 5}).width(300).mirrored(mirrored), {300, 80});
        const QRect field = screen.widget("Notes")->geometry();
        // Cuts out the half where typing begins: in a field 300 wide, 10 to 140 from the left, or
        // 160 to 290 when mirrored. The margins leave out the frame, which would count as
        // something painted.
        const QImage half = screen.picture().copy(field.adjusted(mirrored ? 160 : 10, 6, mirrored ? -10 : -160, -6));
        // The text is empty, so a pixel that differs from the corner can only come from the
        // placeholder.
        bool isEmpty = true;
        for (int y = 0; y < half.height(); ++y)
            for (int x = 0; x < half.width(); ++x) isEmpty = isEmpty && half.pixel(x, y) == half.pixel(0, 0);
        EXPECT_FALSE(isEmpty) << (mirrored ? "mirrored" : "");
    }
}

TEST(Controls, ADisclosureBuildsItsContentOnlyWhileOpen) {
    Published<bool> open{false};
    int built = 0;
    Screen screen(Component([&] {
        return Disclosure(Text("Advanced"), open, [&] {
            // The content is given as a function, so a closed disclosure needn't call it, and this
            // counts whether it does.
            ++built;
            return Text("Inside");
        });
    }));
    EXPECT_EQ(built, 0);
    screen.click("Advanced");
    EXPECT_TRUE(screen.shows("Inside"));
    screen.click("Advanced");
    EXPECT_FALSE(screen.shows("Inside"));
}

// What changes is painted alone: it must come out as it does when all is painted.
TEST(Controls, PaintingAPartLeavesThePictureWhole) {
    Published<bool> on{true};
    Published<qint64> size{3};
    Screen screen(Component([&] {
        return Column(4, {Group({Toggle("Sound", on), Group({Slider("Size", size, {0, 10}), Button("Start", [] {})})})})
            .padding(200)
            .background(Ground({Fill::linear({"#204a80", "#0b1730"}, {0, 0}, {1, 1})}));
    }));
    const QImage whole = screen.picture();
    for (const QRect part : {QRect(0, 0, 40, 40), QRect(330, 250, 60, 30), QRect(340, 290, 90, 60)}) {
        // Paints just this rectangle, whereas the picture above was painted as a whole.
        const QImage alone = screen.root.grab(part).toImage();
        int furthest = 0; // a gradient may come out one shade darker or lighter
        for (int y = 0; y < part.height(); ++y)
            for (int x = 0; x < part.width(); ++x) {
                // A point of the part lies at the same offset from the part's corner in the whole,
                // as long as a pixel of the view is one pixel of the image.
                const QColor a = alone.pixelColor(x, y), b = whole.pixelColor(part.topLeft() + QPoint(x, y));
                furthest = std::max({furthest, std::abs(a.red() - b.red()), std::abs(a.green() - b.green()),
                                     std::abs(a.blue() - b.blue())});
            }
        EXPECT_LE(furthest, 1);
    }
}

TEST(Controls, AFieldKeepsWhatIsTypedWhileItsTooltipComesAndGoes) {
    Published<QString> name;
    // The tooltip is there for exactly one letter: it comes with "a" and goes with "ab", while the
    // person is typing.
    Screen screen([&] { return TextField("Name", name).tooltip(name->size() == 1 ? "Too short" : ""); });
    screen.type("Name", "a");
    EXPECT_EQ(screen.widget("Name")->toolTip(), "Too short");
    // Goes to whatever has the focus, so these letters would be lost if the change of tooltip had
    // replaced the field.
    screen.type("bc");
    EXPECT_EQ(*name, "abc");
    EXPECT_EQ(screen.widget("Name")->toolTip(), "");
}

TEST(Controls, AFieldDoesNotShowWhatItsSetterRefused) {
    Published<QString> port{"80"};
    const auto digits = [&] {
        return Binding<QString>(*port, [&](QString text) {
            // toInt() gives 0 for text that is no number, so such text is refused, and so are an
            // empty text and zero.
            if (text.toInt()) port = text;
        });
    };
    Screen screen([&] { return Column(4, {TextField("Line", digits()), TextArea("Area", digits(), {})}); });
    screen.widget("Line")->setFocus();
    screen.key(Qt::Key_End);
    screen.key(Qt::Key_Left);
    // The caret stands between 8 and 0. "8x0" is refused, "810" is taken, "81y0" is refused. The
    // caret must also survive a refusal: if it jumped to the end after the x, the 1 would make
    // "801".
    screen.type("x1y");
    EXPECT_EQ(screen.widget<QLineEdit>("Line")->text(), "810");
    screen.widget("Area")->setFocus();
    screen.type("z");
    EXPECT_EQ(screen.widget<QPlainTextEdit>("Area")->toPlainText(), "810");
}

TEST(Controls, AnActionThatIsATaskOutlivesItsButton) {
    Published<bool> shown{true};
    Platform::Wakeup go;
    QString said;
    // Gets all it needs as parameters, which a coroutine keeps in its frame. Captures would live
    // in the lambda object, which may be gone when the task goes on.
    const auto say = [](Platform::Wakeup& go, QString* said, QString word) -> QCoro::Task<> {
        co_await go;
        *said = word;
    };
    Screen screen([&] {
        return when(*shown, [&] {
            return Button("Say", [&] {
                // Takes the button off the screen while its own action has only just begun; the
                // task then waits for go without it.
                shown = false;
                return say(go, &said, "done");
            });
        });
    });
    screen.click("Say");
    // The button must be gone before the task is woken, otherwise the test would show nothing.
    ASSERT_FALSE(screen.shows("Say"));
    go.wake();
    EXPECT_TRUE(screen.waitFor([&] { return said == "done"; }));
}

// As a terminal copies a line: nobody sees the break, and a vault would never open again without it.
TEST(Controls, AFieldLeavesOutTheLineBreakBehindWhatIsPasted) {
    Published<QString> password;
    Screen screen(Component([&] { return TextField("Password", password, {.masked = true}); }));
    screen.widget("Password")->setFocus();
    for (const QString& copied : {"secret\n", "secret\r\n", "sec ret"}) {
        QGuiApplication::clipboard()->setText(copied);
        // Selects what the round before has left, so that each paste replaces it.
        screen.key(Qt::Key_A, Qt::ControlModifier);
        screen.key(Qt::Key_V, Qt::ControlModifier);
        // Both kinds of line break at the end go, while the space inside "sec ret" stays.
        EXPECT_EQ(*password, copied.trimmed());
        EXPECT_EQ(screen.widget<QLineEdit>("Password")->text(), copied.trimmed());
    }
}
