/*
 * Drives the AI client and the agent loop against servers on the local machine, and checks both
 * what comes back and what was sent. The Chat fixture supplies a client whose reported balances
 * land in a list, and two agent callbacks that record step summaries and play the tools. Several
 * tests queue canned answers, run complete, streamed or answerTo, and then read server.asked for
 * the requests; one starts a separate server process and another writes raw bytes to a socket.
 * Balances, steps and server.asked build up during a test, so assertions on them depend on what
 * ran earlier in it.
 */
#include "Tests/Support/Checkout.h"
#include "Tests/VexoKit/AI/CannedServer.h"
#include "Tests/VexoKit/Account/TestAccount.h"
#include "VexoKit/AI/Agent/VexoAgentChatEngine.h"
#include "VexoKit/AI/Chat/VexoAIReplyStream.h"
#include <QProcess>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTranslator>
#include <fstream>
#include <gmock/gmock.h>

namespace {

using enum VexoAIProvider;
using testing::HasSubstr;

struct Chat : TestAccount {
    CannedServer server;
    QList<VexoAIBalance> balances;
    // The callback reaches balances through this, so balances is declared first and is destroyed
    // after the client.
    const VexoAIClient client{manager, [this](const VexoAIBalance& balance) { balances.append(balance); }};
    QStringList steps;

    VexoAICall callTo(VexoAIProvider provider, const QString& key = "k") {
        return {{provider, server.url("/chat"), "m"}, key};
    }
    // The fragments, and then the failure if there is one.
    QStringList streamed(const VexoAICall& call) {
        const auto reply = client.completeStreaming("", "greet", call);
        // Declared outside the try, so that fragments received before a failure stay in the list.
        QStringList got;
        try {
            while (const auto fragment = await(reply->next())) got.append(*fragment);
        } catch (const Platform::Error& error) {
            got.append(error.text());
        }
        return got;
    }

    QCoro::Task<> note(VexoAgentStepRecord step) {
        steps.append(step.summary);
        co_return;
    }
    // Plays the tools by name. The true at the end of the ask result makes its text the answer of
    // the whole run. The long result is one character over the 6000 that the agent keeps. Other
    // names are answered with the size of a file in the test folder; a missing name argument
    // becomes an empty string and still gives a number.
    QCoro::Task<VexoAgentToolResult> execute(VexoAgentToolCall call) {
        if (call.name == u"ask") co_return VexoAgentToolResult{false, "Please sign in.", true};
        if (call.name == u"long") co_return VexoAgentToolResult{true, QString("e\u0301").repeated(6001)};
        const QFileInfo file(folder.filePath(call.arguments.value("name").stringValue().value_or("")));
        co_return VexoAgentToolResult{true, QString::number(file.size())};
    }
    // Only file_size is announced, although execute also knows ask and long; canned replies call
    // those directly. The callbacks hold a plain pointer to the fixture, so a run must not outlive
    // it.
    VexoAgentRun agentRun(const VexoAICall& call) {
        return {.userMessage = "size",
                .tools = {{"file_size", "Of a file"}},
                .call = call,
                .onToolStep = std::bind_front(&Chat::note, this),
                .executeTool = std::bind_front(&Chat::execute, this)};
    }
    // The temporary engine lives until the end of the full expression, so it is still there while
    // await runs the loop.
    QString answerTo(const VexoAgentRun& run) { return await(VexoAgentChatEngine(client).runAgentLoop(run)); }
    // Needs at least one request to have arrived, because last() must not be called on an empty
    // list.
    QJsonArray lastConversation() { return server.asked.last().body.value("messages").toArray(); }
};

} // namespace

