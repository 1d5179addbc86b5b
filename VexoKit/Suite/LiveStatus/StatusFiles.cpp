/*
 * Exchanges live status between the suite's programs through one JSON file for each program that
 * has a status. The publishers encode a record, most of them after bringing it into range, and
 * hand it to the shared publish step with the file's path. The readers share one template that
 * loads, decodes and checks the age, so a caller gets either a recent record or nothing. Reading
 * and removing both go through m_files.
 */
#include "Platform/Foundation/Files.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteAudioMixerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteFocusSessionLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMemoryLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteMusicPlayerLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteProcessLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteSystemMonitorLiveStatus.h"
#include "VexoKit/Suite/LiveStatus/VexoSuiteTaskPlannerLiveStatus.h"
#include "VexoKit/Suite/VexoSuiteTelemetryBus.h"

using Bus = VexoSuiteTelemetryBus;

// The names are the meeting point of separate programs, so a changed name cuts off a reader that
// still uses the old one. For vexoMemory the result is memorytool-live.json in the base directory;
// a program without a status gives an empty string, which callers must check for.
QString Bus::statusFile(VexoSuiteApp app) const {
    const char* name = nullptr;
    switch (app) {
    case VexoSuiteApp::vexoMemory: name = "memorytool"; break;
    case VexoSuiteApp::vexoMonitor: name = "sysmonitor"; break;
    case VexoSuiteApp::vexoProcesses: name = "procmanager"; break;
    case VexoSuiteApp::vexoMixer: name = "audiomixer"; break;
    case VexoSuiteApp::vexoMusic: name = "musicplayer"; break;
    case VexoSuiteApp::vexoFocus: name = "focustimer"; break;
    case VexoSuiteApp::vexoPlanner: name = "taskplanner"; break;
    default: return {};
    }
    return baseDirectory + QStringLiteral("/%1-live.json").arg(QLatin1StringView(name));
}

void Bus::clearStatus(VexoSuiteApp app) {
    // The path is copied into the task because the task may run after this method has returned.
    // Whether the removal worked is not reported.
    if (const QString file = statusFile(app); !file.isEmpty()) m_files.async([file] { QFile::remove(file); });
}

// The body is needed wherever it is instantiated, so the typed readers below are what other source
// files call.
template<class Status>
std::optional<Status> Bus::readStatus(VexoSuiteApp app, const QDateTime& now, double maxAgeSeconds) {
    std::optional<Status> status;
    // The task writes to a local variable by reference, so it has to be finished before this
    // method goes on; an asynchronous call would not do.
    m_files.sync([&] {
        try {
            status = Json::read<Status>(Platform::Files::read(statusFile(app)));
        } catch (const Platform::Error&) {
            // Missing or damaged: there is no status.
        }
    });
    // A record that is too old is treated like a missing one, so callers need no age check of
    // their own.
    return status && isFresh(*status, now, maxAgeSeconds) ? status : std::nullopt;
}

// Works on its own copy. Only the offload progress is brought into range; the other figures go out
// as the memory tool gave them.
static VexoSuiteMemoryLiveStatus withProgressInRange(VexoSuiteMemoryLiveStatus status) {
    if (status.offloadProgress) status.offloadProgress = status.offloadProgress->normalized();
    return status;
}

void Bus::publishMemoryStatus(const VexoSuiteMemoryLiveStatus& status, bool notifyPeers) {
    publish(statusFile(VexoSuiteApp::vexoMemory), Json::encode(withProgressInRange(status)), notifyPeers);
}
std::optional<VexoSuiteMemoryLiveStatus> Bus::readMemoryStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteMemoryLiveStatus>(VexoSuiteApp::vexoMemory, now, maxAgeSeconds);
}

// Peers are not notified of this record, and the caller cannot ask for it; they see it at their
// next read. It is also encoded without a range step.
void Bus::publishSystemMonitorStatus(const VexoSuiteSystemMonitorLiveStatus& status) {
    publish(statusFile(VexoSuiteApp::vexoMonitor), Json::encode(status), false);
}
std::optional<VexoSuiteSystemMonitorLiveStatus> Bus::readSystemMonitorStatus(const QDateTime& now,
                                                                             double maxAgeSeconds) {
    return readStatus<VexoSuiteSystemMonitorLiveStatus>(VexoSuiteApp::vexoMonitor, now, maxAgeSeconds);
}

// As with the system monitor, the record goes out unchanged and without a notice to peers.
void Bus::publishProcessStatus(const VexoSuiteProcessLiveStatus& status) {
    publish(statusFile(VexoSuiteApp::vexoProcesses), Json::encode(status), false);
}
std::optional<VexoSuiteProcessLiveStatus> Bus::readProcessStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteProcessLiveStatus>(VexoSuiteApp::vexoProcesses, now, maxAgeSeconds);
}

void Bus::publishAudioMixerStatus(const VexoSuiteAudioMixerLiveStatus& status, bool notifyPeers) {
    // Normalizing here covers each channel too, so a channel volume of 3 is stored as 2.
    publish(statusFile(VexoSuiteApp::vexoMixer), Json::encode(status.normalized()), notifyPeers);
}
std::optional<VexoSuiteAudioMixerLiveStatus> Bus::readAudioMixerStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteAudioMixerLiveStatus>(VexoSuiteApp::vexoMixer, now, maxAgeSeconds);
}

void Bus::publishMusicPlayerStatus(const VexoSuiteMusicPlayerLiveStatus& status, bool notifyPeers) {
    // Negative times are stored as 0 and the volume ends at 1.
    publish(statusFile(VexoSuiteApp::vexoMusic), Json::encode(status.normalized()), notifyPeers);
}
std::optional<VexoSuiteMusicPlayerLiveStatus> Bus::readMusicPlayerStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteMusicPlayerLiveStatus>(VexoSuiteApp::vexoMusic, now, maxAgeSeconds);
}

void Bus::publishFocusSessionStatus(const VexoSuiteFocusSessionLiveStatus& status, bool notifyPeers) {
    // The same ranges are applied again when a record is decoded, so files from other writers are
    // covered as well.
    publish(statusFile(VexoSuiteApp::vexoFocus), Json::encode(status.normalized()), notifyPeers);
}
std::optional<VexoSuiteFocusSessionLiveStatus> Bus::readFocusSessionStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteFocusSessionLiveStatus>(VexoSuiteApp::vexoFocus, now, maxAgeSeconds);
}

void Bus::publishTaskPlannerStatus(const VexoSuiteTaskPlannerLiveStatus& status, bool notifyPeers) {
    // The lower ends show up in the file: a daily capacity of 0 is written as 30 minutes.
    publish(statusFile(VexoSuiteApp::vexoPlanner), Json::encode(status.normalized()), notifyPeers);
}
std::optional<VexoSuiteTaskPlannerLiveStatus> Bus::readTaskPlannerStatus(const QDateTime& now, double maxAgeSeconds) {
    return readStatus<VexoSuiteTaskPlannerLiveStatus>(VexoSuiteApp::vexoPlanner, now, maxAgeSeconds);
}
