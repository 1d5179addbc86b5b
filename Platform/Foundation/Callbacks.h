#pragma once
#include "Platform/Foundation/Notifications.h"
#include <QPointer>
#include <QSocketNotifier>
#include <QTimer>
#include <thread>

// What a socket, a timer, a file watch or a queue calls can fail, as on a full drive, and nobody above it would catch
// that. It ends neither the program nor its guests: it is logged, told, and tried again when its time comes.
namespace Platform {

inline Notification<QString> callbackHasFailed; // with a text for people; a failure that goes on is told now and then

void survive(const std::exception& error);

template<class F> bool survives(F&& work) {
    try {
        work();
        return true;
    } catch (const std::exception& error) {
        survive(error);
        return false;
    }
}

// For what waits as long as the program runs. An error there ends only that.
template<class F> void inThreadOfItsOwn(F work) {
    std::thread([work = std::move(work)]() mutable { survives(work); }).detach();
}

// The application object, through which Qt calls everything, in every thread:
//
//   Platform::Guarded<QApplication> application(argc, argv);
template<class Application> class Guarded : public Application {
public:
    using Application::Application;

    bool notify(QObject* receiver, QEvent* event) override {
        const QPointer<QObject> socket(event->type() == QEvent::SockAct ? receiver : nullptr);
        bool result = false;
        if (!survives([&] { result = Application::notify(receiver, event); }) && socket)
            rest(static_cast<QSocketNotifier*>(socket.get()));
        return result;
    }

private:
    // What it has to say may still be there: it would call again at once, without end.
    static void rest(QSocketNotifier* socket) {
        if (!socket->isEnabled()) return;
        socket->setEnabled(false);
        QTimer::singleShot(std::chrono::seconds(1), socket, [socket] { socket->setEnabled(true); });
    }
};

} // namespace Platform
