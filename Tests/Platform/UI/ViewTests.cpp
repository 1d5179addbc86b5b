/*
 * Checks how a tree of views becomes widgets on a Screen and stays right as Published values
 * change: what is rebuilt, what keeps its state, focus and place, what a screen reader is told,
 * and how text is laid out and painted. Components read such values while they are built, and a
 * later assignment rebuilds those that read it; settle() or waitFor() gives that time to happen
 * before a test looks. Values captured by reference are declared before the Screen, so they
 * outlive its views.
 */
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Layout.h"
#include "Platform/UI/Scroll.h"
#include "Tests/Platform/UI/Screen.h"
#include <QAccessible>
#include <QCoroTimer>
#include <QLineEdit>
#include <QMimeData>
#include <QTextEdit>

using namespace UI;

namespace {

// A control made the way Element.h says.
struct FieldNode : NodeOf<class FieldElement> {
    QString name;
};
class FieldElement : public ElementOf<FieldNode> {
    // The widget is made on the first update, when there is no earlier node, and later ones change
    // only its name. That lets typed text, selection and focus outlast a rebuild.
    void update(const FieldNode* before) override {
        if (!before) setWidget(new QLineEdit);
        widget()->setAccessibleName(node().name);
    }
    Size fit(Proposal offer) override { return {offer.width.value_or(100), 24}; }
    void paint(QPainter& painter) override { paintWidget(painter); }
};
// The name also serves the tests to find the control, as it becomes the accessible name of the
// widget.
View field(const QString& name) {
    return make<FieldNode>([&](FieldNode& n) { n.name = name; });
}

TEST(View, ComponentsRebuildAloneAndKeepTheirState) {
    Published<int> count{0}, unread{0};
    const auto view = Column(6, {
                                    Component([&] { return Text(QString("%1 ON").arg(count.get())); }),
                                    Component([](Published<bool>& open) {
                                        // The component is handed its own state by reference, so
                                        // the press handler changes the very value that the next
                                        // build reads.
                                        return Column(2, {Text("Details").onPress([&open] { open = !open.get(); }),
                                                          when(open.get(), [] { return Text("More"); })});
                                    }),
                                });
    Screen screen(view);
    EXPECT_FALSE(screen.shows("More"));
    screen.click("Details");
    EXPECT_TRUE(screen.shows("More"));
    const auto builds = ComponentElement::builds;
    // No component reads this value, so a thousand changes to it must not build anything.
    for (int i = 1; i <= 1000; ++i) unread = i;
    screen.settle();
    EXPECT_EQ(ComponentElement::builds, builds);
    // Only the first component reads count, hence exactly one build; the second is left alone and
    // stays open.
    count = 3;
    screen.settle();
    EXPECT_EQ(ComponentElement::builds, builds + 1);
    EXPECT_TRUE(screen.shows("3 ON"));
    EXPECT_TRUE(screen.shows("More"));
}

TEST(View, AClosedWindowCostsNothingAndCatchesUp) {
    Published<int> lines{0};
    Screen screen([&] { return Text(QString("%1 lines").arg(lines.get())); });
    screen.root.hide();
    const auto builds = ComponentElement::builds;
    for (int i = 1; i <= 10; ++i) {
        lines = i;
        screen.settle();
    }
    EXPECT_EQ(ComponentElement::builds, builds);
    screen.root.show();
    // Read without settle(): showing the window has to catch up at once.
    EXPECT_EQ(screen.text(), "10 lines");
}

// State that needs a value to begin with, so a component can't make it by default and is given a
// function that does.
struct Draft {
    explicit Draft(int cores) : cores(cores) {}
    Published<int> cores;
};
TEST(View, StateIsMadeWhenItsViewAppears) {
    Published<int> machine{2};
    Screen screen([&] {
        // This function runs when the key is new, not on each build. With key 2 the draft starts
        // at 2 and a press makes it 4; key 3 brings a draft that starts at 3, and the 4 is gone.
        return Column(4, {Component([cores = machine.get()] { return std::make_unique<Draft>(cores); },
                                    [](Draft& draft) {
                                        return Text(QString("%1 cores").arg(draft.cores.get())).onPress([&draft] {
                                            draft.cores = draft.cores.get() * 2;
                                        });
                                    })
                              .key(QString::number(machine.get()))});
    });
    screen.click("2 cores");
    EXPECT_EQ(screen.text(), "4 cores");
    machine = 3; // another key: another draft
    screen.settle();
    EXPECT_EQ(screen.text(), "3 cores");
}

TEST(View, RowsKeepCaretAndFocusWhenTheyMove) {
    Published<QStringList> names{{"a", "b", "c"}};
    Screen screen(Component([&] {
        return Column(4, each(
                             names.get(), [](const QString& name) { return name; },
                             [](const QString& name) { return field(name); }));
    }));
    auto* b = screen.widget<QLineEdit>("b");
    b->setFocus();
    screen.type("Debian");
    b->setCursorPosition(2);
    // Selects three characters from index 1, so "ebi" of "Debian", which a control made anew would
    // have lost along with the text.
    b->setSelection(1, 3);
    names = {"new", "c", "b"};
    screen.settle();
    EXPECT_EQ(screen.widget<QLineEdit>("b"), b);
    EXPECT_EQ(screen.root.focusWidget(), b);
    EXPECT_EQ(b->selectedText(), "ebi");
    EXPECT_EQ(screen.widget<QLineEdit>("a"), nullptr);
    // The Tab key follows the new order.
    screen.widget<QLineEdit>("new")->setFocus();
    // The control "new" was made last but stands first, so the step to "c" shows that the order
    // comes from the rows and not from when their controls were made.
    screen.key(Qt::Key_Tab);
    EXPECT_EQ(screen.root.focusWidget(), screen.widget<QLineEdit>("c"));
}

TEST(View, AControlMayRemoveItselfWhileItIsClicked) {
    for (const bool nested : {false, true}) {
        Published<bool> there{true};
        int clicks = 0;
        Screen screen(Component([&] {
            return when(there.get(), [&] {
                return Row(4, {Text("Remove"), Text("me").onPress([] {})}).onPress([&, text = QString("still here")] {
                    there = false;
                    // Such as a file dialog would do.
                    if (nested) {
                        // Runs what the change has set off, deletion included, while this handler
                        // is still on the stack. Deferred deletions are sent by hand, since
                        // processEvents() may leave them to an outer event loop.
                        QCoreApplication::processEvents();
                        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
                    }
                    // The text has 10 characters and lives in the handler itself, so it can be
                    // read here only if the handler outlasts the view it removed.
                    clicks += text.size() == 10;
                });
            });
        }));
        screen.click("Remove");
        EXPECT_EQ(clicks, 1);
        EXPECT_FALSE(screen.shows("Remove"));
    }
}

TEST(View, PaintsAndClicksInTheOrderOfTheTree) {
    Published<bool> more{false};
    QString clicked;
    Screen screen(Layers({
                      Component([&] {
                          // The late rectangle gets its place from the tree: over the field and
                          // under the red square, though it is made after both.
                          return Layers({field("field").fillBoth(), when(more.get(), [&] {
                                             return Rectangle().fill(Qt::blue).onPress([&] { clicked = "late"; });
                                         })});
                      }),
                      Rectangle().fill(Qt::red).size(40, 40).onPress([&] { clicked = "top"; }),
                  }),
                  {100, 100});
    more = true; // comes later, and stands behind all the same
    screen.settle();
    const auto picture = screen.picture();
    // The red square is 40 wide in the middle of 100, from 30 to 70, so 50 hits it and 10 hits the
    // blue one.
    EXPECT_EQ(picture.pixelColor(50, 50), QColor(Qt::red));
    EXPECT_EQ(picture.pixelColor(10, 10), QColor(Qt::blue));
    screen.click(QPointF(50, 50));
    EXPECT_EQ(clicked, "top");
    screen.click(QPointF(10, 10));
    EXPECT_EQ(clicked, "late");
}

// Looks for the stop request about every millisecond and then sets the flag. The token is taken by
// value, as the coroutine outlives the call; the flag is a bare pointer, so it has to live until
// the coroutine has written to it.
static QCoro::Task<> untilStopped(std::stop_token stop, bool* ended) {
    while (!stop.stop_requested()) co_await QCoro::sleepFor(std::chrono::milliseconds(1));
    *ended = true;
}

TEST(View, TellsOfItsLife) {
    Published<bool> there{true};
    Published<int> value{1};
    QStringList log;
    bool ended = false;
    Screen screen(Component([&] {
        return when(there.get(), [&] {
            return Text("Machine")
                .onAppear([&] { log << "appeared"; })
                .onDisappear([&] { log << "disappeared"; })
                .onChange(value.get(), [&](int now) { log << QString::number(now); })
                .task([&](std::stop_token stop) { return untilStopped(stop, &ended); });
        });
    }));
    value = 2;
    screen.settle();
    // The change to 2 must not end the task of a view that stays.
    EXPECT_FALSE(ended);
    there = false;
    screen.settle();
    // Stopping is a request that the task sees a little later. Waiting for it also keeps the flag
    // alive until it is written.
    EXPECT_TRUE(screen.waitFor([&] { return ended; }));
    // The value 1 isn't in the log: onChange tells of changes, not of the value at the start.
    EXPECT_EQ(log, QStringList({"appeared", "2", "disappeared"}));
}

TEST(View, ChangesTheLanguageEverywhere) {
    const auto greeting = [] { return Text(language().get().language() == QLocale::Turkish ? "Merhaba" : "Hello"); };
    Screen screen(Column(
        4, {Component([=] { return greeting(); }), Component([=] { return Component([=] { return greeting(); }); })}));
    language() = QLocale(QLocale::Turkish);
    screen.settle();
    EXPECT_EQ(screen.text(), "Merhaba Merhaba");
    // The language is shared by the whole process, so it is put back for the tests that come
    // after.
    language() = QLocale(QLocale::English);
}

// Goes down the tree depth first and lists the names a reader would meet, buttons in brackets. An
// interface without a name adds nothing itself, but its children are still visited.
QStringList spoken(QAccessibleInterface* interface) {
    QStringList names;
    if (const auto name = interface->text(QAccessible::Name); !name.isEmpty())
        names << (interface->role() == QAccessible::Button ? "[" + name + "]" : name);
    for (int i = 0; i < interface->childCount(); ++i) names << spoken(interface->child(i));
    return names;
}
TEST(View, SpeaksToAScreenReader) {
    Published<int> pressed{0};
    Screen screen(Column(4, {
                                Text("Machines"),
                                Row(4, {Text("Debian"), Text("Start").onPress([&] { pressed = pressed.get() + 1; })}),
                                Circle().onPress([] {}).tooltip("Delete"),
                                FirstThatFits({Row(4, {Text("4 GB"), Text("#web")}), Text("4 GB")}).onPress([] {}),
                                Component([&] { return Text(QString("%1 started").arg(pressed.get())); }),
                            }));
    auto* interface = QAccessible::queryAccessibleInterface(&screen.root);
    // The circle has no text and is called by its tooltip. Texts inside a view that can be pressed
    // become the name of one button, and of the two alternatives only the one on show is told.
    EXPECT_EQ(spoken(interface),
              QStringList({"Machines", "Debian", "[Start]", "[Delete]", "[4 GB #web]", "0 started"}));
    // Rows add no level of their own, so child 2 is Start, after Machines and Debian.
    interface->child(2)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_TRUE(screen.waitFor([&] { return pressed.get() == 1; }));
    EXPECT_EQ(spoken(interface).last().toStdString(), "1 started");
}

// Newer Qt does so for each widget that gets a parent.
struct EarlyReader : QObject {
    bool eventFilter(QObject* target, QEvent* event) override {
        // The widget may be only half made at this point. Qt keeps one interface for each object,
        // so a wrong answer given here could stay.
        if (event->type() == QEvent::ParentChange) QAccessible::queryAccessibleInterface(target);
        return false;
    }
};
TEST(View, SpeaksAlsoToAScreenReaderThatAsksWhileItIsMade) {
    EarlyReader reader;
    qApp->installEventFilter(&reader);
    Published<bool> shown{true};
    Screen screen(Scroll(Text("Debian")).sheet(shown, [] { return Scroll(Text("New machine")); }));
    EXPECT_EQ(spoken(QAccessible::queryAccessibleInterface(&screen.root)), QStringList{"Debian"});
    EXPECT_EQ(spoken(QAccessible::queryAccessibleInterface(&screen.front())), QStringList{"New machine"});
}

TEST(View, WhatTwoWindowsTellIsSaidOnlyByTheOneInFront) {
    Published<QString> sent, saved;
    const auto told = [](const QString& text) { return Text(text).accessible({}, {}, QAccessible::Notification); };
    Screen studio(Component([&] { return Column(4, {told(*sent), told(*saved)}); }));
    // Opened last, so it is the one in front. Both windows show the first message, which is said
    // here alone; the second is shown only by the studio, which therefore says it from behind.
    Screen console(Component([&] { return told(*sent); }));
    sent = "Sending files";
    saved = "Snapshot saved";
    EXPECT_TRUE(console.waitFor([&] { return console.widget("Sending files"); }));
    EXPECT_TRUE(studio.waitFor([&] { return studio.widget("Snapshot saved"); }));
    EXPECT_FALSE(studio.widget("Sending files"));
}

TEST(View, WhatHasGoneSaysNothingToAScreenReader) {
    Published<bool> shown{true};
    Screen screen(Column(4, {Text("Machines"), Component([&] { return *shown ? Scroll(Text("Debian")) : View(); })}));
    auto* window = QAccessible::queryAccessibleInterface(&screen.root);
    auto* list = window->child(1);
    // Tells whether the widget still exists. Once it is deleted, its interface goes too, so the
    // check below asks the list only while the widget lives.
    const QPointer<QObject> widget = list->object();
    EXPECT_EQ(spoken(list), QStringList{"Debian"});
    shown = false;
    screen.root.settle(); // its widget is deleted in a later turn
    EXPECT_TRUE(!widget || spoken(list).isEmpty());
    screen.root.dismantle();
    EXPECT_EQ(spoken(window), QStringList());
}

TEST(View, WhatIsDescribedKeepsItsContentForAScreenReader) {
    const QString help =
        "Runs <fstrim> in the guest, so that the host's file gives back what the guest no longer needs";
    Screen screen(Column(
        4, {Text("64 GB").tooltip("Of which 12 GB are in use"),
            Text("Disks").accessible("Disks of this machine", {}, QAccessible::Heading),
            Row(4, {Text("Debian"), Text("Start").onPress([] {}), Text("Stop").onPress([] {})}).accessible("Power"),
            Text("Trim").onPress([] {}).tooltip(help)}));
    auto* interface = QAccessible::queryAccessibleInterface(&screen.root);
    EXPECT_EQ(spoken(interface),
              QStringList({"64 GB", "Disks of this machine", "Power", "Debian", "[Start]", "[Stop]", "[Trim]"}));
    // A text keeps its own name, and the tooltip becomes its description. What is inside a named
    // group follows it as further children of the window: Power is 2, Debian 3, and Trim comes to
    // 6.
    EXPECT_EQ(interface->child(0)->text(QAccessible::Description), "Of which 12 GB are in use");
    EXPECT_EQ(interface->child(1)->role(), QAccessible::Heading);
    EXPECT_EQ(interface->child(2)->role(), QAccessible::Grouping);
    EXPECT_EQ(interface->child(6)->text(QAccessible::Description), help);
}

TEST(View, TakesDropsKeysAndFocus) {
    Published<bool> focused{true}, over{false};
    QStringList log;
    Screen screen([&] {
        return Column(4,
                      {
                          field("name").focus(focused),
                          Text(over.get() ? "Let go" : "Drop a disk here")
                              .onDrop([&](const QStringList& files) { log << QFileInfo(files.first()).fileName(); },
                                      [&](bool hovers) { over = hovers; }),
                          Text("Open").onPress([&] { log << "pressed"; }),
                      })
            .shortcut(QKeySequence("Ctrl+Return"), [&] { log << "sent"; })
            .shortcut(Qt::Key_Down, [&] { log << "next"; });
    });
    EXPECT_EQ(screen.root.focusWidget(), screen.widget("name"));
    screen.key(Qt::Key_Down); // a field leaves it to the list below
    // The drop target is passed over, so the focus lands on Open, which the space key then
    // presses. The field reports the loss back into the value it was given.
    screen.key(Qt::Key_Tab);
    EXPECT_FALSE(focused.get());
    screen.key(Qt::Key_Space);
    screen.key(Qt::Key_Return, Qt::ControlModifier);

    QMimeData disk, text;
    disk.setUrls({QUrl::fromLocalFile("/tmp/disk.iso")});
    text.setText("disk");
    auto* target = screen.root.childAt(screen.find("Drop a disk here")->frameInWindow().center().toPoint());
    // Plain text comes first and must be refused without changing the label; a file is taken and
    // changes it.
    for (const auto* data : {&text, &disk}) {
        QDragEnterEvent enter({1, 1}, Qt::CopyAction, data, Qt::LeftButton, Qt::NoModifier);
        enter.ignore();
        QCoreApplication::sendEvent(target, &enter);
        screen.settle();
        EXPECT_EQ(enter.isAccepted(), data == &disk);
        EXPECT_EQ(screen.shows("Let go"), data == &disk);
    }
    // Dropping has to end the hovering as well, or the label would go on saying "Let go".
    QDropEvent drop({1, 1}, Qt::CopyAction, &disk, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(target, &drop);
    screen.settle();
    EXPECT_TRUE(screen.shows("Drop a disk here"));
    EXPECT_EQ(log, QStringList({"next", "pressed", "sent", "disk.iso"}));
}

struct TextCase {
    const char* name;
    View view;
    double width;
    int lines;
};
TEST(Text, BreaksCutsAndShrinks) {
    const QString words = "Rotating runtime logs of this application";
    const std::vector<TextCase> cases{
        {"breaks", Text(words), 120, 3},
        {"cuts at its limit", Text(words).lineLimit(2), 120, 2},
        {"shrinks before it cuts", Text("Rotating logs").lineLimit(1).shrinking(0.5), 70, 1},
        {"keeps its own lines", Text("one\ntwo"), 120, 2},
        {"shows markup as it stands", Text("<b>&amp;</b>"), 120, 1},
    };
    for (const auto& c : cases) {
        Screen screen(c.view.width(c.width), {300, 200});
        auto* element = screen.find(screen.text());
        ASSERT_NE(element, nullptr);
        EXPECT_LE(element->frame().width(), c.width) << c.name;
        // One line is rounded up and so is the quotient, so fractions don't add a line: a height
        // of 16.4 counts as 17, and three lines take 49.2 / 17 = 2.9, which makes 3.
        const double line = std::ceil(QFontMetricsF(Font{}.resolved()).height());
        EXPECT_EQ(std::ceil(element->frame().height() / line), c.lines) << c.name;
    }
}

TEST(Text, ASelectableWordLongerThanItsLineGoesOnBelow) {
    // Sixty wide letters without a place to break don't fit into 120, so the word has to be broken
    // inside.
    const QString key(60, u'm');
    Screen screen(SelectableText(key).width(120), {300, 300});
    const auto* shown = screen.root.findChild<QTextEdit*>();
    ASSERT_NE(shown, nullptr);
    QTextCursor end(shown->document());
    end.movePosition(QTextCursor::End);
    EXPECT_GT(shown->cursorRect(end).top(), 0);
    EXPECT_TRUE(shown->rect().contains(shown->cursorRect(end).center()));
    EXPECT_EQ(shown->toPlainText(), key); // it is copied in one piece
}

TEST(Text, ShowsWhatIsTypedInTheFixedFontInPlaceOfItsMarks) {
    // Gives the width along with the text, since it tells the font: iiii is narrow in a
    // proportional font and wide in the fixed one.
    const auto shown = [](const View& text) {
        Screen screen(text, {300, 100});
        return std::pair(screen.text(), screen.find(screen.text())->frame().width());
    };
    EXPECT_EQ(shown(Text("`iiii`")), shown(Text("iiii").monospaced()));
    EXPECT_EQ(shown(Text("Trim (`fstrim`, `sync`)")).first, "Trim (fstrim, sync)");
    for (const char* asTyped : {"Use `foo' or `bar'", "It can run:\n\necho `date`"})
        EXPECT_EQ(shown(Text(asTyped)).first, asTyped);
    EXPECT_EQ(shown(Text("echo `date`").monospaced()).first, "echo `date`");
}

// Counters don't tremble: whatever the digits, the text is as wide, and what follows stands where it stood.
TEST(Text, EachLineReadsInItsOwnDirection) {
    // In a mirrored view, one text of two lines has to look just like two texts below each other,
    // so neither line may take its direction from the other.
    const auto picture = [](const View& view) { return Screen(view.mirrored(true), {300, 100}).root.grab().toImage(); };
    const QString path = "/etc/passwd", arabic = QString::fromUtf8("ألغِه إن لم تكن أنت من طلبه."), code = "`ls` ";
    EXPECT_TRUE(picture(Text(path + '\n' + arabic)) == picture(Column(0, Leading, {Text(path), Text(arabic)})));
    EXPECT_TRUE(picture(Text(arabic + '\n' + code + path)) ==
                picture(Column(0, Leading, {Text(arabic), Text(code + path)})));
}

TEST(Text, DigitsOfEqualWidthKeepTheTextInPlace) {
    const auto width = [](const char* text) {
        Screen screen(Text(text).monospacedDigits(), {300, 100});
        return screen.find(text)->frame().width();
    };
    EXPECT_EQ(width("11 GB"), width("88 GB"));
    EXPECT_EQ(width("1.81 GB"), width("8.18 GB"));
}

// Else whatever the pointer passes over keeps a line around it.
TEST(Painting, APartThatIsPaintedAgainLeavesNoEdgesAtFractionalScales) {
    // The fill is translucent, so a pixel painted twice would come out lighter.
    Screen screen(Rectangle().fill(faded(Qt::white, 0.3)).background(Ground({QColor(Qt::darkBlue)})), {120, 120});
    QWidget& window = screen.root;
    for (const double ratio : {1.25, 1.5}) {
        QImage whole(window.size() * ratio, QImage::Format_RGB32);
        whole.setDevicePixelRatio(ratio);
        window.render(&whole, {}, {}, QWidget::DrawChildren);
        QImage again = whole.copy();
        // Its edges fall inside device pixels: 11 * 1.25 = 13.75 and 11 * 1.5 = 16.5.
        const QRect part(11, 13, 50, 50);
        window.render(&again, part.topLeft(), part, QWidget::DrawChildren);
        EXPECT_TRUE(again == whole) << ratio;
    }
}

// The window may have to show itself again before the new text has its place, as when a menu closes above it.
TEST(Painting, ALongerTextLeavesNothingBesideItsNewPlace) {
    // The spacer pushes the text to the right end, so a longer one begins further left and the old
    // place has to be painted over.
    const auto atEnd = [](const QString& text) { return Row(0, {Spacer(), Text(text).padding(100, 0)}); };
    Screen screen(atEnd("All"), {300, 40});
    screen.root.setView(atEnd("All of them"));
    screen.root.repaint();
    screen.settle();
    // Takes what the screen really holds, leftovers included, to compare it with a fresh picture
    // of the window.
    const QPixmap seen = screen.root.screen()->grabWindow(screen.root.winId());
    EXPECT_TRUE(seen.toImage().convertToFormat(QImage::Format_RGB32) ==
                screen.root.grab().toImage().convertToFormat(QImage::Format_RGB32));
}

} // namespace
