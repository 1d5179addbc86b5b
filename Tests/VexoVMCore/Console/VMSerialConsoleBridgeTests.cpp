/*
 * Checks the filter that takes terminal escapes out of text and the bridge that carries a
 * machine's console through pipes. The tests play the guest: guestWrites puts bytes into the
 * bridge's output descriptor, and guestReads takes what was sent from its input descriptor. Text
 * comes back through onOutputUpdate, often later than the write, so the tests wait for it with
 * eventually or qWait. close and clearOutput are the exceptions, since both must announce before
 * they return.
 */
#include "Tests/Support/Eventually.h"
#include "VexoVMCore/Console/PlainTextFilter.h"
#include "VexoVMCore/Console/VMSerialConsoleBridge.h"

#include <QtCore/qtestsupport_core.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

void guestWrites(const VMSerialConsoleBridge& bridge, const QByteArray& bytes) {
    ASSERT_EQ(::write(bridge.guestOutput(), bytes.constData(), size_t(bytes.size())), bytes.size());
}

// Without O_NONBLOCK a read from an empty pipe could block this thread for good. Here it leads to
// qWait, whose event loop lets the bridge write more. After 60 seconds the function returns what
// has come, so the caller's comparison fails instead of hanging.
QByteArray guestReads(const VMSerialConsoleBridge& bridge, qsizetype count) {
    ::fcntl(bridge.guestInput(), F_SETFL, O_NONBLOCK);
    QByteArray got;
    for (QDeadlineTimer limit(60000); got.size() < count && !limit.hasExpired();) {
        char bytes[65536];
        const ssize_t n = ::read(bridge.guestInput(), bytes, sizeof bytes);
        n > 0 ? void(got.append(bytes, n)) : QTest::qWait(1);
    }
    return got;
}

TEST(PlainText, IsTheSameWhereverTheBytesAreCut) {
    const struct {
        const char *bytes, *plain;
    } cases[] = {
        {"\x1B[1;31mred\x1B[0m", "red"},
        {"\x1B]0;title\x07 a \x1B]8;;http://x\x1B\\link", " a link"},
        {"a\r\nb\rc\r\x1B[0m\nd", "a\nb\rc\nd"},
        {"Türkçe ✓ 👩‍🚀", "Türkçe ✓ 👩‍🚀"},
        {"\x1B[12é", "\x1B[12é"},                              // no final character
        {"\x1B]open\x1B[0mx", "\x1B]openx"},                   // a command that another sequence cuts off
        {"\x1B(B\x1B[?25h\x1B[2 q\x1B\x1B[mz", "\x1B(B\x1Bz"}, // other escapes stay
        {"end\r", "end\r"},
        {"end\x1B[3", "end\x1B[3"},
    };
    for (const auto& test : cases) {
        const QByteArray bytes = test.bytes;
        // Both ends count as cuts, so "end\r" is tried at 0 to 4, and a cut may fall inside a
        // UTF-8 character or between \r and \n.
        for (qsizetype cut = 0; cut <= bytes.size(); ++cut) {
            PlainTextFilter filter;
            QString plain;
            filter.append(QByteArrayView(bytes).first(cut), plain);
            filter.append(QByteArrayView(bytes).sliced(cut), plain);
            // A last \r or an open sequence such as \x1B[3 may be held back until more comes, so
            // the text is only complete after this.
            filter.finish(plain);
            EXPECT_EQ(plain.toUtf8(), QByteArray(test.plain))
                << bytes.toPercentEncoding().toStdString() << " at " << cut;
        }
        EXPECT_EQ(VMSerialConsoleBridge::stripANSIEscapes(QString::fromUtf8(test.bytes)).toUtf8(),
                  QByteArray(test.plain));
    }
}

TEST(PlainText, ASequenceWithoutEndSwallowsLittle) {
    for (const char* start : {"\x1B]0;x", "\x1B[1", "\x1B[1 "}) {
        PlainTextFilter filter;
        QString plain;
        // Repeats the last character of the start 10000 times, which keeps the sequence open. More
        // than half must come out before any finish, so the filter has to give up on it early.
        filter.append(start + QByteArray(10000, start[strlen(start) - 1]), plain);
        EXPECT_GT(plain.size(), 5000) << start + 1;
    }
}

