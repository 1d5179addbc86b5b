#pragma once
#include "Platform/Foundation/Error.h"
#include <QCoroTask>
#include <QHostAddress>
#include <QMap>
#include <memory>
#include <optional>

namespace Platform::Http {

// Why a request can't be served.
class Refusal : public Platform::Error {
public:
    enum class Kind {
        headCutOff,     // 400: the peer ended before the blank line
        badRequestLine, // 400: fewer than two words
        bodyCutOff,     // 400: less came than was announced
        noFile,         // 404: the file of a reply
        lengthRequired, // 411
        bodyTooLarge,   // 413
        headTooLarge,   // 431
        failed,         // 500: the disk, or whatever else a handler threw, with its text
    };
    explicit Refusal(Kind kind);
    explicit Refusal(const std::exception& failure) : Error(errorText(failure)), kind(Kind::failed) {}
    int status() const;
    Kind kind;
};

class ServerConnection;

// A request of which only the head has been read: whoever answers it decides whether the body is taken, and where to.
class ServerRequest {
public:
    // Lenient: any case, runs of blanks, no version, lines without a colon. Throws Refusal.
    ServerRequest(const QByteArray& head, std::shared_ptr<ServerConnection> connection);

    QByteArray method;                    // in upper case
    QString path;                         // decoded; the whole target as it came where that doesn't begin with "/"
    QMap<QByteArray, QByteArray> headers; // names in lower case, values trimmed; of two with one name the later

    // Where it comes from; null for a program of this computer that another user runs. Before the body is read.
    QHostAddress trustedPeer() const;

    // Decoded; "+" stays "+". An item without "=" has no value.
    std::optional<QString> firstQueryValue(const QString& name) const;
    std::optional<QString> lastQueryValue(const QString& name) const;
    std::optional<QString> lastFormValue(const QString& name) const; // as a form sends it, with a plus for a space

    // A body is taken once, by body() or saveBody(). Both say "100 Continue" to a peer that waits for it, and throw
    // Refusal; a body over the limit is refused by its announced length, unread.
    QCoro::Task<QByteArray> body(qint64 limit) const; // empty where none is announced; a chunked one is lengthRequired
    // Into a new file (0600), which stays only if the body came whole. Without an announced length: lengthRequired.
    // Where it can't fit it throws NoRoom, unread.
    QCoro::Task<> saveBody(QString file, qint64 limit, qint64 reserve = 0) const;

private:
    void readTarget(QByteArray target);
    qint64 admitBody(qint64 limit) const;

    QList<std::pair<QString, QByteArray>> m_query; // values as they came
    std::shared_ptr<ServerConnection> m_connection;
};

} // namespace Platform::Http
