/*
 * Carries commands from one suite application to another. Sending refuses a bad target process,
 * wraps the request in an envelope and then picks a route: a command that shows something goes
 * through show, a headless one to the command-line tool where that can do it, else to the running
 * application. Handing over means writing the target's one pending file and then posting a
 * notification; the receiver, set up in startListening, claims the file by renaming it. A bus
 * holds nothing but its folder path, so background work takes copies of it.
 */
#include "VexoKit/Suite/VexoSuiteCommandBus.h"
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <QScopeGuard>
#include <QTimer>

using namespace Platform;
using Transport = VexoSuiteCommandTransport;
using Envelope = VexoSuiteCommandEnvelope;

namespace {

// In seconds. It also bounds a start: an application that first looks for its command later than
// this after the envelope was made drops it.
constexpr double maxAge = 25;

// The age is a distance, so a timestamp 10 s in the future counts as 10 s old. With a limit of 25,
// an age of 25.0 s passes and 25.001 s doesn't. A file that can't be read or parsed gives nothing,
// just as a stale one does.
std::optional<Envelope> read(const QString& path, VexoSuiteApp app, const QDateTime& now, double maxAgeSeconds) {
    try {
        const auto envelope = Json::read<Envelope>(Files::read(path));
        const double age = std::abs(double(envelope.timestamp.msecsTo(now))) / 1000;
        // The file's name already says whom it is for, but the content has to agree.
        if (envelope.targetApp == app && age <= maxAgeSeconds) return envelope;
    } catch (const Platform::Error&) {
    }
    return {};
}

// Stamps the time that the receiver measures the age from. Launching, bringing to front, search
// folders and timeout stay with the sender and are not part of the envelope.
Envelope makeEnvelope(VexoSuiteCommandKind kind, VexoSuiteApp from, VexoSuiteApp to,
                      const VexoSuiteCommandOptions& options) {
    return {.id = QUuid::createUuid(),
            .timestamp = QDateTime::currentDateTimeUtc(),
            .sourceApp = from,
            .targetApp = to,
            .kind = kind,
            .targetPID = options.targetPID,
            .targetName = options.targetName,
            .payload = options.payload};
}

// No PID at all is fine, as many commands need none. 0, 1 and negative numbers are refused: they
// don't name an ordinary process.
bool isNoTarget(const VexoSuiteCommandOptions& options) { return options.targetPID && *options.targetPID < 2; }

using Handler = std::function<void(const Envelope&)>;

// Takes the bus by value, since the coroutine outlives the call that spawned it.
QCoro::Task<> deliver(VexoSuiteCommandBus bus, VexoSuiteApp app, std::weak_ptr<const Handler> handler) {
    // Looked at before the file is touched, so that an ended subscription doesn't take a command
    // away from a later one.
    if (handler.expired()) co_return;
    const auto consume = [=] { return bus.consumePendingCommand(app, QDateTime::currentDateTimeUtc(), maxAge); };
    const auto envelope = co_await inBackground(consume);
    // The subscription may have ended during the wait. Locking keeps the handler alive until its
    // call returns.
    if (const auto listening = handler.lock(); listening && envelope) (*listening)(*envelope);
}

} // namespace

VexoSuiteCommandBus::VexoSuiteCommandBus(const QString& baseDirectory)
    : commandsDirectory((baseDirectory.isEmpty()
                             ? Files::applicationSupport() + QStringLiteral("/PellandOn/SuiteTelemetry")
                             : baseDirectory) +
                        QStringLiteral("/Commands")) {}

const VexoSuiteCommandBus& VexoSuiteCommandBus::shared() {
    static const VexoSuiteCommandBus bus;
    return bus;
}

QString VexoSuiteCommandBus::notificationName(VexoSuiteApp app) {
    return vexoIdentifier(QStringLiteral("suite.command.") + app.slug());
}

// One fixed name for each application is what makes a newer command replace a waiting one.
// Temporary files add a dot and a fresh id to this name.
QString VexoSuiteCommandBus::pendingFile(VexoSuiteApp app) const {
    return commandsDirectory + u'/' + app.slug() + QStringLiteral("-cmd.json");
}

