#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Error.h"
#include <QLocalServer>
#include <QStringList>
#include <functional>

namespace Platform {

// One running program a user. The first start claims the name; later ones hand it what they were started with and end.
class SingleInstance {
public:
    explicit SingleInstance(const QString& name) : m_name(name) {}

    // True for the first. False once the first has taken the message. Throws when it doesn't answer.
    bool claim(const QStringList& message);
    std::function<void(const QStringList& message)> onOtherStart; // on the main thread

    // The program is about to end: later starts wait for that, and one of them is the next first.
    void refuseOthers() { m_server.close(); }

private:
    void listen(const QString& path);
    const QString m_name;
    Descriptor m_lock;
    QLocalServer m_server;
};

} // namespace Platform
