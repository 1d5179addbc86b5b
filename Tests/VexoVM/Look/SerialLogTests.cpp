/*
 * Hands a serial log view one text after another and checks what it then shows, where it is
 * scrolled and what is selected. The argument of show(text) is the whole log as it stands, not an
 * addition, so old text can go at the start while new text comes or changes at the end. show()
 * without an argument is the widget's own and puts it on the screen. The views are low, so a few
 * lines already make them scroll.
 */
#include "VexoVM/Look/SerialLogView.h"
#include <QScrollBar>
#include <QTextBlock>
#include <gtest/gtest.h>

using namespace Qt::StringLiterals;

static QString lines(int from, int to) {
    QString text;
    for (int i = from; i < to; ++i) text += u"line %1\n"_s.arg(i);
    return text;
}

TEST(SerialLog, keepsWhatOneReadsAndHasSelectedWhileTextComesAndGoes) {
    SerialLogView view;
    view.resize(800, 112);
    view.show();
    view.show(lines(0, 3000));
    EXPECT_EQ(view.verticalScrollBar()->value(), view.verticalScrollBar()->maximum());
    EXPECT_FALSE(view.textCursor().hasSelection());
    view.verticalScrollBar()->setValue(2000);
    QTextCursor cursor = view.document()->find(u"line 2003"_s);
    view.setTextCursor(cursor);
    const auto firstLine = [&] { return view.cursorForPosition({20, 12}).block().text(); };
    const QString first = firstLine();

    for (int i = 1; i <= 20; ++i) view.show(lines(50 * i, 3000 + 70 * i)); // the oldest text goes
    QCoreApplication::processEvents();
    EXPECT_EQ(firstLine(), first);
    EXPECT_EQ(view.textCursor().selectedText(), u"line 2003"_s);
    EXPECT_EQ(view.toPlainText() + u'\n', lines(1000, 4400));

    view.selectAll();
    const QString selected = view.textCursor().selectedText();
    view.show(lines(1000, 4500));
    EXPECT_EQ(view.textCursor().selectedText(), selected); // what comes after a selection isn't in it
    view.show(QString());
    EXPECT_TRUE(view.toPlainText().isEmpty());
    view.show(lines(7, 9));
    EXPECT_EQ(view.toPlainText() + u'\n', lines(7, 9));
}

TEST(SerialLog, staysWhereItIsWhileAProgramCountsWithBackspaces) {
    SerialLogView view;
    view.resize(800, 112);
    view.show();
    QString log = lines(0, 3000) + u"Writing inode tables:  9/20"_s;
    view.show(log);
    view.verticalScrollBar()->setValue(2000);
    view.setTextCursor(view.document()->find(u"line 2003"_s));
    const int top = view.verticalScrollBar()->value();
    // " 9/20" with its blank is five characters, so five backspaces leave "Writing inode tables:
    // ", and "10/20" is just as long.
    for (const QString& next : {u"\b\b\b\b\b"_s, u"10/20"_s, u"\b\b\b\b\bdone\n"_s}) {
        view.show(log += next);
        EXPECT_EQ(view.verticalScrollBar()->value(), top);
        EXPECT_EQ(view.textCursor().selectedText(), u"line 2003"_s);
        EXPECT_EQ(view.toPlainText(), SerialLogView::readable(log));
    }
    view.show(log.mid(log.indexOf(u"line 50\n"_s)) + u"3\b2"_s); // the start goes, and the end changes
    EXPECT_EQ(view.toPlainText(), lines(50, 3000) + u"Writing inode tables: done\n2"_s);
    EXPECT_EQ(view.textCursor().selectedText(), u"line 2003"_s);

    // Also in a line that was too long to stay whole.
    const QString longLine(5000, u'x');
    view.show(longLine + u"\n"_s + longLine + u"99%"_s);
    view.show(longLine + u"\n"_s + longLine + u"9"_s);
    view.show(longLine + u"\n"_s + longLine + u"100%"_s);
    // A long line is cut into several blocks, so breaks are removed before comparing. Six blocks
    // for two such lines mean that going from 99% to 9 to 100% left no piece behind.
    EXPECT_EQ(view.toPlainText().remove(u'\n'), longLine + longLine + u"100%"_s);
    EXPECT_EQ(view.document()->blockCount(), 6);
}