bool VexoSuiteCommandBus::enqueue(const Envelope& envelope) const {
    try {
        Files::makePrivateFolder(commandsDirectory); // who can write here can start and stop machines
        // Under a name of its own first: replacing looks at the old file, and fails if that is taken just then.
        const QString pending = pendingFile(envelope.targetApp);
        const QString written = pending + u'.' + QUuid::createUuid().toString(QUuid::Id128);
        // Cleans up when writing or moving throws. After a successful move nothing has this name
        // any more, and the removal does nothing.
        const auto unlessMoved = qScopeGuard([&] { QFile::remove(written); });
        Files::replace(written, Json::write(envelope, {.pretty = false}), Files::privateFile);
        Files::moveOver(written, pending);
        return true;
    } catch (const Platform::Error&) {
        return false;
    }
}

// Leaves the file where it is, even one that is too old or unreadable.
std::optional<Envelope> VexoSuiteCommandBus::peekPendingCommand(VexoSuiteApp app, const QDateTime& now,
                                                                double maxAgeSeconds) const {
    return read(pendingFile(app), app, now, maxAgeSeconds);
}

std::optional<Envelope> VexoSuiteCommandBus::consumePendingCommand(VexoSuiteApp app, const QDateTime& now,
                                                                   double maxAgeSeconds) const {
    // Under a name of its own, so that a command which arrives now is not taken for this one.
    const QString taken = pendingFile(app) + u'.' + QUuid::createUuid().toString(QUuid::Id128);
    // The rename decides who gets the command: when two deliveries run for one file, the second
    // finds no source, fails here and returns nothing.
    if (!QFile::rename(pendingFile(app), taken)) return {};
    const auto envelope = read(taken, app, now, maxAgeSeconds);
    QFile::remove(taken);
    return envelope;
}

// Hands the command to the running application.
bool VexoSuiteCommandBus::hand(const Envelope& envelope) const {
    // The file has to be in place before the notification goes out, because the notification
    // carries no command and the listener looks for the file at once.
    if (!enqueue(envelope)) return false;
    DistributedNotifications::post(notificationName(envelope.targetApp));
    return true;
}

// For a command that shows something: hands it over, or starts the application, which then finds it.
std::optional<Transport> VexoSuiteCommandBus::show(const Envelope& envelope,
                                                   const VexoSuiteCommandOptions& options) const {
    const VexoSuiteApp app = envelope.targetApp;
    // Asking for the front counts only for commands of the main window; one for a small panel
    // leaves the application in the background.
    const bool activates =
        options.bringToFront && executionStyle(envelope.kind) == VexoSuiteCommandExecutionStyle::openUI;
    if (app.isRunning()) {
        if (!hand(envelope)) return {};
        // The command has been handed over by now, so the result of this launch doesn't change the
        // answer.
        if (activates) app.launch();
        return Transport{Transport::liveDaemonSilentIPC};
    }
    // The order matters: nothing is written unless a launch is wanted and possible, and the file
    // is written before the launch so that the new process finds it.
    if (!options.launchIfNeeded || !app.isInstalled() || !enqueue(envelope)) return {};
    if (!app.launch(activates ? VexoSuiteApp::Start::inFront : VexoSuiteApp::Start::inBackground)) return {};
    return Transport{Transport::guiLaunch};
}

bool VexoSuiteCommandBus::send(VexoSuiteCommandKind kind, VexoSuiteApp from, VexoSuiteApp to,
                               const VexoSuiteCommandOptions& options) const {
    if (isNoTarget(options)) return false;
    const Envelope envelope = makeEnvelope(kind, from, to, options);
    if (!isHeadlessFeature(kind)) return show(envelope, options).has_value();
    // True from here means that the tool was started, not that it succeeded; its result is
    // dropped.
    if (VexoSuiteCLIBridge::invocation(envelope) && to.isCLIAvailable()) {
        // The envelope is a parameter and not a capture: parameters are copied into the
        // coroutine's frame, while captures would die with the temporary lambda at the end of this
        // statement.
        spawn([](Envelope envelope) -> QCoro::Task<> {
            co_await VexoSuiteCLIBridge::runCLI(envelope, QStringList(), 45);
        }(envelope));
        return true;
    }
    return to.isRunning() && hand(envelope);
}

