/*
 * Reads the batteries that the kernel lists in sysfs and sums them up as one. Supplies that belong
 * to a peripheral or aren't present are skipped. Without a battery the defaults stay: 100 per
 * cent, neither charging nor discharging.
 */
#include "Platform/Desktop/PowerStatus.h"
#include <QDir>
#include <QFile>

namespace Platform {

PowerStatus PowerStatus::sample(const QString& root) {
    const QDir supplies(root + QStringLiteral("/sys/class/power_supply"));
    const auto read = [&](const QString& supply, const char* name) {
        QFile file(supplies.filePath(supply + u'/' + QLatin1StringView(name)));
        // A missing file reads as empty, so a supply without a scope or present entry still
        // counts.
        return file.open(QFile::ReadOnly) ? file.readAll().trimmed() : QByteArray();
    };

    PowerStatus status;
    double now = 0, full = 0;
    for (const QString& supply : supplies.entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        // A mouse, a headset or a tablet pen reports its battery here too.
        if (read(supply, "type") != "Battery" || read(supply, "scope") == "Device") continue;
        if (read(supply, "present") == "0") continue;
        status.hasBattery = true;

        const QByteArray state = read(supply, "status");
        status.onBattery |= state == "Discharging";
        status.charging |= state == "Charging";

        // Some batteries tell energy, some charge, some only per cent.
        for (const auto& [current, most] : {std::pair{"energy_now", "energy_full"}, {"charge_now", "charge_full"}}) {
            const double size = read(supply, most).toDouble();
            if (size <= 0) continue;
            now += read(supply, current).toDouble();
            full += size;
            break;
        }
        if (full == 0) status.percent = read(supply, "capacity").isEmpty() ? 100 : read(supply, "capacity").toInt();
    }
    // Weighted by size: 30 of 40 and 10 of 60 make 40 per cent, not the mean of 75 and 16.
    if (full > 0) status.percent = int(100 * now / full);
    // A charge may be reported above the full one: 51 of 50 would be 102.
    status.percent = qBound(0, status.percent, 100);
    return status;
}

} // namespace Platform