TEST(SerialLog, showsTheLatestLinesUntilSomebodyScrollsUp) {
    SerialLogView view;
    view.show(lines(0, 50)); // before it has its size
    view.resize(800, 112);
    view.show();
    const auto* bar = view.verticalScrollBar();
    const auto isAtEnd = [&] {
        QCoreApplication::processEvents();
        // Without a maximum above 0, a view with nothing to scroll would pass too.
        return bar->maximum() > 0 && bar->value() == bar->maximum();
    };
    EXPECT_TRUE(isAtEnd());
    view.show(lines(0, 500));
    EXPECT_TRUE(isAtEnd());
    view.show(lines(400, 900));
    EXPECT_TRUE(isAtEnd());
    view.resize(200, 60); // lines wrap
    EXPECT_TRUE(isAtEnd());
    // One step above the end already counts as scrolled up; back at the maximum, the view follows
    // again.
    view.verticalScrollBar()->setValue(bar->maximum() - 1);
    view.show(lines(400, 1000));
    EXPECT_FALSE(isAtEnd());
    view.verticalScrollBar()->setValue(bar->maximum());
    view.show(lines(400, 1100));
    EXPECT_TRUE(isAtEnd());
    view.show(QString()); // cleared
    view.show(lines(0, 90));
    EXPECT_TRUE(isAtEnd());
}

TEST(SerialLog, followsALineWithoutEnd) {
    SerialLogView view;
    QString endless;
    for (int i = 0; i < 3000; ++i) endless += QString::number(i) + u' ';
    for (int at = 0; at < 6000; at += 700) view.show(endless.mid(at, 7000));
    QString shown = view.toPlainText();
    EXPECT_EQ(shown.remove(u'\n'), endless.mid(5600, 7000));
    EXPECT_LE(view.document()->blockCount(), 6);
}

TEST(SerialLog, drawsNoControlCharacters) {
    SerialLogView view;
    // The literal is split because \x1b7 would be read as one hexadecimal number. The x is rubbed
    // out, \r\r\n makes one break, and the lone \r between 10% and 20% makes one as well.
    view.show(u"\x1b(B\x1b[=3h\x1b"
              "7# lx\b \bs\a\r\r\n\r10%\r20%\x0f\tdone\r"_s);
    EXPECT_EQ(view.toPlainText(), u"# ls\n10%\n20%\tdone"_s);
}

TEST(SerialLog, endsWhereTheTextDoes) {
    SerialLogView view;
    // One view takes the three logs in turn: blank lines at the end are held back and appear once
    // a prompt follows them.
    for (const auto& [log, shown] :
         {std::pair{u"PID CMD\n  1 init  \n   \n\n\x1b[J\n"_s, u"PID CMD\n  1 init  "_s},
          {u"PID CMD\n  1 init  \n   \n\n\x1b[J\n# "_s, u"PID CMD\n  1 init  \n   \n\n\n# "_s},
          {u"\n \n"_s, QString()}}) {
        view.show(log);
        EXPECT_EQ(view.toPlainText(), shown);
    }
}

TEST(SerialLog, showsAllOfItsLastLine) {
    for (const int width : {820, 1280}) {
        SerialLogView view;
        view.resize(width, 112);
        view.show();
        QString text;
        // The fixed seed gives the same lines in each run. About one in three may have up to 899
        // characters, enough to wrap.
        QRandomGenerator random(1);
        for (int round = 0; round < 60; ++round) {
            for (int i = random.bounded(1, 9); i > 0; --i)
                text += u'\n' + QString(random.bounded(3) ? random.bounded(60) : random.bounded(900), u'x');
            view.show(text += u"# "_s);
            view.grab(); // lines are laid out when they are drawn
            QCoreApplication::processEvents();
            QTextCursor end(view.document());
            end.movePosition(QTextCursor::End);
            ASSERT_TRUE(view.viewport()->rect().contains(view.cursorRect(end))) << width << ", round " << round;
        }
    }
}
