#include "Platform/Desktop/SingleInstance.h"
#include "VexoKit/Look/ApplicationIcon.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include <QApplication>
#include <QDir>
#include <QSessionManager>
#include <QSocketNotifier>
#include <csignal>
#include <sys/signalfd.h>
#include <unistd.h>

// Signals that ask to end arrive as an event like any other.
static int endingSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr); // before any thread starts
    return signalfd(-1, &signals, SFD_CLOEXEC | SFD_NONBLOCK);
}

// Files are named from where the user stands; the first studio may stand elsewhere.
static QStringList absolute(QStringList arguments) {
    for (QString& argument : arguments)
        if (!argument.startsWith(QStringLiteral("--")) && QFileInfo::exists(argument))
            argument = QFileInfo(argument).absoluteFilePath();
    return arguments;
}

int main(int argc, char** argv) {
    const int signals = endingSignals();
    const QStringList arguments = absolute(QStringList(argv + 1, argv + argc));
    const bool headless = arguments.contains(QStringLiteral("--headless"));
    const auto isSet = [](const char* name) { return !qEnvironmentVariableIsEmpty(name); };
    if (!isSet("QT_QPA_PLATFORM") && !isSet("DISPLAY") && !isSet("WAYLAND_DISPLAY")) {
        if (!headless) {
            qCritical("VexoVM needs a display. Start it in a desktop session, or without a window: --headless");
            return 1;
        }
        qputenv("QT_QPA_PLATFORM", "offscreen");
    }

    QApplication application(argc, argv);
    QApplication::setApplicationName(QStringLiteral("VexoVM"));
    QApplication::setDesktopFileName(QStringLiteral("VexoVM"));
    QApplication::setQuitOnLastWindowClosed(false);

    Platform::SingleInstance instance(QStringLiteral("VexoVM"));
    try {
        if (!instance.claim(arguments)) return 0;
    } catch (const Platform::Error& error) {
        qCritical("%s", error.what());
        return 1;
    }

    VexoLocalizationStore::shared().preloadIfNeeded(VexoLanguage::current());
    installVexoLook(VexoProductPalette::deepCobalt);
    QApplication::setWindowIcon(
        QPixmap::fromImage(applicationIcon(VexoAppIdentity::vexoVM, VexoProductPalette::deepCobalt, 256)));

    VexoVMAppDelegate delegate;
    instance.onOtherStart = [&delegate](const QStringList& list) { delegate.openFromOtherStart(list); };

    const QSocketNotifier asked(signals, QSocketNotifier::Read);
    QObject::connect(&asked, &QSocketNotifier::activated, &application, [&] {
        signalfd_siginfo ignored;
        while (::read(signals, &ignored, sizeof ignored) > 0) {
        }
        Platform::spawn(delegate.quit(VexoVMAppDelegate::Quit::atOnce));
    });
    // The desktop's session ends after this returns, so it waits for the machines.
    QObject::connect(
        &application, &QGuiApplication::commitDataRequest, &application,
        [&](QSessionManager& session) {
            session.setRestartHint(QSessionManager::RestartNever);
            QEventLoop untilQuit;
            Platform::spawn(delegate.quit(VexoVMAppDelegate::Quit::atOnce));
            while (!delegate.hasQuit()) untilQuit.processEvents(QEventLoop::WaitForMoreEvents);
        },
        Qt::DirectConnection);

    QMetaObject::invokeMethod(
        &application, [&] { delegate.launch(arguments); }, Qt::QueuedConnection);
    return application.exec();
}