TEST_F(Chat, ARealServerIsUnderstoodInBothDialects) {
    QProcess peer;
    peer.start(inCheckout("Tests/VexoKit/AI/chat-server"), {"--chunk-size", "8"});
    // A failed ASSERT returns from the test at once; the guard stops the server on that path too,
    // before peer is destroyed.
    const auto ended = qScopeGuard([&] {
        peer.kill();
        peer.waitForFinished();
    });
    QString said, base;
    ASSERT_TRUE(eventually(
        [&] {
            // Reading drains the buffer and the address may come in pieces, so the output is
            // collected in said. The pattern requires the newline, which keeps a half-printed
            // address from being taken. If the process ends early, the wait ends too, and the next
            // check prints its error output.
            said += QString::fromUtf8(peer.readAllStandardOutput());
            base = QRegularExpression("(http://\\S+)\n").match(said).captured(1);
            return !base.isEmpty() || peer.state() == QProcess::NotRunning;
        },
        240));
    ASSERT_FALSE(base.isEmpty()) << peer.readAllStandardError().toStdString();
    // The temporary stream is closed at the end of this statement, so the five bytes are on disk
    // before the tool measures them.
    std::ofstream(folder.filePath("a.txt").toStdString()) << "12345";

    const QString greeting = "Merhaba dünya, from a server that writes slowly.";
    for (const VexoAIConfig& config :
         {VexoAIConfig{ollamaLocal, base + "/api/chat", "m"}, {openAI, base + "/v1/chat/completions", "m"}}) {
        SCOPED_TRACE(config.endpointURL.toStdString());
        EXPECT_EQ(await(client.complete("Be kind", "greet", {config, "k"})), greeting);
        const QStringList fragments = streamed({config, "k"});
        // The greeting has 48 characters and the server was started with a chunk size of 8, so a
        // reply delivered in one piece would fail here.
        EXPECT_GT(fragments.size(), 3);
        EXPECT_EQ(fragments.join(""), greeting);
        EXPECT_EQ(answerTo(agentRun({config, "k"})), "It has 5 bytes.");
        // The value of api_key must be masked in the summary. The exchange also empties steps, so
        // that the second dialect starts from nothing.
        EXPECT_EQ(std::exchange(steps, {}), QStringList{"file_size(api_key=••••, name=a.txt)"});
    }
    const auto journal =
        Json::read<QList<QJsonObject>>(await(Platform::Http::send({.url = QUrl(base + "/__aimock/journal")})).body);
    // The openAI config ran last, so this is its follow-up request: messages[2] holds the model's
    // calls and messages[3] the result, 5 for the five-byte file. Both must carry the same id, or
    // the server could not match them.
    const QJsonValue messages = journal.last()["body"]["messages"];
    EXPECT_EQ(messages[3]["content"], "5");
    EXPECT_TRUE(messages[3]["tool_call_id"].isString());
    EXPECT_EQ(messages[3]["tool_call_id"], messages[2]["tool_calls"][0]["id"]);
}

TEST_F(Chat, EachProviderGetsItsOwnCredentialOrNoRequest) {
    // The content comes as two text parts, " a" and "b", which are joined with a line break and
    // trimmed to "a\nb" below.
    server.says(
        "/chat",
        R"({"choices":[{"message":{"content":[{"text":" a"},{"text":"b"}]}}],"pellandon_billing":{"available_micros":2500000}})");
    server.replies["/chat"][0].headers = {{"X-Pelland-Available-Usd", "9"}, {"X-Pelland-Credits-Available", "4.75"}};
    // These calls must fail before anything is sent: an empty address, then a blank key for
    // providers that need a credential.
    EXPECT_EQ(failureOf(client.complete("", "", {{openAI, "", "m"}})), "Invalid AI endpoint URL.");
    for (const auto provider : {openAI, pellandOnCredits})
        EXPECT_THAT(failureOf(client.complete("", "", callTo(provider, " "))).toStdString(), HasSubstr("is required"));
    EXPECT_TRUE(server.asked.isEmpty());

    // Has to follow the refusals above, since with a saved token pellandOnCredits no longer needs
    // a key.
    await(manager.saveToken("saved"));
    // Ollama gets no authorization even though a key is passed, the openAI key is trimmed, and
    // pellandOnCredits falls back to the saved token.
    for (const auto& [provider, key, sent] :
         {std::tuple{ollamaLocal, "k", ""}, {openAI, " k\n", "Bearer k"}, {pellandOnCredits, "", "Bearer saved"}}) {
        EXPECT_EQ(await(client.complete("", "", callTo(provider, key))), "a\nb");
        const auto asked = server.asked.last();
        EXPECT_EQ(asked.headers["authorization"], sent);
        EXPECT_EQ(asked.headers.contains("x-pelland-app"), provider == pellandOnCredits);
        // Ollama streams unless told otherwise, so a call for a whole reply has to mention stream
        // there; the other requests leave it out.
        EXPECT_EQ(asked.body.contains("stream"), provider == ollamaLocal);
    }
    // Three replies carried a balance, but only the one from pellandOnCredits is reported. The
    // 2,500,000 micros in the body give 2.5 dollars and win over the 9 in the header; the credits
    // are only in a header, so 4.75 comes from there.
    EXPECT_EQ(balances, (QList<VexoAIBalance>{{2.5, 4.75}}));
}