QCoro::Task<VexoSuiteCommandResult> VexoSuiteCommandBus::execute(VexoSuiteCommandKind kind, VexoSuiteApp from,
                                                                 VexoSuiteApp to,
                                                                 VexoSuiteCommandOptions options) const {
    // The coroutine may resume after this object is gone, so everything below uses the copy.
    const VexoSuiteCommandBus bus = *this;
    const QString app = to.rawValue(), command = rawValue(kind);
    if (isNoTarget(options))
        co_return VexoSuiteCommandResult{.exitCode = 2,
                                         .stderr = QStringLiteral("Invalid target PID."),
                                         .summary = vexoText(QStringLiteral("Invalid target process ID."),
                                                             QStringLiteral("Geçersiz hedef süreç kimliği."))};

    const Envelope envelope = makeEnvelope(kind, from, to, options);
    if (!isHeadlessFeature(kind)) {
        const auto show = [=] { return bus.show(envelope, options); };
        if (const auto transport = co_await inBackground(show))
            co_return VexoSuiteCommandResult{
                .succeeded = true,
                .transport = *transport,
                .summary = vexoText("Dispatched {0} to {1}.", "{1} uygulamasına iletildi.", {command, app})};
        co_return VexoSuiteCommandResult{.exitCode = 1,
                                         .stderr = app + QStringLiteral(" is not installed or unavailable."),
                                         .summary = vexoText("{0} is not installed.", "{0} kurulu değil.", {app})};
    }

    // A result from the tool is final, even a failed one. Only when there is no command line or no
    // tool does the command go on to the running application, so it isn't carried out twice.
    if (const auto result =
            co_await VexoSuiteCLIBridge::runCLI(envelope, options.extraCLISearchDirectories, options.timeoutSeconds))
        co_return *result;
    // Three answers: nothing when the application isn't running, false when the file couldn't be
    // written, true when it was handed over.
    const auto hand = [=]() -> std::optional<bool> {
        if (!to.isRunning()) return {};
        return bus.hand(envelope);
    };
    const auto handed = co_await inBackground(hand);
    // 127 is the shell's exit code for a command that isn't found.
    if (!handed)
        co_return VexoSuiteCommandResult{.exitCode = 127,
                                         .stderr = app + QStringLiteral(" CLI is unavailable and ") + app +
                                                   QStringLiteral(" is not running."),
                                         .summary = vexoText("{0} CLI not found and app is not running in background.",
                                                             "{0} CLI bulunamadı ve arka planda çalışmıyor.", {app})};
    // The transport names the route that was tried, although it failed.
    if (!*handed)
        co_return VexoSuiteCommandResult{
            .exitCode = 1,
            .stderr = QStringLiteral("Failed to enqueue silent IPC command."),
            .transport = {Transport::liveDaemonSilentIPC},
            .summary = vexoText("Failed to send command to {0}.", "{0} uygulamasına komut gönderilemedi.", {app})};
    // Success means handed over; whether the application carried it out is not known here.
    co_return VexoSuiteCommandResult{.succeeded = true,
                                     .transport = {Transport::liveDaemonSilentIPC},
                                     .summary = vexoText("Sent {0} silently to running {1}.",
                                                         "{1} arka plan işlemine sessizce iletildi.", {command, app})};
}

Subscription VexoSuiteCommandBus::startListening(VexoSuiteApp app, Handler handler) const {
    // The subscription holds the handler, whoever delivers only looks for it.
    const auto held = std::make_shared<const Handler>(std::move(handler));
    // Shared by the notification and the timer below. If both fire for one command, only one of
    // them gets the file, so the handler runs once. The weak pointer lets a late timer find that
    // nobody listens any more.
    const auto pass = [bus = *this, app, weak = std::weak_ptr(held)] { spawn(deliver(bus, app, weak)); };
    const auto notified = std::make_shared<Subscription>(
        DistributedNotifications::subscribe(notificationName(app), [pass](const QString&) { pass(); }));
    // A command may have been left for this start.
    QTimer::singleShot(std::chrono::milliseconds(350), qApp, pass);
    return Subscription([held, notified] { notified->end(); });
}

Subscription VexoSuiteCommandBus::observeDataChanged(VexoSuiteApp app, std::function<void()> handler) const {
    return DistributedNotifications::subscribe(VexoSuiteCLIBridge::dataChangedNotificationName(app),
                                               [handler = std::move(handler)](const QString&) { handler(); });
}
