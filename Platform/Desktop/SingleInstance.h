#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Foundation/Json.h"
#include <QCoroTask>
#include <QLocalServer>
#include <QStringList>
#include <functional>
#include <stop_token>

namespace Platform {

// One running program for a folder, whatever session, terminal or computer it is started from. The first start claims
// the folder for as long as its process lives; later ones hand it what they were started with, and end.
class SingleInstance {
public:
    explicit SingleInstance(const QString& folder) : m_folder(folder) {}

    struct Answer {
        QString text; // a failure without a text: the first has quit before it was done
        bool isFailure = false;
        bool isFromOtherBuild = false; // as after an update: the first isn't the program that was started now
        static void fields(auto& f) {
            f.field("text", &Answer::text);
            f.field("isFailure", &Answer::isFailure);
        }
    };
    // None for the first: the folder is its own. Else what the first says, once it has done what the message asks for.
    // Throws OutOfReach when the first can't be asked.
    std::optional<Answer> claim(const QStringList& message);
    // What the last part of a message begins with that comes from another build, before the path of that program.
    static inline const QString otherBuild = QStringLiteral("--other-build=");

    // Returns the text of the answer, or throws it. `left` tells that the other start has ended and waits for none. On
    // the main thread.
    std::function<QCoro::Task<QString>(QStringList message, std::stop_token left)> onOtherStart;

    // The program is about to end: later starts wait for that, and one of them is the next first.
    void refuseOthers();

    // Who has the folder. It stands in the lock's file.
    struct Holder {
        QString computer;
        qint64 process = 0;
        QString socket; // none while it ends
        static void fields(auto& f) {
            f.field("computer", &Holder::computer);
            f.field("process", &Holder::process);
            f.field("socket", &Holder::socket);
        }
    };
    struct OutOfReach : Error {
        explicit OutOfReach(const Holder& holder);
        Holder holder;
    };

private:
    bool lock();
    void listen();
    QString usualSocket() const;
    void sign(const QString& socket);
    Holder holder() const;

    const QString m_folder;
    Descriptor m_lock;
    QLocalServer m_server;
};

} // namespace Platform
