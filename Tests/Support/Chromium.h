#pragma once
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Descriptor.h"
#include "Tests/Support/Eventually.h"
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocalSocket>
#include <QStandardPaths>
#include <QTemporaryDir>
#include <csignal>
#include <sys/socket.h>

// A real browser with one page, driven through DevTools on a pipe. It takes seconds to start: check many things in one.
// The event loop runs while it is waited for, so the test's own servers answer. Whatever goes wrong throws.
//
//   Chromium browser;
//   browser.open(url);
//   browser.evaluate("document.querySelector('a').click()");
//   EXPECT_TRUE(browser.shows("Welcome"));
class Chromium {
public:
    Chromium() {
        int ends[2];
        if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) throw std::runtime_error("no socket pair");
        const Platform::Descriptor theirs(ends[1]);
        m_pipe.setSocketDescriptor(ends[0]);
        m_process.emplace(Platform::ChildProcess::Options{
            .program = QStandardPaths::findExecutable("chromium"),
            // Without a sandbox because tests may run as root; no name but this computer's resolves.
            .arguments = {"--headless", "--remote-debugging-pipe", "--no-sandbox", "--disable-gpu",
                          "--disable-background-networking", "--disable-dev-shm-usage", "--no-proxy-server",
                          "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE *localhost",
                          "--user-data-dir=" + m_folder.path()},
            .environment = {{"TMPDIR", m_folder.path()}},
            .descriptors = {theirs.get(), theirs.get()},
            .signalWhenApplicationEnds = SIGKILL});
        const QJsonValue target = call("Target.createTarget", {{"url", "about:blank"}}).value("targetId");
        m_session =
            call("Target.attachToTarget", {{"targetId", target}, {"flatten", true}}).value("sessionId").toString();
    }
    ~Chromium() {
        m_process->stop(std::chrono::milliseconds(0));
        m_process->exit().waitForFinished(); // before its folder goes
    }

    // Returns once the page has loaded.
    void open(const QUrl& url) {
        const QJsonObject result = call("Page.navigate", {{"url", url.toString(QUrl::FullyEncoded)}});
        if (result.contains("errorText")) throw std::runtime_error(result["errorText"].toString().toStdString());
        if (!becomesTrue("document.readyState === 'complete'")) throw std::runtime_error("the page does not load");
    }

    // The script's value, or what its promise gives.
    QJsonValue evaluate(const QString& script) {
        const QJsonObject result =
            call("Runtime.evaluate", {{"expression", script}, {"returnByValue", true}, {"awaitPromise", true}});
        if (result.contains("exceptionDetails")) throw std::runtime_error(QJsonDocument(result).toJson().toStdString());
        return result["result"]["value"];
    }

    // Both wait, also for a page that is still to come.
    bool becomesTrue(const QString& script) {
        return eventually([&] {
            try {
                return evaluate(script).toBool();
            } catch (const std::runtime_error&) {
                return false; // between two pages
            }
        });
    }
    bool shows(const QString& text) {
        return becomesTrue("document.body.innerText.includes(decodeURIComponent(\"" +
                           QString::fromLatin1(QUrl::toPercentEncoding(text)) + "\"))");
    }

    // Any command of the protocol, for the page.
    QJsonObject call(const QString& method, const QJsonObject& parameters = {}) {
        const int id = ++m_lastId;
        QJsonObject command{{"id", id}, {"method", method}, {"params", parameters}};
        if (!m_session.isEmpty()) command.insert("sessionId", m_session);
        m_pipe.write(QJsonDocument(command).toJson(QJsonDocument::Compact) + '\0');
        QJsonObject answer;
        const auto answered = [&] {
            m_received += m_pipe.readAll();
            for (qsizetype end; answer.value("id") != id && (end = m_received.indexOf('\0')) >= 0;) {
                answer = QJsonDocument::fromJson(m_received.first(end)).object();
                m_received.remove(0, end + 1);
            }
            return answer.value("id") == id || !m_process->isRunning();
        };
        eventually(answered, 240);
        if (answer.value("id") != id || answer.contains("error"))
            throw std::runtime_error(method.toStdString() + " failed: " + QJsonDocument(answer).toJson().toStdString());
        return answer.value("result").toObject();
    }

private:
    QTemporaryDir m_folder;
    QLocalSocket m_pipe;
    std::optional<Platform::ChildProcess> m_process;
    QByteArray m_received;
    QString m_session;
    int m_lastId = 0;
};
