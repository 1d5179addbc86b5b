#include "Platform/Desktop/Display.h"
#include "Platform/Desktop/EndingSignals.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/UnseenDesktop.h"
#include "VexoKit/Look/ApplicationIcon.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include <QApplication>
#include <QDir>
#include <QMessageBox>
#include <QSessionManager>

// Files are named from where the user stands; the studio that opens them may stand elsewhere.
static QStringList addressed(QStringList arguments) {
    for (QString& argument : arguments)
        if (!argument.startsWith("--"))
            argument = QUrl::fromUserInput(argument, QDir::currentPath(), QUrl::AssumeLocalFile).toString();
    return arguments;
}

int main(int argc, char** argv) {
    Platform::SessionBus::neverLaunch();
    Platform::usePlainEventLoopsInThreads();
    const QStringList arguments = addressed(QStringList(argv + 1, argv + argc));
    const bool headless = arguments.contains("--headless");
    const bool isUnseen = !Platform::hasDisplay() && qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM");
    if (isUnseen) qputenv("QT_QPA_PLATFORM", "offscreen");

    const QString activationToken = UI::activationToken();
    QApplication application(argc, argv);
    QApplication::setApplicationName("VexoVM");
    QApplication::setApplicationVersion(VEXO_VERSION);
    QApplication::setDesktopFileName("VexoVM");
    QApplication::setQuitOnLastWindowClosed(false);

    Platform::SingleInstance instance("VexoVM");
    try {
        if (!instance.claim(QStringList(activationToken) + arguments)) return 0;
    } catch (const Platform::Error& error) {
        qCritical("%s", error.what());
        if (!headless && !isUnseen) QMessageBox::critical(nullptr, "VexoVM", QString::fromUtf8(error.what()));
        return 1;
    }
    // Only now: a script needs no display to hand a link to the studio that runs.
    if (isUnseen && !headless) {
        qCritical("VexoVM needs a display. Start it in a desktop session, or without a window: VexoVM --headless");
        return 1;
    }

    VexoLocalizationStore::shared().preloadIfNeeded(VexoLanguage::current());
    installVexoLook(VexoProductPalette::deepCobalt);
    QApplication::setWindowIcon(
        QPixmap::fromImage(applicationIcon(VexoAppIdentity::vexoVM, VexoProductPalette::deepCobalt, 256)));

    const std::unique_ptr<UI::WidgetDesktop> desktop(isUnseen ? new UI::UnseenDesktop : new UI::WidgetDesktop);
    VMStore store;
    VexoVMAppDelegate delegate(store, *desktop);
    delegate.isUnseen = isUnseen;
    delegate.onQuitting = [&instance] { instance.refuseOthers(); };
    instance.onOtherStart = [&delegate](const QStringList& message) {
        UI::useActivationToken(message.value(0));
        delegate.openFromOtherStart(message.mid(1));
    };
    const Platform::EndingSignals signals(
        [&delegate] { Platform::spawn(delegate.quit(VexoVMAppDelegate::Quit::atOnce)); });
    // The desktop's session ends after this returns, so it waits for the machines.
    QObject::connect(
        &application, &QGuiApplication::commitDataRequest, &application,
        [&delegate](QSessionManager& session) {
            session.setRestartHint(QSessionManager::RestartNever);
            QEventLoop untilQuit;
            Platform::spawn(delegate.quit(VexoVMAppDelegate::Quit::atOnce));
            while (!delegate.hasQuit()) untilQuit.processEvents(QEventLoop::WaitForMoreEvents);
        },
        Qt::DirectConnection);

    QMetaObject::invokeMethod(
        &application, [&] { delegate.launch(arguments); }, Qt::QueuedConnection);
    if (headless) qInfo("VexoVM runs without a window. Ctrl+C quits it.");
    return application.exec();
}