TEST(SerialConsole, AnnouncesABurstOnceAndWhole) {
    VMSerialConsoleBridge bridge;
    QStringList announced;
    bridge.onOutputUpdate = [&](const QString& text) { announced += text; };
    QElapsedTimer clock;
    clock.start();
    for (int i = 0; i < 20; ++i) guestWrites(bridge, "x");
    ASSERT_TRUE(eventually([&] { return announced.value(announced.size() - 1) == QString(20, u'x'); }));
    const qsizetype count = announced.size();
    // One announcement at the start and one for each full 50 ms: 120 ms allow 3, however many
    // writes there were.
    EXPECT_LE(count, 1 + clock.elapsed() / 50);
    EXPECT_EQ(bridge.currentOutput(), QString(20, u'x'));

    bridge.clearOutput();
    EXPECT_EQ(announced.last(), QString());
    EXPECT_EQ(announced.size(), count + 1);
    EXPECT_EQ(bridge.currentOutput(), QString());
}

TEST(SerialConsole, KeepsTheLastCharactersAsAPersonCountsThem) {
    for (const QString& character : {QStringLiteral("y"), QStringLiteral("e\u0301"), QStringLiteral("👩‍🚀")}) {
        VMSerialConsoleBridge bridge;
        QString last;
        bridge.onOutputUpdate = [&](const QString& text) { last = text; };
        const QByteArray bytes = character.repeated(30000).toUtf8();
        guestWrites(bridge, "start");
        for (int i = 0; i < 5; ++i) {
            guestWrites(bridge, bytes);
            QTest::qWait(20);
        }
        guestWrites(bridge, "end");
        ASSERT_TRUE(eventually([&] { return last.endsWith(QStringLiteral("end")); }));
        // size counts UTF-16 units, but the limit counts whole characters: e with its accent is 2
        // units, the astronaut 5. The letters of "end" take three places, so maxBufferChars - 3 of
        // the repeated ones remain.
        EXPECT_EQ(last.size(), (VMSerialConsoleBridge::maxBufferChars - 3) * character.size() + 3);
        EXPECT_EQ(bridge.currentOutput(), last);
    }
}

TEST(SerialConsole, ACharacterWithoutEndTakesNoMoreRoomThanTheOthers) {
    VMSerialConsoleBridge bridge;
    QString last;
    bridge.onOutputUpdate = [&](const QString& text) { last = text; };
    // A million pairs of 3 units each join into one character, so a limit on characters alone
    // would let all 3 million units stay.
    const QByteArray men = QStringLiteral("👨\u200D").repeated(50000).toUtf8(); // each joined to the next one
    // About 7 MB go in before this thread gets back to an event loop, so the bridge has to empty
    // the pipe elsewhere.
    for (int i = 0; i < 20; ++i) guestWrites(bridge, men);
    guestWrites(bridge, "end");
    ASSERT_TRUE(eventually([&] { return last.endsWith(QStringLiteral("end")); }));
    EXPECT_LE(last.size(), 8 * VMSerialConsoleBridge::maxBufferChars);
}

TEST(SerialConsole, TypedBytesReachTheGuestUnchanged) {
    VMSerialConsoleBridge bridge;
    bridge.sendLine(QStringLiteral("ls"));
    bridge.sendLine(QStringLiteral("çay\n"));
    bridge.sendCtrlC();
    bridge.sendRaw(QByteArray("\0\r", 2));
    // sendLine adds a line feed only where none is, so "ls" makes 3 bytes and "çay\n" stays at 5.
    // The length is given because of the zero byte.
    EXPECT_EQ(guestReads(bridge, 11), QByteArray("ls\nçay\n\x03\0\r", 11));
}

TEST(SerialConsole, AGuestThatDoesNotReadHoldsNobodyUp) {
    VMSerialConsoleBridge bridge;
    QElapsedTimer clock;
    clock.start();
    QByteArray sent;
    for (char i = 0; i < 15; ++i) { // more than its pipe holds
        const QByteArray part(100000, char('a' + i));
        bridge.sendRaw(part);
        sent += part;
    }
    EXPECT_LT(clock.elapsed(), 5000);
    EXPECT_TRUE(guestReads(bridge, sent.size()) == sent);
}

TEST(SerialConsole, ClosingAnnouncesTheLastWordsAndClosesThePipes) {
    VMSerialConsoleBridge bridge;
    QStringList announced;
    bridge.onOutputUpdate = [&](const QString& text) { announced += text; };
    const int guestOutput = bridge.guestOutput();
    guestWrites(bridge, "qemu: no such disk\r\n");
    bridge.close();
    EXPECT_EQ(announced, QStringList{QStringLiteral("qemu: no such disk\n")});
    EXPECT_EQ(::fcntl(guestOutput, F_GETFD), -1);

    bridge.sendLine(QStringLiteral("anybody?"));
    bridge.close();
    // Longer than the 50 ms between announcements, so a late one would show.
    QTest::qWait(80);
    EXPECT_EQ(announced.size(), 1);
    EXPECT_EQ(bridge.currentOutput(), announced.first());
}

} // namespace
