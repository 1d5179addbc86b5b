#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QJsonObject>

struct VexoBrowserAutomationError : Platform::Error {
    VexoBrowserAutomationError(int code, const QString& text) : Error(text), code(code) {}
    int code; // an HTTP status
};

// The client of VexoBrowser, which loads pages for agents and listens on this computer.
class VexoBrowserAutomationBridge : public Platform::TaskOwner {
public:
    explicit VexoBrowserAutomationBridge(quint16 port = 47891, const std::optional<QString>& baseDirectory = {});
    static VexoBrowserAutomationBridge& shared();

    QCoro::Task<std::optional<QString>> readToken() const; // anew each time: the browser may have made another

    struct Health {
        bool running = false;
        std::optional<QString> version = {};
    };
    QCoro::Task<Health> checkHealth() const;

    // Throws VexoBrowserAutomationError or Platform::Http::Error.
    QCoro::Task<QJsonObject> call(QString path, QByteArray method, std::optional<QJsonObject> body,
                                  std::chrono::milliseconds timeout) const;
    // In a profile that is thrown away. Throws as call() does.
    QCoro::Task<QString> ephemeralWebLookup(QString url, QString agentId) const;

    QCoro::Task<bool> openExternalLink(QString url, QString agentId, bool bringToFront) const;

private:
    QUrl address(const QString& path) const;
    QCoro::Task<> release(QJsonObject body, std::chrono::seconds timeout) const;

    const quint16 m_port;
    const QString m_tokenFile;
};
