#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QMap>
#include <QUuid>
#include <atomic>

// The secret by which the bridge knows each machine. Agents have theirs written into them, so it never changes.
class BridgeTokens {
public:
    explicit BridgeTokens(QString file);

    QString of(const QUuid& vmID); // made and stored when it is first asked for
    std::optional<QUuid> machineWith(const QString& token) const;
    // By what an agent tells of its token before it trusts anybody with it.
    std::optional<QUuid> machineWithDigest(const QString& digest) const;

private:
    void takeOver(const QMap<QString, QString>& stored);
    void store();

    const QString m_file;
    QMap<QUuid, QString> m_tokens;
    Platform::Lifetime m_lifetime;
    std::atomic<bool> m_isUnsaved = false; // as on a full disk
    Platform::SerialQueue m_writer{QStringLiteral("bridge tokens")};
};
