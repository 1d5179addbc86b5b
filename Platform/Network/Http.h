#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QMap>
#include <QNetworkReply>
#include <QTimer>
#include <QUrl>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>

// HTTP for the main thread, which never waits for it:
//
//   Http::Request request{.url = address, .headers = {{"Authorization", "Bearer " + token}}};
//   const auto response = co_await Http::send(request);
namespace Platform::Http {

using Headers = QMap<QByteArray, QByteArray>;

struct Request {
    QUrl url;
    QByteArray method = "GET";
    Headers headers = {};
    QByteArray body = {};
    std::chrono::milliseconds timeout = std::chrono::seconds(60); // without a sign of life
    qint64 maximumSize = 64 << 20;                                // of what is held in memory: a body, a line
    std::stop_token cancellation = {};
    // What it carries must arrive: only 307 and 308 are followed, and only to https or within this computer.
    bool mustArriveWhole = false;
};

// No answer, or no whole one. An answer with whatever status is none.
class Error : public Platform::Error {
public:
    enum class Kind {
        unreachable,
        outOfDate, // a certificate, unless this computer's clock is wrong
        refusedByProxy,
        timedOut,
        cancelled,
        tooLarge,
        badRedirect,
        refused
    };
    Error(Kind kind, const QString& text, const QString& detail = {}, int status = 0)
        : Platform::Error(text, detail)
        , kind(kind)
        , status(status) {}
    Kind kind;
    int status; // with which a download was refused
};

struct Head {
    int status = 0;
    QUrl url;        // the one that answered, after redirects
    Headers headers; // with lower-case names
    bool ok() const { return status >= 200 && status < 300; }
};

struct Response : Head {
    QByteArray body;
};

// An answer whose body is still coming. Letting go of it ends the exchange.
class Stream : public QObject {
public:
    const Head& head() const { return m_head; }
    QCoro::Task<QByteArray> read();                    // what has come; empty at the end
    QCoro::Task<std::optional<QByteArray>> readLine(); // without its end
    QCoro::Task<QByteArray> readAll();                 // up to the request's maximum size
    qint64 expectedSize() const;                       // -1 where the server doesn't say

private:
    friend QCoro::Task<std::shared_ptr<Stream>> open(Request request);
    explicit Stream(const Request& request);
    ~Stream() override;
    QCoro::Task<> receiveHead();
    QCoro::Task<> change();
    void fail(Error::Kind kind, const QString& text);
    void check() const;
    Error refusalByProxy(const QString& reason) const;

    const qint64 m_maximumSize;
    qint64 m_received = 0;
    Head m_head;
    QNetworkReply* m_reply;
    bool m_isOutOfDate = false;
    QTimer m_patience;
    Wakeup m_news;
    QByteArray m_piece; // used again: fresh memory for each costs more than the transfer
    QByteArray m_line;
    std::optional<Error> m_problem;
    std::stop_callback<std::function<void()>> m_cancellation;
};

bool isThisComputer(const QString& host); // by its loopback name or address

// Redirects are followed, but what says who we are (Authorization, Cookie) goes to the host it was meant for only.
QCoro::Task<Response> send(Request request);
QCoro::Task<std::shared_ptr<Stream>> open(Request request);

// The file appears at `path` once it is whole. What came before a failure or a cancellation is kept beside it, and the
// next download of the same address goes on from there. A status other than success throws Error::Kind::refused.
using Progress = std::function<void(qint64 received, qint64 total)>; // total is -1 where the server doesn't say
QCoro::Task<> download(Request request, QString path, Progress progress = {});
void discardPartialDownload(const QString& path);

struct PartialDownload {
    QUrl url;
    QString path;
    qint64 size = 0;
};
// Those that can go on, also from earlier versions, which left them in the usual folder. Waits for their drives.
QList<PartialDownload> partialDownloads(const QString& usualFolder);

} // namespace Platform::Http
