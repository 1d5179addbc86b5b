#pragma once
#include "Platform/Foundation/Json.h"

// How a paired phone sees and touches a guest's screen.

// One picture of a console's display.
struct MobileScreenFrame {
    QByteArray jpegData;
    int width = 0, height = 0;
};

enum class MobileDisplayInputKind { tap, doubleTap, rightClick, typeText, shortcut };

struct MobileDisplayInputRequest {
    MobileDisplayInputKind kind = MobileDisplayInputKind::tap;
    std::optional<double> x, y; // fractions of the display, from its top left corner
    std::optional<QString> text, shortcut;
    bool operator==(const MobileDisplayInputRequest&) const = default;

    static void fields(auto& f) {
        f.required("kind", &MobileDisplayInputRequest::kind);
        f.field("x", &MobileDisplayInputRequest::x);
        f.field("y", &MobileDisplayInputRequest::y);
        f.field("text", &MobileDisplayInputRequest::text);
        f.field("shortcut", &MobileDisplayInputRequest::shortcut);
    }
};

// The answer to every command of a phone.
struct MobileActionResponse {
    bool ok = false;
    QString message;
    QString timestampISO = QDateTime::currentDateTimeUtc().toString(Qt::ISODate);
    bool operator==(const MobileActionResponse&) const = default;

    static void fields(auto& f) {
        f.required("ok", &MobileActionResponse::ok);
        f.required("message", &MobileActionResponse::message);
        f.required("timestampISO", &MobileActionResponse::timestampISO);
    }
};
