#include "Platform/Network/HttpServerRequest.h"
#include "Platform/Network/HttpServerConnection.h"
#include <QUrl>

namespace Platform::Http {

namespace {

struct RefusalFacts {
    int status;
    const char* text;
};

constexpr qsizetype mostParts = 200; // lines, and items of a query: the main thread reads them, for whoever sends them

RefusalFacts factsOf(Refusal::Kind kind) {
    using enum Refusal::Kind;
    switch (kind) {
    case headCutOff:
    case badRequestLine: return {400, "Bad Request"};
    case bodyCutOff: return {400, "The body ended before its announced length."};
    case noFile: return {404, "Not Found"};
    case lengthRequired: return {411, "Length Required"};
    case bodyTooLarge: return {413, "Payload Too Large"};
    case headTooLarge: return {431, "Request Header Fields Too Large"};
    case failed: break;
    }
    return {500, "Internal Server Error"};
}

} // namespace

Refusal::Refusal(Kind kind) : Error(QString::fromLatin1(factsOf(kind).text)), kind(kind) {}

int Refusal::status() const { return factsOf(kind).status; }

ServerRequest::ServerRequest(const QByteArray& head, std::shared_ptr<ServerConnection> connection)
    : m_connection(std::move(connection)) {
    if (head.count('\n') > mostParts) throw Refusal(Refusal::Kind::headTooLarge);
    QList<QByteArray> lines = head.split('\n');
    const QList<QByteArray> words = lines.takeFirst().simplified().split(' ');
    if (words.size() < 2) throw Refusal(Refusal::Kind::badRequestLine);
    if (words[1].count('&') > mostParts) throw Refusal(Refusal::Kind::headTooLarge);
    method = words[0].toUpper();
    readTarget(words[1]);
    for (const QByteArray& line : lines)
        if (const qsizetype colon = line.indexOf(':'); colon >= 0)
            headers.insert(line.left(colon).trimmed().toLower(), line.mid(colon + 1).trimmed());
}

QHostAddress ServerRequest::trustedPeer() const { return m_connection->trustedPeer(); }

void ServerRequest::readTarget(QByteArray target) {
    path = QString::fromUtf8(target);
    if (!target.startsWith('/')) return;
    if (const qsizetype fragment = target.indexOf('#'); fragment >= 0) target.truncate(fragment);
    if (const qsizetype query = target.indexOf('?'); query >= 0) {
        for (const QByteArray& item : target.mid(query + 1).split('&'))
            if (const qsizetype sign = item.indexOf('='); sign >= 0)
                m_query.append({QUrl::fromPercentEncoding(item.left(sign)), item.mid(sign + 1)});
        target.truncate(query);
    }
    path = QUrl::fromPercentEncoding(target);
}

static std::optional<QByteArray> encodedValueIn(auto begin, auto end, const QString& name) {
    const auto item = std::find_if(begin, end, [&](const auto& item) { return item.first == name; });
    return item == end ? std::nullopt : std::optional(item->second);
}

static std::optional<QString> decoded(const std::optional<QByteArray>& value) {
    return value ? std::optional(QUrl::fromPercentEncoding(*value)) : std::nullopt;
}

std::optional<QString> ServerRequest::firstQueryValue(const QString& name) const {
    return decoded(encodedValueIn(m_query.begin(), m_query.end(), name));
}

std::optional<QString> ServerRequest::lastQueryValue(const QString& name) const {
    return decoded(encodedValueIn(m_query.rbegin(), m_query.rend(), name));
}

std::optional<QString> ServerRequest::lastFormValue(const QString& name) const {
    auto value = encodedValueIn(m_query.rbegin(), m_query.rend(), name);
    if (value) value->replace('+', ' ');
    return decoded(value);
}

// The announced length of a body that may come, or -1.
qint64 ServerRequest::admitBody(qint64 limit) const {
    if (headers.contains("transfer-encoding")) throw Refusal(Refusal::Kind::lengthRequired);
    bool isNumber = false;
    const qint64 length = headers.value("content-length").toLongLong(&isNumber);
    if (!isNumber || length < 0) return -1;
    if (length > limit) throw Refusal(Refusal::Kind::bodyTooLarge);
    if (length > 0 && headers.value("expect").toLower().contains("100-continue")) m_connection->sayContinue();
    return length;
}

QCoro::Task<QByteArray> ServerRequest::body(qint64 limit) const {
    co_return co_await m_connection->readBody(std::max<qint64>(admitBody(limit), 0));
}

QCoro::Task<> ServerRequest::saveBody(QString file, qint64 limit, qint64 reserve) const {
    const qint64 length = admitBody(limit);
    if (length < 0) throw Refusal(Refusal::Kind::lengthRequired);
    co_await m_connection->saveBody(file, length, reserve);
}

} // namespace Platform::Http
