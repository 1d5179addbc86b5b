#include "Platform/Network/Http.h"
#include <QCoreApplication>
#include <QDir>
#include <QHostAddress>
#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QThread>
#include <sys/socket.h>

namespace Platform::Http {
namespace {

constexpr qint64 pieceSize = 1 << 20;

// Hands Qt what was found out before, since it asks on the thread that has the windows.
class ProxyChoice : public QNetworkProxyFactory {
public:
    void remember(const QNetworkProxyQuery& query, const QList<QNetworkProxy>& proxies) {
        m_known.insert(serverOf(query), proxies);
    }

private:
    static QString serverOf(const QNetworkProxyQuery& query) { return query.protocolTag() + query.peerHostName(); }
    QList<QNetworkProxy> queryProxy(const QNetworkProxyQuery& query) override {
        return m_known.value(serverOf(query), {QNetworkProxy::NoProxy});
    }

    QHash<QString, QList<QNetworkProxy>> m_known;
};

QNetworkAccessManager& network() {
    Q_ASSERT(!blockingPool().contains(QThread::currentThread())); // they have no event loop
    thread_local auto* manager = [] {
        auto* made = new QNetworkAccessManager; // outlives the application object, like those who use it
        made->setProxyFactory(new ProxyChoice);
        made->setRedirectPolicy(QNetworkRequest::ManualRedirectPolicy);
        return made;
    }();
    return *manager;
}

// As the program ends, Qt waits for an answer that is still to come.
void closeConnections() {
    for (const QString& number : QDir(QStringLiteral("/proc/self/fd")).entryList(QDir::AllEntries | QDir::System)) {
        int domain = 0;
        socklen_t size = sizeof domain;
        const bool isSocket = ::getsockopt(number.toInt(), SOL_SOCKET, SO_DOMAIN, &domain, &size) == 0;
        if (isSocket && (domain == AF_INET || domain == AF_INET6)) ::shutdown(number.toInt(), SHUT_RDWR);
    }
}

// The desktop's proxy. A script on some server may have to say which, and a laptop that is out of that server's reach
// waits for it without an end: then the request goes without one.
QCoro::Task<> findProxy(QUrl url) {
    static std::atomic<int> late = 0; // questions, each of which has a thread and keeps Qt from ending
    if (isThisComputer(url.host())) co_return;
    const QNetworkProxyQuery query(url);
    const auto isSettled = std::make_shared<std::atomic<bool>>(false);
    const auto ask = [query, isSettled] {
        const QList<QNetworkProxy> proxies = QNetworkProxyFactory::systemProxyForQuery(query);
        if (isSettled->exchange(true)) --late;
        return proxies;
    };
    const auto answer = [](BackgroundWork<QList<QNetworkProxy>> asked) -> QCoro::Task<QList<QNetworkProxy>> {
        co_return co_await asked;
    };
    QList<QNetworkProxy> proxies{QNetworkProxy::NoProxy};
    try {
        if (late == 0) proxies = co_await withTimeout(answer(inBackground(ask)), std::chrono::seconds(5));
    } catch (const TimedOut&) {
        static const int isReady = std::atexit([] {
            if (late > 0) closeConnections();
        });
        Q_UNUSED(isReady)
        ++late;
        if (isSettled->exchange(true)) --late;
    }
    static_cast<ProxyChoice*>(network().proxyFactory())->remember(query, proxies);
}

// As people name it, and as they have typed it.
QString nameOf(const QUrl& server) {
    return server.port() < 0 ? server.host() : server.host() + u':' + QString::number(server.port());
}

bool sameHost(const QUrl& a, const QUrl& b) {
    const auto port = [](const QUrl& url) { return url.port(url.scheme() == QStringLiteral("https") ? 443 : 80); };
    return a.scheme() == b.scheme() && a.host() == b.host() && port(a) == port(b);
}

void removeHeaders(Headers& headers, std::initializer_list<const char*> names) {
    for (const QByteArray& header : headers.keys())
        for (const char* name : names)
            if (header.compare(name, Qt::CaseInsensitive) == 0) headers.remove(header);
}

// Turns the request into the one that the answer asks for instead.
void redirect(Request& request, const Head& answer) {
    const QUrl target = answer.url.resolved(QUrl::fromEncoded(answer.headers.value("location")));
    const QString scheme = target.scheme();
    const bool staysHere = isThisComputer(answer.url.host()) && isThisComputer(target.host());
    const bool mayBePlain = answer.url.scheme() != QStringLiteral("https") && (!request.mustArriveWhole || staysHere);
    if (scheme != QStringLiteral("https") && (scheme != QStringLiteral("http") || !mayBePlain))
        throw Error(Error::Kind::badRedirect,
                    translated("The server %1 redirects to an address that is not safe.").arg(nameOf(answer.url)));
    if (!sameHost(answer.url, target))
        removeHeaders(request.headers, {"authorization", "proxy-authorization", "cookie"});
    if (answer.status == 303 ? request.method != "HEAD" : answer.status < 307 && request.method == "POST") {
        request.method = "GET";
        request.body.clear();
        removeHeaders(request.headers, {"content-type", "content-length"});
    }
    request.url = target;
}

} // namespace

bool isThisComputer(const QString& host) {
    return host == QStringLiteral("localhost") || QHostAddress(host).isLoopback();
}

Stream::Stream(const Request& request)
    : m_maximumSize(request.maximumSize)
    , m_reply([&] {
        QNetworkRequest sent(request.url);
        sent.setHeader(QNetworkRequest::UserAgentHeader,
                       QString(QCoreApplication::applicationName() + u'/' + QCoreApplication::applicationVersion()));
        for (auto it = request.headers.begin(); it != request.headers.end(); ++it)
            sent.setRawHeader(it.key(), it.value());
        // Qt reads HTTP/2 as fast as it comes, whatever the buffer's size: a slow disk would fill the memory.
        sent.setAttribute(QNetworkRequest::Http2AllowedAttribute, false);
        // Only what can have no body starts at once, and so learns of the buffer's size before the answer comes.
        if (request.method == "GET" && request.body.isEmpty()) return network().get(sent);
        return network().sendCustomRequest(sent, request.method, request.body);
    }())
    , m_cancellation(request.cancellation, [this] {
        QMetaObject::invokeMethod(
            this, [this] { fail(Error::Kind::cancelled, translated("The transfer was cancelled.")); },
            Qt::QueuedConnection);
    }) {
    m_reply->setReadBufferSize(pieceSize);
    // Qt starts the others a turn later, and its reading thread never learns of a size set before that.
    connect(m_reply, &QNetworkReply::requestSent, this, [this] { m_reply->setReadBufferSize(pieceSize); });
    m_patience.setSingleShot(true);
    m_patience.setInterval(request.timeout);
    connect(&m_patience, &QTimer::timeout, this, [this] {
        fail(Error::Kind::timedOut, translated("The server %1 doesn't answer in time.").arg(nameOf(m_reply->url())));
    });
    connect(m_reply, &QNetworkReply::uploadProgress, this, [this] {
        if (m_patience.isActive()) m_patience.start();
    });
    connect(m_reply, &QNetworkReply::sslErrors, this, [this](const QList<QSslError>& errors) {
        m_isOutOfDate = std::ranges::all_of(errors, [](const QSslError& error) {
            return error.error() == QSslError::CertificateNotYetValid || error.error() == QSslError::CertificateExpired;
        });
    });
    for (auto signal : {&QNetworkReply::metaDataChanged, &QNetworkReply::finished})
        connect(m_reply, signal, this, [this] { m_news.wake(); });
    connect(m_reply, &QNetworkReply::readyRead, this, [this] { m_news.wake(); });
}

Stream::~Stream() {
    m_reply->disconnect(this);
    m_reply->abort();
    m_reply->deleteLater();
}

void Stream::fail(Error::Kind kind, const QString& text) {
    if (!m_problem) m_problem.emplace(kind, text);
    m_reply->abort();
    m_news.wake();
}

void Stream::check() const {
    if (m_problem) throw *m_problem;
    if (!m_reply->isFinished()) return;
    const auto error = m_reply->error();
    const bool answered = m_head.status >= 400 && error >= QNetworkReply::ContentAccessDenied;
    if (error == QNetworkReply::NoError || answered) return;
    const QString reason = m_reply->errorString();
    if (error >= QNetworkReply::ProxyConnectionRefusedError && error <= QNetworkReply::UnknownProxyError)
        throw refusalByProxy(reason);
    const QString server = nameOf(m_reply->url()), today = QDate::currentDate().toString(Qt::ISODate);
    const QString problem =
        m_isOutOfDate ? translated("The certificate of the server %1 isn't valid on %2. If that isn't today, set "
                                   "this computer's clock.")
                            .arg(server, today)
        : error == QNetworkReply::SslHandshakeFailedError
            ? translated("No safe connection to the server %1 can be made.").arg(server)
            : translated("The server %1 can't be reached.").arg(server);
    throw Error(m_isOutOfDate ? Error::Kind::outOfDate : Error::Kind::unreachable, problem, reason);
}

Error Stream::refusalByProxy(const QString& reason) const {
    return {Error::Kind::refusedByProxy,
            translated("The proxy lets nobody through to the server %1.").arg(nameOf(m_reply->url())), reason};
}

QCoro::Task<> Stream::change() {
    m_patience.start();
    co_await m_news;
    m_patience.stop();
}

QCoro::Task<> Stream::receiveHead() {
    for (;;) {
        m_head.status = m_reply->attribute(QNetworkRequest::HttpStatusCodeAttribute).toInt();
        if (m_head.status) break; // a body that broke off has its beginning all the same
        check();
        co_await change();
    }
    if (m_head.status == 407) throw refusalByProxy(QStringLiteral("HTTP 407")); // no server says that
    m_head.url = m_reply->url();
    for (const auto& [name, value] : m_reply->rawHeaderPairs()) m_head.headers.insert(name.toLower(), value);
}

qint64 Stream::expectedSize() const {
    // Qt unpacks what comes packed, and that has another size.
    if (m_head.headers.contains("content-encoding")) return -1;
    bool known = false;
    const qint64 size = m_head.headers.value("content-length").toLongLong(&known);
    return known ? size : -1;
}

QCoro::Task<QByteArray> Stream::read() {
    for (;;) {
        if (m_problem) throw *m_problem;
        if (const qint64 size = qMin(m_reply->bytesAvailable(), pieceSize); size > 0) {
            if (!m_piece.isDetached()) m_piece = QByteArray(); // the reader has kept it
            m_piece.resize(size);
            m_piece.resize(m_reply->read(m_piece.data(), size));
            m_received += m_piece.size();
            if (!m_piece.isEmpty()) co_return m_piece;
        }
        check();
        if (m_reply->isFinished()) break;
        co_await change();
    }
    if (m_received < expectedSize() && m_reply->operation() != QNetworkAccessManager::HeadOperation)
        throw Error(Error::Kind::unreachable,
                    translated("The server %1 ended the transfer early.").arg(nameOf(m_head.url)));
    co_return QByteArray();
}

QCoro::Task<std::optional<QByteArray>> Stream::readLine() {
    for (qsizetype searched = 0;;) {
        const auto endsLine = [](char c) { return c == '\n' || c == '\r'; };
        const qsizetype end = std::find_if(m_line.cbegin() + searched, m_line.cend(), endsLine) - m_line.cbegin();
        const QByteArrayView rest = QByteArrayView(m_line).sliced(end);
        // A carriage return ends a line by itself too, but what follows it may be its line feed.
        if (rest.size() > 1 || rest.startsWith('\n')) {
            const QByteArray line = m_line.left(end);
            m_line.remove(0, end + (rest.startsWith("\r\n") ? 2 : 1));
            co_return line;
        }
        if (m_line.size() > m_maximumSize)
            throw Error(Error::Kind::tooLarge,
                        translated("The server %1 sends more than is expected.").arg(nameOf(m_head.url)));
        searched = end;
        const QByteArray more = co_await read();
        if (!more.isEmpty())
            m_line += more;
        else if (m_line.isEmpty())
            co_return std::nullopt;
        else
            co_return std::exchange(m_line, {}).left(end);
    }
}

QCoro::Task<QByteArray> Stream::readAll() {
    for (QByteArray body;;) {
        const QByteArray bytes = co_await read();
        if (bytes.isEmpty()) co_return body;
        body += bytes;
        if (body.size() > m_maximumSize)
            throw Error(Error::Kind::tooLarge,
                        translated("The server %1 sends more than is expected.").arg(nameOf(m_head.url)));
    }
}

QCoro::Task<std::shared_ptr<Stream>> open(Request request) {
    for (int hop = 0; hop < 10; ++hop) {
        co_await findProxy(request.url);
        const std::shared_ptr<Stream> stream(new Stream(request), [](Stream* ended) { ended->deleteLater(); });
        co_await stream->receiveHead();
        const Head& head = stream->head();
        const bool redirected = head.status == 307 || head.status == 308 ||
                                (head.status >= 301 && head.status <= 303 && !request.mustArriveWhole);
        if (!redirected || !head.headers.contains("location")) co_return stream;
        redirect(request, head);
    }
    throw Error(Error::Kind::badRedirect, translated("The server %1 redirects without end.").arg(nameOf(request.url)));
}

QCoro::Task<Response> send(Request request) {
    const auto stream = co_await open(std::move(request));
    co_return Response{stream->head(), co_await stream->readAll()};
}

} // namespace Platform::Http
