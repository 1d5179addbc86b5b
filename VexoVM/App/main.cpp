#include "Platform/Desktop/CompositorConnection.h"
#include "Platform/Desktop/DesktopSession.h"
#include "Platform/Desktop/Display.h"
#include "Platform/Desktop/EndingSignals.h"
#include "Platform/Desktop/HostPower.h"
#include "Platform/Desktop/LibraryMessages.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/Desktop/SingleInstance.h"
#include "Platform/Desktop/TextSize.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Starter.h"
#include "Platform/Foundation/Tasks.h"
#include "Platform/Foundation/Terminal.h"
#include "Platform/UI/Desktop/Activation.h"
#include "Platform/UI/Desktop/LogoutByClosing.h"
#include "Platform/UI/Desktop/UnseenDesktop.h"
#include "Platform/UI/TextScale.h"
#include "Platform/XServerEnd/XServerEnd.h"
#include "VexoKit/Look/ApplicationIcon.h"
#include "VexoKit/Look/VexoGlass.h"
#include "VexoKit/Permissions/VexoLaunchAtLogin.h"
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Shell/VexoVMAppDelegate.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Machines/VMStore.h"
#include <QApplication>
#include <QDir>
#include <QMessageBox>
#include <QRegularExpression>
#include <QSessionManager>
#include <QVersionNumber>
#include <dlfcn.h>
#include <link.h>
#include <malloc.h>

// Files are named from where the user stands; the studio that opens them may stand elsewhere.
static QStringList addressed(QStringList arguments) {
    for (QString& argument : arguments)
        if (!argument.startsWith("--"))
            argument = QUrl::fromUserInput(argument, QDir::currentPath(), QUrl::AssumeLocalFile).toString();
    return arguments;
}

static QString usage() {
    return vexoText(
        "VexoVM [--background | --headless] [--yes] [FILE or LINK]…\n\n"
        "  --background  starts without showing the window\n"
        "  --headless    the same, also without a display\n"
        "  --yes         does what files and links ask for without asking you first\n"
        "  FILE          an archive, vault, blueprint, plug-in, installer or disk image to open\n"
        "  LINK          such as vexovm://start/NAME, vexovm://stop/NAME, vexovm://hibernate/NAME,\n"
        "                vexovm://snapshot/NAME?label=TEXT or vexovm://stack/NAME\n\n"
        "A studio that runs already gets the files and links. What became of them is printed, and the exit\n"
        "status is 1 if something failed.",
        "VexoVM [--background | --headless] [--yes] [DOSYA veya BAĞLANTI]…\n\n"
        "  --background  pencereyi göstermeden başlatır\n"
        "  --headless    aynısı, ekran olmadan da\n"
        "  --yes         dosya ve bağlantıların istediğini size sormadan yapar\n"
        "  DOSYA         açılacak arşiv, kasa, blueprint, eklenti, kurulum veya disk imajı\n"
        "  BAĞLANTI      örneğin vexovm://start/AD, vexovm://stop/AD, vexovm://hibernate/AD,\n"
        "                vexovm://snapshot/AD?label=METİN veya vexovm://stack/AD\n\n"
        "Çalışan bir stüdyo varsa dosyalar ve bağlantılar ona iletilir. Sonuç yazdırılır; bir şey başarısız\n"
        "olursa çıkış kodu 1 olur.");
}

static QString isTaken(const Platform::SingleInstance::Holder& holder) {
    const QString process = QString::number(holder.process), computer = holder.computer;
    return vexoText("VexoVM already looks after these machines, as process {0} on '{1}', and can't be reached from "
                    "here. Quit it there first.",
                    "Bu makinelere '{1}' üzerindeki {0} numaralı süreçte çalışan VexoVM bakıyor ve ona buradan "
                    "ulaşılamıyor. Önce onu kapatın.",
                    {process, computer});
}

// An upgrade of the system brings another QCoro under the same name, whose coroutines are laid out differently: the
// program would start, and fall over with all guests as soon as it awaits one of them.
static bool isBuiltForThisSystem() {
    void* library = ::dlopen("libQCoro6Core.so.0", RTLD_LAZY | RTLD_NOLOAD);
    link_map* loaded = nullptr;
    if (!library || ::dlinfo(library, RTLD_DI_LINKMAP, &loaded) != 0) return true; // it is built in
    const QString file = QFileInfo(QFile::decodeName(loaded->l_name)).canonicalFilePath();
    const auto here = QVersionNumber::fromString(file.section(".so.", 1)),
               then = QVersionNumber::fromString(VEXO_QCORO);
    return here.segmentCount() < 2 ||
           (here.majorVersion() == then.majorVersion() && here.minorVersion() == then.minorVersion());
}

