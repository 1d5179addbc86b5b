/*
 * Turns a phone's requests into operations of the studio and their outcomes into short answers.
 * makeMobileBridgeHandlers binds the functions to one studio and hands them out as a table. Most
 * commands check the machine or plugin first, then pass an operation to carriedOut, which makes a
 * response of its outcome or exception. Where the end may be far off, within or accepted limits
 * the wait and answers with a text prepared beforehand. The display functions differ: they refuse
 * some machines by throwing MobileRejection and pass the rest to callbacks held by
 * studio.phones().
 */
#include "VexoVM/Controller/Phones/MobileBridgeHandlers.h"
#include "VexoKit/Texts/VexoTextInEnglish.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Phones/MobileSummaries.h"
#include "VexoVM/Controller/Phones/VMStudioPhones.h"
#include "VexoVM/Controller/Plugins/VMStudioPlugins.h"
#include "VexoVM/Controller/Snapshots/VMStudioSnapshots.h"
#include "VexoVMCore/Machines/VMHostFit.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Mobile/MobileWire.h"

namespace MobileCommands {
namespace {

using Studio = VMStudioViewModel;
using Answer = VMMobileBridgeHandlers::Answer;

// Phones are answered in English, whatever the studio speaks.
MobileActionResponse done(const QString& message) { return {.ok = true, .message = vexoTextInEnglish(message)}; }
// Leaves ok at its default, where done sets it to true. takeSnapshot tells the two apart by that
// field alone.
MobileActionResponse refused(const QString& message) { return {.message = vexoTextInEnglish(message)}; }

// The studio's news tell of it as they do of a request at the desk. Without a message, the outcome's text is it.
Answer carriedOut(Studio& studio, Operation operation, QString message = {}) {
    // Exceptions end here and become refusals that carry their text, so commands built on this
    // need no handling of their own for a failed operation.
    try {
        const Outcome outcome = co_await studio.reported(std::move(operation));
        // An outcome that goes on and has a text overrides the message, which would claim too
        // much. For example, "Stopped 'X'." gives way to the outcome's text if goesOn is set, but
        // stays if that text is empty.
        const bool isLater = outcome.goesOn && !outcome.text.isEmpty();
        co_return done(message.isEmpty() || isLater ? outcome.text : message);
    } catch (const std::exception& error) {
        const QString reason = Platform::errorText(error);
        co_return refused(reason.isEmpty() ? "The request was not carried out." : reason);
    }
}

// For what may take long: a phone that hears nothing takes that for a failure, and asks again.
Answer within(std::chrono::milliseconds time, Answer answer, QString otherwise) {
    try {
        // The co_await has to stand inside the try: if the task were returned unawaited, TimedOut
        // would surface in the caller and miss the catch.
        co_return co_await Platform::withTimeout(std::move(answer), time);
    } catch (const Platform::TimedOut&) {
        co_return done(otherwise);
    }
}

// The phone hears of a refusal, which comes at the outset, and doesn't wait for the end.
Answer accepted(Studio& studio, Operation operation, QString message) {
    // The message is given twice, as the text for success and as the text for a timeout, so the
    // phone reads the same either way. A refusal that comes after 750 ms no longer reaches it.
    return within(std::chrono::milliseconds(750), carriedOut(studio, std::move(operation), message), message);
}

// Takes the machine and the name by value, since this coroutine can still be waiting when
// performVMAction, whose locals they were, has returned.
Answer takeSnapshot(Studio& studio, VMMachineSpec machine, QString name) {
    const MobileActionResponse answer =
        co_await carriedOut(studio, studio.snapshots().createSnapshot(machine.id, name, "Created via VexoVM Mobile"));
    if (!answer.ok) co_return answer;
    // Read anew from the studio, because the machine passed in is a copy from before the snapshot
    // and lacks it.
    const QList<VMSnapshot> snapshots = studio.requireMachine(machine.id).snapshots;
    const auto taken = std::ranges::find(snapshots, name, &VMSnapshot::name);
    // If no snapshot of that name is found, the plain wording is used.
    const bool isClone = taken != snapshots.end() && taken->usedAPFSClone;
    co_return done(QString(isClone ? "Created zero-copy snapshot '" : "Created snapshot '") + name + "' for '" +
                   machine.name + "'.");
}

// Wraps a finished response in a task, so that functions which aren't coroutines themselves can
// return a refusal next to a running operation.
Answer answered(MobileActionResponse response) { co_return response; }

// Not a coroutine: it picks the operation, hands over its texts and returns. The lambdas capture
// locals by reference, which holds only because they are called before the return.
Answer performVMAction(Studio& studio, QUuid id, MobileVMActionRequest request) {
    const auto machine = studio.machine(id);
    if (!machine) return answered(refused("VM not found on the host."));
    const QString name = u'\'' + machine->name + u'\'';
    const auto boot = [&](bool burner, bool headless) {
        return studio.startMachine(id, {.burner = burner, .headless = headless, .by = Asker::phone});
    };
    const auto run = [&](VMMachineAction::Kind kind) { return studio.action(kind, id).run(); };
    using enum MobileVMActionKind;
    switch (request.action) {
    case start:
        // With a console to open, the current burner flag is passed on, so that a burner session
        // isn't asked for as an ordinary one.
        if (studio.action(VMMachineAction::openConsole, id).isAvailable()) // and a paused one goes on
            return carriedOut(studio, boot(studio.status(id).isBurnerSession, false),
                              "Opened the display of " + name + " on the host.");
        return accepted(studio, boot(false, false), "Booting " + name + " on the host…");
    case startHeadless:
        // No message is given for a live machine, so the phone reads the outcome's own text.
        if (studio.status(id).isLive()) return carriedOut(studio, boot(false, true));
        return accepted(studio, boot(false, true), "Booting " + name + " in Headless Serial Mode…");
    case burner: return accepted(studio, boot(true, true), "Launching disposable Burner clone of " + name + "…");
    case hibernate:
        return accepted(studio, studio.hibernateMachine(id, Asker::phone),
                        "Hibernating " + name + " (saving RAM state)…");
    case stop:
        return carriedOut(studio, run(VMMachineAction::shutDown), "Sent graceful ACPI shutdown to " + name + ".");
    case forceStop:
        // Tested beforehand, so that the phone gets a refusal with the machine's name and no
        // operation is begun.
        if (!studio.action(VMMachineAction::forceStop, id).isAvailable())
            return answered(refused(name + " is not running."));
        return accepted(studio, studio.forceStop(id), "Force stopping " + name + "…");
    case snapshot: {
        // A missing name and one of blanks are treated alike: both become something like "Mobile
        // Snapshot 14:05:09". The seconds help to keep such names apart, which matters as
        // takeSnapshot finds its snapshot by name.
        QString point = request.snapshotName.value_or(QString()).trimmed();
        if (point.isEmpty()) point = "Mobile Snapshot " + QTime::currentTime().toString("HH:mm:ss");
        // A snapshot done within three seconds is answered by takeSnapshot, which knows whether it
        // was a clone. A slower one gets the "Creating" text.
        return within(std::chrono::seconds(3), takeSnapshot(studio, *machine, point),
                      "Creating snapshot '" + point + "' for " + name + "…");
    }
    case reclaimRAM: {
        // Shifting bytes by 21 halves them and converts to MB in one step: 8 GiB gives 4096. The
        // floor is 512, so a machine with 512 MiB, whose half is 256, gets a target of 512.
        const qint64 target = std::max<qint64>(VMHostFit::memoryHere(*machine) >> 21, 512);
        return carriedOut(studio, studio.applyLiveMemoryBalloon(id, target),
                          "Reclaimed 50% RAM balloon (" + QString::number(target) + " MB target) on " + name + ".");
    }
    }
    // Every case returns. A new kind of action needs a case of its own, since running into this
    // line is undefined behaviour.
    Q_UNREACHABLE();
}

// Ctrl+C takes precedence: if a request has both it and a line, the line isn't sent.
MobileActionResponse sendSerial(Studio& studio, QUuid id, const MobileSerialRequest& request) {
    const auto machine = studio.machine(id);
    if (!machine) return refused("VM not found.");
    const auto noConsole = refused("'" + machine->name + "' has no serial console that takes input now.");
    if (request.sendCtrlC.value_or(false))
        return studio.sendSerialCtrlC(id) ? done("Sent Ctrl+C to '" + machine->name + "' serial TTY.") : noConsole;
    // Only an absent line is refused. An empty one is passed on, which amounts to pressing Enter
    // alone.
    if (!request.line) return refused("Empty serial request.");
    return studio.sendSerialLine(id, *request.line) ? done("Sent serial input to '" + machine->name + "'.") : noConsole;
}

Answer runExec(Studio& studio, QUuid id, const QString& command) {
    const auto machine = studio.machine(id);
    if (!machine) return answered(refused("VM not found."));
    // Trimming serves the test only; the command itself is passed on with its blanks.
    if (command.trimmed().isEmpty()) return answered(refused("Command cannot be empty."));
    return accepted(studio, studio.guests().runGuestSSHCommand(id, command),
                    "Dispatched SSH command to '" + machine->name + "'.");
}

// A phone asks for no more: its file is on the host, where the guest can fetch it.
Operation sentOrQueued(Studio& studio, QUuid id, std::shared_ptr<const MobileUpload> upload) {
    try {
        // Declined is turned into an outcome that goes on. Left as an exception, it would reach
        // carriedOut and be told to the phone as a refusal. The shared pointer in this coroutine's
        // frame keeps the upload alive for as long as the transfer is awaited.
        co_return co_await studio.guests().transferDroppedFilesToGuest(id, {upload->file});
    } catch (const Declined& waits) {
        co_return {.text = waits.text(), .goesOn = true};
    }
}

// A guest that boots is waited for.
Answer dropFile(Studio& studio, QUuid id, std::shared_ptr<const MobileUpload> upload) {
    const auto machine = studio.machine(id);
    if (!machine) return answered(refused("Target VM not found."));
    const QString file = QFileInfo(upload->file).fileName();
    // No message goes to carriedOut, so a transfer that ends within five seconds is answered with
    // its own outcome, and the "Queued" text is for slower ones.
    return within(std::chrono::seconds(5), carriedOut(studio, sentOrQueued(studio, id, upload)),
                  "Queued '" + file + "' for '" + machine->name + "' via VexoDrop.");
}

// Of some machines no way of starting brings the display into the studio.
void requireDisplayInStudio(const Studio& studio, QUuid id) {
    // An unknown machine passes this test and is left to the callback that follows.
    if (const auto machine = studio.machine(id); machine && !studio.abilities(*machine).consoleWindow)
        throw MobileRejection(
            409, "The display of a machine with a legacy BIOS can't be streamed. Use its serial console or SSH.");
}

// As this is a coroutine, the rejection is thrown when the task is awaited. In sendDisplayInput,
// which is none, it is thrown by the call itself. No frame is returned if no callback is set.
QCoro::Task<std::optional<MobileScreenFrame>> captureScreen(Studio& studio, QUuid id, int maxWidth, double quality) {
    requireDisplayInStudio(studio, id);
    const auto& capture = studio.phones().onCaptureDisplayFrame;
    if (!capture) co_return std::nullopt;
    co_return co_await capture(id, maxWidth, quality);
}

Answer sendDisplayInput(Studio& studio, QUuid id, const MobileDisplayInputRequest& request) {
    requireDisplayInStudio(studio, id);
    const auto& send = studio.phones().onSendDisplayInput;
    return send ? send(id, request) : answered(refused("Display input unavailable."));
}

QList<MobilePluginSummary> listPlugins(const Studio& studio) {
    const VMStudioPlugins& plugins = studio.plugins();
    QList<MobilePluginSummary> summaries;
    for (const VMInstalledPlugin& plugin : *plugins.installedPlugins) {
        // Bound by position, so the names must follow the order of the fields in
        // VMInstalledPlugin.
        const auto& [manifest, state, folder] = plugin;
        MobilePluginSummary summary{.id = manifest.id,
                                    .name = manifest.name,
                                    .category = Platform::rawValue(manifest.category),
                                    .executionMode = Platform::rawValue(manifest.executionMode),
                                    .summaryEN = manifest.summaryEN,
                                    .summaryTR = manifest.summaryTR,
                                    .isEnabled = state.isEnabled,
                                    .isRunning = plugins.pluginRuntimeStatuses.value(manifest.id).isRunning,
                                    .webUIURL = plugins.webUI(plugin),
                                    .hostPorts = plugins.hostPorts(plugin),
                                    .attachedVMIDs = state.attachedVMIDs};
        // onlinePorts is thus a part of hostPorts in the same order: ports 80 and 81 with only 81
        // online give a list of just 81.
        for (const quint16 port : summary.hostPorts)
            if (plugins.pluginOnlinePorts.contains(port)) summary.onlinePorts << port;
        summaries << summary;
    }
    return summaries;
}

Answer performPluginAction(Studio& studio, const QString& id, const MobilePluginActionRequest& request) {
    VMStudioPlugins& plugins = studio.plugins();
    // Handled before the lookup, because a probe concerns all plugins and its id needn't name an
    // installed one.
    if (request.action == u"probe") {
        plugins.refreshPluginPortHealth();
        return answered(done("Probed live plugin TCP ports."));
    }
    const auto plugin = plugins.find(id);
    // The id is compared again, so that only an exact match is acted on, whatever else find may
    // accept.
    if (!plugin || plugin->manifest.id != id) return answered(refused("Plugin '" + id + "' not installed."));
    const QString name = plugin->manifest.name;
    if (request.action == u"stop")
        return carriedOut(studio, plugins.stopHostPluginDaemon(id), "Stopped '" + name + "'.");
    if (request.action != u"start") return answered(refused("Unsupported plugin action '" + request.action + "'."));
    // A missing or malformed id parses to the null QUuid. If no machine is found for it, the one
    // selected in the studio is taken, and with none selected the daemon is started without a
    // target.
    auto target = studio.machine(QUuid::fromString(request.targetVMID.value_or(QString())));
    if (!target) target = studio.selectedMachine();
    return carriedOut(
        studio, plugins.startHostPluginDaemon(id, target ? std::optional(target->id) : std::nullopt, Asker::phone),
        "Started '" + name + "'.");
}

} // namespace
} // namespace MobileCommands

VMMobileBridgeHandlers makeMobileBridgeHandlers(VMStudioViewModel& studio) {
    // Fixes the studio as first argument of each handler, so the bridge passes only what the phone
    // sent. std::ref keeps bind_front from trying to copy the studio.
    const auto ofStudio = [&studio](auto handler) { return std::bind_front(handler, std::ref(studio)); };
    return {.hostSnapshot = ofStudio(MobileSummaries::hostSnapshot),
            .listVMs = ofStudio(MobileSummaries::listVMs),
            .performVMAction = ofStudio(MobileCommands::performVMAction),
            .consoleSnapshot = ofStudio(MobileSummaries::consoleSnapshot),
            .sendSerial = ofStudio(MobileCommands::sendSerial),
            .runExec = ofStudio(MobileCommands::runExec),
            .dropFile = ofStudio(MobileCommands::dropFile),
            .captureScreen = ofStudio(MobileCommands::captureScreen),
            .sendDisplayInput = ofStudio(MobileCommands::sendDisplayInput),
            .listPlugins = ofStudio(MobileCommands::listPlugins),
            .performPluginAction = ofStudio(MobileCommands::performPluginAction)};
}
