/*
 * Writes a thousand clipboard messages into a socket before a ClipboardPort starts to read them,
 * and expects the last text to be told but fewer than fifty in all.
 */
#include "Platform/Virtualization/Screen/ClipboardPort.h"
#include "Platform/Virtualization/SocketPair.h"
#include "Tests/Support/Eventually.h"
#include <QtEndian>
#include <gtest/gtest.h>
#include <unistd.h>

namespace {

// Each text that reaches the desktop takes it a moment, in which no window moves.
TEST(ClipboardPort, TellsOfFewTextsHoweverManyAGuestCopies) {
    Platform::SocketPair sockets;
    QByteArray flood;
    for (int i = 0; i < 1000; ++i) {
        const QByteArray text = QByteArray::number(i);
        const quint32 size = 4 + quint32(text.size());
        // The second word counts what follows it: five words, or 20 bytes, and then size, which is
        // one more word and the text. For "999" size is 7 and the second word 27.
        for (const quint32 word : {1u, 20 + size, 1u, 4u, 0u, 0u, size, 1u}) {
            const quint32 bytes = qToLittleEndian(word);
            flood.append(reinterpret_cast<const char*>(&bytes), 4);
        }
        flood += text;
    }
    ASSERT_EQ(::write(sockets.theirs.get(), flood.constData(), size_t(flood.size())), flood.size());

    Platform::ClipboardPort port(sockets.ours.release());
    QStringList told;
    port.onCopy = [&](const QString& text) { told << text; };
    EXPECT_TRUE(eventually([&] { return told.contains(u"999"); }));
    EXPECT_LT(told.size(), 50);
}

} // namespace