TEST_F(Chat, RefusalsAreToldInWords) {
    // The budget code is recognized in JSON and as bare text, and without an app name the wording
    // becomes "This app". Another 402 keeps the server's message in parentheses, an error without
    // a message shows its type, and a 200 without text is a failure as well.
    for (const auto& [status, body, words] :
         {std::tuple{402, R"({"error":{"code":"APP_BUDGET_EXCEEDED","app":" Notes "}})", "Notes reached its"},
          {402, "app_budget_exceeded", "This app reached its"},
          {402, R"({"message":"2 left"})", "local Ollama. (2 left)"},
          {401, R"({"error":{"type":"bad_key"}})", "HTTP 401: bad_key"},
          {200, "{}", "empty response"}}) {
        server.says("/chat", body, status);
        EXPECT_THAT(failureOf(client.complete("", "", callTo(openAI))).toStdString(), HasSubstr(words));
    }
    server.says("/chat", QByteArray(20000, 'x'), 500);
    // The body of 20000 characters is cut to 300 for the message.
    EXPECT_EQ(streamed(callTo(openAI)), QStringList{"HTTP 500: " + QString(300, u'x')});
}

TEST_F(Chat, AStreamEndsAtItsEndOrWithTheErrorInIt) {
    // The error is present but null, which must not count as a failure, and the line ends in CRLF.
    const QByteArray a =
        R"(data: {"choices":[{"delta":{"content":"a"}}],"error":null,"pellandon_billing":{"available_usd":3}})"
        "\r\n";
    // The comment line, the [DONE] without a data prefix and the junk are passed over. The proper
    // [DONE] ends the stream, so the second "a" is not delivered.
    server.says("/chat", ": hello\n[DONE]\ndata: junk\n" + a + "data: [DONE]\n" + a);
    EXPECT_EQ(streamed(callTo(pellandOnCredits)), QStringList{"a"});
    // The last line has no line break and must still be read. Its code 529 takes the place of the
    // HTTP status in the message.
    server.says("/chat", a + R"(data: {"error":{"message":"overloaded","code":529}})");
    EXPECT_EQ(streamed(callTo(pellandOnCredits)), (QStringList{"a", "HTTP 529: overloaded"}));
    // Both streams carried a balance of 3, yet one report is expected from the two together.
    EXPECT_EQ(balances, (QList<VexoAIBalance>{{3, {}}}));

    // The line marked done still delivers its own text; what follows it is ignored.
    server.says("/chat", "{\"response\":\"a\",\"done\":true}\n{\"response\":\"b\"}\n");
    EXPECT_EQ(streamed(callTo(ollamaLocal)), QStringList{"a"});
    // A bare error string brings no code, so the message shows the status of the response itself,
    // 200.
    server.says("/chat", "{\"response\":\"a\"}\n{\"error\":\"out of memory\"}\n");
    EXPECT_EQ(streamed(callTo(ollamaLocal)), (QStringList{"a", "HTTP 200: out of memory"}));
}

TEST_F(Chat, FragmentsComeWhileTheServerWritesAndStoppingHangsUp) {
    // Covers both ways to stop: asking through the stop token, and destroying the reply.
    for (const bool dropped : {false, true}) {
        QTcpServer listener;
        listener.listen(QHostAddress::LocalHost);
        std::stop_source stop;
        auto reply = client.completeStreaming(
            "", "",
            {{ollamaLocal, "http://127.0.0.1:" + QString::number(listener.serverPort()), "m"}, "", stop.get_token()});
        // Nothing has called next yet, so the request must go out as soon as completeStreaming is
        // called.
        ASSERT_TRUE(eventually([&] { return listener.hasPendingConnections(); }));
        QTcpSocket* socket = listener.nextPendingConnection();
        ASSERT_TRUE(eventually([&] { return socket->bytesAvailable() > 0; }));
        // No length is given and the connection stays open, so the fragment has to be delivered
        // before the response is complete.
        socket->write("HTTP/1.1 200 OK\r\n\r\n{\"response\":\"first\"}\n");
        EXPECT_EQ(await(reply->next()), "first");
        // Leaves a read pending, so that the stop arrives in the middle of a wait. A requested
        // stop ends it with no value instead of an error; in the other round the reply is
        // destroyed under it and only the hang-up is checked.
        auto waiting = reply->next();
        if (dropped)
            reply.reset();
        else {
            stop.request_stop();
            EXPECT_EQ(await(std::move(waiting)), std::nullopt);
        }
        // The test does not close the socket itself, so this state shows that the client did.
        EXPECT_TRUE(eventually([&] { return socket->state() == QTcpSocket::UnconnectedState; }));
    }
}