// A desktop's session manager may also end a program by this event alone, as Xfce's "Quit Program" does. Qt would close
// the windows and leave, and take all guests along.
class Application : public Platform::Guarded<QApplication> {
public:
    using Guarded::Guarded;
    // What still works in the background uses what is torn down once main() returns: the program would end with a crash.
    // A drive that never answers isn't waited for.
    ~Application() override { Platform::blockingPool().waitForDone(2000); }
    std::function<void()> onQuit;

private:
    bool event(QEvent* event) override {
        if (event->type() != QEvent::Quit || !onQuit) return QApplication::event(event);
        onQuit();
        return true;
    }
};

int main(int argc, char** argv) {
    // Each thread would get a heap of its own, which keeps what it has freed: buffers and pictures of machines that
    // ended long ago would come to most of a gigabyte.
    ::mallopt(M_ARENA_MAX, 8);
    Platform::takeOverFromStarter();
    Platform::Terminal::guardLog();
    Platform::keepLibrariesFromTheTerminal();
    Platform::SessionBus::neverLaunch();
    Platform::usePlainEventLoopsInThreads();
    const QStringList arguments = addressed(QStringList(argv + 1, argv + argc));
    const bool headless = arguments.contains("--headless");
    const bool wantsDisplay = qEnvironmentVariable("QT_QPA_PLATFORM").contains(QRegularExpression("^(wayland|xcb|$)"));
    const bool isUnseen = wantsDisplay && !Platform::hasDisplay();
    if (isUnseen) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qunsetenv("QT_QPA_PLATFORMTHEME"); // GTK, which gives Qt that of GNOME, ends a program without a display
    }

    const QString activationToken = UI::activationToken();
    Platform::CompositorConnection compositor;
    Application application(argc, argv);
    QApplication::setApplicationName("VexoVM");
    QApplication::setApplicationVersion(VEXO_VERSION);
    QApplication::setDesktopFileName("VexoVM");
    QApplication::setQuitOnLastWindowClosed(false);

    qSetMessagePattern("%{time yyyy-MM-dd HH:mm:ss} %{message}");
    if (arguments.contains("--help")) {
        Platform::Terminal::print(usage());
        return 0;
    }

    // Qt has taken its own.
    for (const QString& option : QApplication::arguments().mid(1).filter(QRegularExpression("^--"))) {
        if (QStringList{"--headless", "--background", "--yes"}.contains(option)) continue;
        const QString problem = vexoText("VexoVM doesn't understand {0}", "VexoVM şunu anlamıyor: {0}", {option});
        Platform::Terminal::complain(problem + "\n\n" + usage());
        return 1;
    }

    // Before anything is read or swept: two studios would take each other's running machines for stopped ones.
    std::optional<Platform::SingleInstance> instance(std::in_place, VMStore::defaultDirectory());
    const bool isSilent = headless || isUnseen;
    QString problem;
    try {
        if (const auto answer = instance->claim(QStringList(activationToken) + arguments)) {
            const bool hasQuit = answer->isFailure && answer->text.isEmpty();
            const QString text =
                hasQuit ? vexoText("VexoVM has quit before this was done.", "VexoVM bu iş bitmeden kapandı.")
                        : answer->text;
            if (!text.isEmpty()) (answer->isFailure ? Platform::Terminal::complain : Platform::Terminal::print)(text);
            if (answer->isFromOtherBuild) {
                const QString news = vexoText(
                    "Another version of VexoVM is still running, as after an update. Quit it, then start again.",
                    "Güncellemeden sonra olduğu gibi, VexoVM'in başka bir sürümü hâlâ çalışıyor. Onu kapatıp yeniden "
                    "başlatın.");
                Platform::Terminal::complain(news); // in its window it says so itself
            }
            return answer->isFailure ? 1 : 0;
        }
    } catch (const Platform::SingleInstance::OutOfReach& error) {
        problem = isTaken(error.holder);
    } catch (const Platform::Error& error) {
        problem = error.text();
    }
    if (problem.isEmpty() && !isBuiltForThisSystem())
        problem = vexoText("This computer's system was upgraded, and VexoVM was built for the one before. Run ./run in "
                           "its sources again.",
                           "Bu bilgisayarın sistemi yükseltildi, VexoVM ise öncekisi için derlenmiş. Kaynak "
                           "klasöründe ./run komutunu yeniden çalıştırın.");
    if (!problem.isEmpty()) {
        instance.reset(); // people do what it says while its window still stands
        Platform::Terminal::complain(problem);
        if (!isSilent) QMessageBox::critical(nullptr, "VexoVM", problem);
        return 1;
    }
    // Only now: a script needs no display to hand a link to the studio that runs.
    if (isUnseen && !headless) {
        qCritical("VexoVM needs a display. Start it in a desktop session, or without a window: VexoVM --headless");
        return 1;
    }

    Platform::Subscription textSize;
    if (!isUnseen) textSize = Platform::observeTextSize([](double factor) { UI::textSizeFactor = factor; });
    VexoLocalizationStore::shared().preloadIfNeeded(VexoLanguage::current());
    installVexoLook(VexoProductPalette::deepCobalt);
    QApplication::setWindowIcon(
        QPixmap::fromImage(applicationIcon(VexoAppIdentity::vexoVM, VexoProductPalette::deepCobalt, 256)));

    const auto log = [](const QString& text) { VexoAppLogger::shared("VexoVM").warn(text, "desktop"); };
    const std::unique_ptr<UI::WidgetDesktop> desktop(isUnseen ? new UI::UnseenDesktop(log) : new UI::WidgetDesktop);
    VMStore store;
    VexoVMAppDelegate delegate(store, *desktop);
    delegate.quitting().onPointOfNoReturn = [&instance] { instance->refuseOthers(); };
    instance->onOtherStart = [&delegate](const QStringList& message, const std::stop_token& left) {
        UI::useActivationToken(message.value(0));
        return delegate.openFromOtherStart(message.mid(1), left);
    };
    Platform::inBackground(VexoLaunchAtLogin::adjustUnits);
    const auto quitAtOnce = [&delegate] { return delegate.quitting().begin(Asker::logout); };
    const Platform::EndingSignals signals([quitAtOnce] { Platform::spawn(quitAtOnce()); });
    const auto sessionEnd = Platform::DesktopSession::observeEnd(quitAtOnce);
    const auto hostEnd = Platform::HostPower::observe(
        Platform::HostPower::Event::shutdown,
        vexoText("Saving the memory of virtual machines", "Sanal makinelerin belleği kaydediliyor"), quitAtOnce);
    const auto displayHasGone = [quitAtOnce] {
        // Painting would wait for answers that never come.
        for (QWidget* window : QApplication::topLevelWidgets()) window->setUpdatesEnabled(false);
        Platform::spawn(quitAtOnce());
    };
    std::optional<UI::LogoutByClosing> logout;
    if (UI::isUnderWayland()) logout.emplace(quitAtOnce);
    compositor.watch(displayHasGone);
    Platform::outliveXServer(displayHasGone);
    application.onQuit = [quitAtOnce] { Platform::spawn(quitAtOnce()); };
    // The desktop's session ends after this returns, so it waits for the machines.
    QObject::connect(
        &application, &QGuiApplication::commitDataRequest, &application,
        [&delegate, quitAtOnce](QSessionManager& session) {
            session.setRestartHint(QSessionManager::RestartNever);
            if (!session.allowsInteraction()) return; // it is only saved, or another program's question has kept it
            QEventLoop untilQuit;
            Platform::spawn(quitAtOnce());
            while (!delegate.quitting().isOver()) untilQuit.processEvents(QEventLoop::WaitForMoreEvents);
        },
        Qt::DirectConnection);

    QMetaObject::invokeMethod(
        &application, [&] { delegate.launch(arguments); }, Qt::QueuedConnection);
    if (headless) qInfo("VexoVM runs without a window. Ctrl+C quits it.");
    const int status = application.exec();
    if (const QString next = delegate.quitting().successor(); !next.isEmpty())
        Platform::ChildProcess::startDetached(next, {});
    return status;
}
