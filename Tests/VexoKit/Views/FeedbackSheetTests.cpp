/*
 * Drives the feedback sheet against a real HTTP server on the local host. The tests type and click
 * through Screen, the server's handler records each request in received and answers with the next
 * entry of replies, and the tests then look at both the page and the recorded bytes. Replies are
 * used up in order, so a test has to set them before it sends.
 */
#include "Platform/Foundation/Files.h"
#include "Platform/Network/HttpServer.h"
#include "Tests/Platform/UI/Screen.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Command.h"
#include "Tests/Support/ScriptedDesktop.h"
#include "VexoKit/Views/Feedback/VexoFeedbackSheet.h"

using namespace Platform;

namespace {

// The order of the fields matters: the lists exist before the server whose handler uses them, and
// address reads the port of a server that is already there. The server is optional so that a test
// can shut it down halfway with reset().
struct FeedbackSheet : testing::Test, TaskOwner {
    QTemporaryDir folder;
    ScriptedDesktop desktop;
    QList<Http::Reply> replies;
    QByteArrayList received; // each as a message with its content type
    std::optional<Http::Server> server{std::in_place, [this](auto request) { return answer(request); },
                                       Http::Server::Options()};
    const QString address = "http://127.0.0.1:" + QString::number(server->port());
    Published<bool> isShown{true};
    Screen screen{UI::Component([this] {
                      return UI::when(*isShown, [this] {
                          return VexoFeedbackSheet(
                              {.appName = "VexoVM", .version = {"1.7", "9"}, .baseURL = address, .desktop = desktop});
                      });
                  }),
                  {760, 900}};

    QCoro::Task<Http::Reply> answer(Http::ServerRequest request) {
        // Takes up to 64 MiB, well above five pictures of at most 5 MiB each. The content type is
        // put in front of the body because it carries the multipart boundary, without which the
        // body can't be parsed.
        const QByteArray body = co_await request.body(64 << 20);
        received << "Content-Type: " + request.headers["content-type"] + "\r\n\r\n" + body;
        co_return replies.isEmpty() ? Http::Reply() : replies.takeFirst();
    }
    void fill() {
        // The blanks around the address are deliberate: they are gone in what is sent, but stay in
        // the field.
        screen.type("Your Email *", " a@b.c ");
        screen.type("Details *", "Ekran çok güzel");
    }
    bool sendAndSee(const QString& text) {
        screen.click("Send Feedback");
        return screen.waitFor([&] { return screen.text().contains(text); });
    }
};

TEST_F(FeedbackSheet, FivePicturesArriveByteForByte) {
    QStringList files;
    QString hashes;
    // Exactly 5 MiB is accepted, one byte more and an empty file are not. With 10, 200, 3000 and
    // 40000 that makes five, so the file of 7 bytes is one too many. The condition for hashes
    // below picks the same five.
    for (const qint64 size : {5 << 20, (5 << 20) + 1, 0, 10, 200, 3000, 40000, 7}) {
        files << folder.filePath(QStringLiteral("a\"%1.JPG").arg(size));
        QByteArray bytes(size, '\n');
        // Leaves line feeds between the written bytes, at gaps that widen: the step is 2 at first
        // and 3 from i = 64. A change to line ends on the way would alter the hash.
        for (qint64 i = 0; i < size; i += 2 + i / 64) bytes[i] = char(i * 131);
        Files::replace(files.last(), bytes);
        if (size > 7 && size <= 5 << 20)
            hashes += QStringLiteral("a%1.JPG image/jpeg %2\n")
                          .arg(size)
                          .arg(QString::fromLatin1(QCryptographicHash::hash(bytes, QCryptographicHash::Md5).toHex()));
    }
    desktop.choices = {files};
    screen.click("Choose Image…");
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("You can attach up to 5 screenshots."); }));
    EXPECT_TRUE(sendAndSee("Please enter a valid email address."));
    fill();
    // The 307 makes the sheet post again to /elsewhere on the same server. Hence received holds
    // two requests, and the second is the one parsed below.
    replies = {{.status = 307, .headers = {{"Location", "/elsewhere"}}}, {.body = R"({"reference_code": "FB-7"})"}};
    ASSERT_TRUE(sendAndSee("Reference: FB-7"));
    EXPECT_TRUE(screen.shows("📷 5"));

    Files::replace(folder.filePath("message"), received.value(1));
    const auto parsed = runCommand("python3", {"-c", R"(
import email, hashlib, sys
for part in email.message_from_bytes(open(sys.argv[1], 'rb').read()).get_payload():
    data = part.get_payload(decode=True)
    if part.get_filename(): print(part.get_filename(), part.get_content_type(), hashlib.md5(data).hexdigest())
    else: print(part.get_param('name', header='content-disposition'), data.decode())
)",
                                               folder.filePath("message")});
    // Matching the end of the output also fixes the order: pictures come after the last field, in
    // the order they were chosen. The quote in each file name is missing from the expected one.
    EXPECT_TRUE(parsed.output.endsWith("source desktop_app\n" + hashes.trimmed()))
        << qPrintable(parsed.output + parsed.error);
    EXPECT_TRUE(
        parsed.output.contains("email a@b.c\nsubject VexoVM — Feature & Improvement\nmessage Ekran çok güzel\n"));

    screen.click("Send Another Note");
    EXPECT_TRUE(sendAndSee("at least 10 characters")); // the address is still there
}

TEST_F(FeedbackSheet, WhatDidNotArriveIsNotThankedForAndStaysInTheForm) {
    fill();
    // One reply for each attempt, in the order of the problems below: a 302, a 308 to another
    // host, and a refusal whose message is shown as it came.
    replies = {{.status = 302, .headers = {{"Location", "/thanks"}}},
               {.status = 308, .headers = {{"Location", "http://elsewhere.example/"}}},
               {.status = 422, .body = R"({"message": "Too rude"})"}};
    for (const char* problem : {"HTTP 302", "not safe", "Too rude"}) EXPECT_TRUE(sendAndSee(problem)) << problem;
    server.reset();
    EXPECT_TRUE(sendAndSee("You can open the feedback page in your browser instead."));
    EXPECT_EQ(screen.widget<QLineEdit>("Your Email *")->text(), " a@b.c ");
}

TEST_F(FeedbackSheet, APastedPictureIsDeliveredThoughTheSheetIsClosedMeanwhile) {
    fill();
    QGuiApplication::clipboard()->setText("no picture");
    screen.click("Paste Clipboard");
    EXPECT_TRUE(screen.text().contains("No image found"));
    QGuiApplication::clipboard()->setImage(screen.picture());
    screen.click("Paste Clipboard");
    ASSERT_TRUE(screen.waitFor([&] { return screen.shows("Screenshot pasted from clipboard."); }));
    // isShown is cleared right after the click, with no wait between, so the sheet goes away while
    // its request is still under way.
    screen.widget<QAbstractButton>("Send Feedback")->click();
    isShown = false;
    ASSERT_TRUE(screen.waitFor([&] { return received.size() == 1; }));
    EXPECT_TRUE(received[0].contains("Content-Type: image/png\r\n\r\n\x89PNG"));
    await(QCoro::sleepFor(std::chrono::milliseconds(200))); // the reply finds nobody
}

} // namespace
