#pragma once
#include "VexoVMCore/Machines/VMGuestOS.h"
#include <QStringList>
#include <optional>

// A system that images are named after.
struct KnownSystem {
    VMGuestOS guestOS;
    QString name, usualLogin;
    QStringList words; // in the names of its images

    static const QList<KnownSystem>& all();
};

// What the name of an installer or disk image tells about the machine that it is for. The file is never opened.
struct ImageNameHints {
    std::optional<VMGuestOS> guestOS;
    std::optional<VMArchitecture> architecture;
    std::optional<KnownSystem> system;
    bool isBootDisk = false;
    bool needsSeed = false; // without one, a cloud image has no login, and Windows 11 refuses the machine
    bool needsLegacyBIOS = false;

    static ImageNameHints of(const QString& path);
};