TEST_F(Chat, TheAgentEchoesOnlyCallsThatItAnswersAndStopsAtItsLimit) {
    // The first call names no function and must not be echoed. The second has no id, so one has to
    // be made for it and its result.
    server.says("/chat", R"({"message":{"tool_calls":[{"id":"broken"},{"function":{"name":"long"}}]}})");
    auto run = agentRun(callTo(openAI));
    run.maxSteps = 2;
    // Only entries 0 and 11 are not errors. Below, the tool calls stand at index 3, against 2 in a
    // run without history, so a single earlier turn is sent along, cut from 3000 to 2400
    // characters.
    for (int i = 0; i < 12; ++i) run.history.append({.text = QString(3000, u'h'), .isError = i != 0 && i != 11});
    EXPECT_TRUE(answerTo(run).startsWith("Reached maximum"));
    EXPECT_EQ(server.asked.size(), 2);
    const QJsonValue sent = lastConversation();
    EXPECT_EQ(sent[1]["content"].toString().size(), 2400);
    EXPECT_EQ(sent[3]["tool_calls"].toArray().size(), 1);
    EXPECT_EQ(sent[3]["tool_calls"][0]["id"], sent[4]["tool_call_id"]);
    // An e with its combining accent counts as one character: 6000 of the 6001 stay, which is
    // 12000 UTF-16 units, and the cut does not part a letter from its accent.
    EXPECT_TRUE(sent[4]["content"] == QString(QString("e\u0301").repeated(6000) + "\n…[truncated]"));
}

TEST_F(Chat, AModelWithoutToolsWritesItsCallsAndAToolMayAskForThePerson) {
    const Platform::Http::Reply noTools{400, "text/plain", "does not support TOOLS"};
    // The refusal makes the agent repeat the request without tools. The second answer then holds a
    // call written as fenced JSON inside prose, with spaces around the tool's name, and the third
    // asks for two tools at once.
    server.replies["/chat"] = {
        noTools,
        {200, "text/plain", R"({"response":"So: ```json {\"tool\":\" file_size \"} ``` ok"})"},
        {200, "text/plain",
         R"({"message":{"tool_calls":[{"function":{"name":"ask"}},{"function":{"name":"long"}}]}})"}};
    EXPECT_EQ(answerTo(agentRun(callTo(ollamaLocal))), "Please sign in.");
    EXPECT_FALSE(server.asked[1].body.contains("tools"));
    EXPECT_TRUE(
        lastConversation().last().toObject().value("content").toString().startsWith("[Tool result for file_size]:\n"));
    // The long tool still runs after ask has asked for the person; the run ends once the calls of
    // that reply are done.
    EXPECT_EQ(steps, (QStringList{"file_size", "ask", "long"}));
}

TEST(AgentValue, IsReadLenientlyAndStoredUnderItsKind) {
    const auto value = AnySendableValue::fromFoundation;
    EXPECT_EQ(value(-0.0).stringValue(), "0");
    EXPECT_EQ(value(0.1).stringValue(), "0.1");
    EXPECT_EQ(value("YES").boolValue(), true);
    EXPECT_EQ(value("+7").intValue(), 7);
    // A leading space, a number too large for 64 bits, a double out of range and a boolean are
    // refused, not rounded or converted.
    for (const QJsonValue& odd : {QJsonValue(" 7"), {"99999999999999999999"}, {1e300}, {true}})
        EXPECT_FALSE(value(odd).intValue());
    // The kind is the key and the payload sits under "_0", at each level of nesting.
    EXPECT_EQ(Json::write(value(QJsonArray{1}), {.pretty = false}), R"({"array":{"_0":[{"number":{"_0":1}}]}})");
    const auto nested = value(Json::parse(R"({"a":[null,true,"x",{"b":2.5}]})"));
    EXPECT_EQ(Json::read<AnySendableValue>(Json::write(nested)), nested);
    // No kind, two kinds, and a payload that does not fit its kind.
    for (const char* bad : {"{}", R"({"null":{},"bool":{"_0":true}})", R"({"bool":{"_0":1}})"})
        EXPECT_THROW(Json::read<AnySendableValue>(bad), Json::Error);
}

TEST_F(Chat, ALocalServerThatIsDownIsKnownInAnyLanguage) {
    struct : QTranslator {
        // Without a loaded file a QTranslator reports itself empty, so this has to say otherwise
        // to pass for a real translation.
        bool isEmpty() const override { return false; }
        // Gives one German sentence for whatever text is looked up, so the failure can't be
        // recognized by its English words.
        QString translate(const char*, const char*, const char*, int) const override {
            return "%1 kann nicht erreicht werden.";
        }
    } german;
    QCoreApplication::installTranslator(&german);
    // The temporary server is gone at the end of this statement, which leaves an address where
    // nobody listens.
    const QString gone = CannedServer().url("/chat");
    try {
        answerTo(agentRun({{ollamaLocal, gone, "m"}}));
        FAIL() << "Somebody answered.";
    } catch (const Platform::Error& error) {
        EXPECT_TRUE(error.text().endsWith("kann nicht erreicht werden."));
        EXPECT_THAT(VexoAgentChatEngine::friendlyErrorMessage(error, VexoLanguage::en).toStdString(),
                    HasSubstr("Could not reach your local AI server"));
    }
}
