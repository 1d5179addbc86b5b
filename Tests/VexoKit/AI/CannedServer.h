#pragma once
#include "Platform/Foundation/TaskOwner.h"
#include "Platform/Network/HttpServer.h"
#include <QJsonDocument>
#include <QJsonObject>

// Answers each path with its replies in turn, the last for good, and remembers what it was asked.
struct CannedServer : Platform::TaskOwner {
    struct Asked {
        QString path;
        QMap<QByteArray, QByteArray> headers;
        QJsonObject body;
    };
    QHash<QString, QList<Platform::Http::Reply>> replies;
    QList<Asked> asked;
    Platform::Http::Server server{[this](Platform::Http::ServerRequest request) { return answer(request); }, {}};

    QString url(const QString& path = {}) const { return "http://127.0.0.1:" + QString::number(server.port()) + path; }
    void says(const QString& path, const QByteArray& body, int status = 200) {
        replies[path] = {{status, "application/json", body}};
    }

    QCoro::Task<Platform::Http::Reply> answer(Platform::Http::ServerRequest request) {
        const QByteArray body = co_await request.body(1 << 20);
        asked.append({request.path, request.headers, QJsonDocument::fromJson(body).object()});
        auto& left = replies[request.path];
        co_return left.size() > 1 ? left.takeFirst() : left.value(0, {.status = 404});
    }
};
