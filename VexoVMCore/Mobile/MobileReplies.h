#pragma once
#include "Platform/Foundation/Json.h"

// What a phone is told. Every timestampISO is in UTC, in whole seconds.

inline constexpr qint64 mobileProtocolVersion = 1;

struct MobileHealthResponse {
    bool ok = true;
    QString service = QStringLiteral("vexovm-mobile-bridge");
    qint64 protocolVersion = mobileProtocolVersion;
    QString hostName, appVersion;
    bool operator==(const MobileHealthResponse&) const = default;

    static void fields(auto& f) {
        using R = MobileHealthResponse;
        f.required("ok", &R::ok);
        f.required("service", &R::service);
        f.required("protocolVersion", &R::protocolVersion);
        f.required("hostName", &R::hostName);
        f.required("appVersion", &R::appVersion);
    }
};

// The only time that the token is sent.
struct MobilePairResponse {
    bool ok = true;
    QUuid deviceID;
    QString bearerToken, hostName;
    qint64 protocolVersion = mobileProtocolVersion;
    bool operator==(const MobilePairResponse&) const = default;

    static void fields(auto& f) {
        using R = MobilePairResponse;
        f.required("ok", &R::ok);
        f.required("deviceID", &R::deviceID);
        f.required("bearerToken", &R::bearerToken);
        f.required("hostName", &R::hostName);
        f.required("protocolVersion", &R::protocolVersion);
    }
};

struct MobileHostSnapshot {
    QString hostName, appVersion;
    bool isAppleSilicon = false;
    QString coreTopology;
    qint64 hostMemoryGB = 0, allocatedRunningRAMGB = 0, runningVMCount = 0, totalVMCount = 0, storageFreeGB = 0;
    bool rosettaAvailable = false;
    quint16 bridgePort = 0;
    QStringList lanAddresses;
    QDateTime timestampISO;
    bool operator==(const MobileHostSnapshot&) const = default;

    static void fields(auto& f) {
        using R = MobileHostSnapshot;
        f.required("hostName", &R::hostName);
        f.required("appVersion", &R::appVersion);
        f.required("isAppleSilicon", &R::isAppleSilicon);
        f.required("coreTopology", &R::coreTopology);
        f.required("hostMemoryGB", &R::hostMemoryGB);
        f.required("allocatedRunningRAMGB", &R::allocatedRunningRAMGB);
        f.required("runningVMCount", &R::runningVMCount);
        f.required("totalVMCount", &R::totalVMCount);
        f.required("storageFreeGB", &R::storageFreeGB);
        f.required("rosettaAvailable", &R::rosettaAvailable);
        f.required("bridgePort", &R::bridgePort);
        f.required("lanAddresses", &R::lanAddresses);
        f.required("timestampISO", &R::timestampISO);
    }
};

struct MobileVMPortForwardDTO {
    QString label;
    quint16 hostPort = 0, guestPort = 0;
    bool enabled = false;
    bool operator==(const MobileVMPortForwardDTO&) const = default;

    static void fields(auto& f) {
        using R = MobileVMPortForwardDTO;
        f.required("label", &R::label);
        f.required("hostPort", &R::hostPort);
        f.required("guestPort", &R::guestPort);
        f.required("enabled", &R::enabled);
    }
};

struct MobileVMSummary {
    QUuid id;
    QString name, guestOS, guestOSBadge, architecture;
    qint64 cpuCount = 0, memoryGB = 0, diskSizeGB = 0, allocatedDiskMB = 0;
    QString state, stateLabelEN, stateLabelTR;
    bool isBurner = false, isHeadless = false;
    std::optional<QString> guestIP;
    bool hasHibernatedState = false;
    qint64 snapshotCount = 0;
    bool guestToolsConnected = false;
    QString sshUsername;
    QList<MobileVMPortForwardDTO> portForwards;
    QStringList tags;
    bool operator==(const MobileVMSummary&) const = default;

    static void fields(auto& f) {
        using R = MobileVMSummary;
        f.required("id", &R::id);
        f.required("name", &R::name);
        f.required("guestOS", &R::guestOS);
        f.required("guestOSBadge", &R::guestOSBadge);
        f.required("architecture", &R::architecture);
        f.required("cpuCount", &R::cpuCount);
        f.required("memoryGB", &R::memoryGB);
        f.required("diskSizeGB", &R::diskSizeGB);
        f.required("allocatedDiskMB", &R::allocatedDiskMB);
        f.required("state", &R::state);
        f.required("stateLabelEN", &R::stateLabelEN);
        f.required("stateLabelTR", &R::stateLabelTR);
        f.required("isBurner", &R::isBurner);
        f.required("isHeadless", &R::isHeadless);
        f.field("guestIP", &R::guestIP);
        f.required("hasHibernatedState", &R::hasHibernatedState);
        f.required("snapshotCount", &R::snapshotCount);
        f.required("guestToolsConnected", &R::guestToolsConnected);
        f.required("sshUsername", &R::sshUsername);
        f.required("portForwards", &R::portForwards);
        f.required("tags", &R::tags);
    }
};

struct MobileExecLogEntry {
    QUuid id;
    QString command, output;
    qint32 exitCode = 0;
    QDateTime timestampISO;
    bool operator==(const MobileExecLogEntry&) const = default;

    static void fields(auto& f) {
        using R = MobileExecLogEntry;
        f.required("id", &R::id);
        f.required("command", &R::command);
        f.required("output", &R::output);
        f.required("exitCode", &R::exitCode);
        f.required("timestampISO", &R::timestampISO);
    }
};

struct MobileConsoleSnapshot {
    QUuid vmID;
    QString vmName, state;
    std::optional<QString> guestIP;
    QString serialOutput;
    QList<MobileExecLogEntry> recentExecLogs;
    bool operator==(const MobileConsoleSnapshot&) const = default;

    static void fields(auto& f) {
        using R = MobileConsoleSnapshot;
        f.required("vmID", &R::vmID);
        f.required("vmName", &R::vmName);
        f.required("state", &R::state);
        f.field("guestIP", &R::guestIP);
        f.required("serialOutput", &R::serialOutput);
        f.required("recentExecLogs", &R::recentExecLogs);
    }
};

struct MobilePluginSummary {
    QString id, name, category, executionMode, summaryEN, summaryTR;
    bool isEnabled = false, isRunning = false;
    std::optional<QString> webUIURL;
    QList<quint16> hostPorts, onlinePorts;
    QList<QUuid> attachedVMIDs;
    bool operator==(const MobilePluginSummary&) const = default;

    static void fields(auto& f) {
        using R = MobilePluginSummary;
        f.required("id", &R::id);
        f.required("name", &R::name);
        f.required("category", &R::category);
        f.required("executionMode", &R::executionMode);
        f.required("summaryEN", &R::summaryEN);
        f.required("summaryTR", &R::summaryTR);
        f.required("isEnabled", &R::isEnabled);
        f.required("isRunning", &R::isRunning);
        f.field("webUIURL", &R::webUIURL);
        f.required("hostPorts", &R::hostPorts);
        f.required("onlinePorts", &R::onlinePorts);
        f.required("attachedVMIDs", &R::attachedVMIDs);
    }
};
