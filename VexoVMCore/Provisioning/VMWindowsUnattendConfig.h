#pragma once
#include <QString>
#include <optional>

// What Windows Setup is told instead of asking: it asks for whatever is empty. A fresh record holds the defaults,
// without a password.
struct VMWindowsUnattendConfig {
    QString computerName = QStringLiteral("VEXOVM-WIN11");
    QString username = QStringLiteral("Admin"); // the administrator to create
    QString password;
    QString locale, inputLocale; // its region and keyboard, as in "en-US"
    bool bypassTPMAndSecureBoot = true;
    bool bypassMicrosoftAccountOOBE = true;
    bool enableRemoteDesktop = true;
    bool enableOpenSSHServer = true;
    bool disableTelemetry = true;
    std::optional<QString> sshAuthorizedPublicKey;
    bool operator==(const VMWindowsUnattendConfig&) const = default;

    static VMWindowsUnattendConfig turkishPreset() {
        return {.locale = QStringLiteral("tr-TR"), .inputLocale = QStringLiteral("tr-TR")};
    }
};
