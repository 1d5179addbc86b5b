#pragma once
#include "Platform/Foundation/Json.h"

// What a phone sends.

struct MobilePairRequest {
    QString pin, deviceName, platform;
    bool operator==(const MobilePairRequest&) const = default;

    static void fields(auto& f) {
        using R = MobilePairRequest;
        f.required("pin", &R::pin);
        f.required("deviceName", &R::deviceName);
        f.required("platform", &R::platform);
    }
};

enum class MobileVMActionKind { start, startHeadless, burner, hibernate, stop, forceStop, snapshot, reclaimRAM };

struct MobileVMActionRequest {
    MobileVMActionKind action = MobileVMActionKind::start;
    std::optional<QString> snapshotName;
    bool operator==(const MobileVMActionRequest&) const = default;

    static void fields(auto& f) {
        f.required("action", &MobileVMActionRequest::action);
        f.field("snapshotName", &MobileVMActionRequest::snapshotName);
    }
};

// With Ctrl+C, the line is ignored.
struct MobileSerialRequest {
    std::optional<QString> line;
    std::optional<bool> sendCtrlC;
    bool operator==(const MobileSerialRequest&) const = default;

    static void fields(auto& f) {
        f.field("line", &MobileSerialRequest::line);
        f.field("sendCtrlC", &MobileSerialRequest::sendCtrlC);
    }
};

struct MobileExecRequest {
    QString command;
    bool operator==(const MobileExecRequest&) const = default;

    static void fields(auto& f) { f.required("command", &MobileExecRequest::command); }
};

// The action is "probe", "start" or "stop".
struct MobilePluginActionRequest {
    QString action;
    std::optional<QString> targetVMID;
    bool operator==(const MobilePluginActionRequest&) const = default;

    static void fields(auto& f) {
        f.required("action", &MobilePluginActionRequest::action);
        f.field("targetVMID", &MobilePluginActionRequest::targetVMID);
    }
};
