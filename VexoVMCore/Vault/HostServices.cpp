/*
 * Three services on the host that share no state: keeping a machine's folder out of backups,
 * writing the text of a remote desktop file, and sampling the battery. The exclusion is nothing
 * but a tag file in the folder, so the file system holds the setting. The power sample is read
 * from a folder of supplies given by the caller, one subfolder for each.
 */
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <QDir>

namespace VMSecurityVaultEngine {

// Backup programs leave out a folder with this file in it: https://bford.info/cachedir/
static const QByteArray tagSignature = QByteArrayLiteral("Signature: 8a477f597d28d172789f06886806bc55");
static QString tagFile(const QString& bundlePath) { return bundlePath + QStringLiteral("/CACHEDIR.TAG"); }

// Including a machine again means removing the tag; where there is none, nothing has to be done. A
// missing folder is an error then, instead of passing for included. The result is read back from
// the disk, so it tells the actual state and not the one asked for.
bool applyTimeMachineExclusion(const QString& bundlePath, bool excluded) {
    Platform::mustAnswer(bundlePath);
    const QString tag = tagFile(bundlePath);
    if (excluded)
        OwnFiles::replace(tag, tagSignature + "\n# VexoVM keeps this machine out of backups, as its settings say.\n");
    else if (!QFileInfo(bundlePath).isDir() || (OwnFiles::exists(tag) && !QFile::remove(tag)))
        throw Platform::Files::Error(tag, vexoText("The file can't be removed.", "Dosya kaldırılamıyor."));
    return isExcludedFromTimeMachine(bundlePath);
}

// Compares only the first 43 bytes, so a tag with other text after the signature counts too, and a
// shorter file doesn't.
bool isExcludedFromTimeMachine(const QString& bundlePath) {
    OwnFiles::File tag(tagFile(bundlePath));
    return tag.open(QIODevice::ReadOnly) && tag.read(tagSignature.size()) == tagSignature;
}

// A blank user name becomes Administrator, and a size below 800 by 600 is raised to it: 640 by 900
// gives 800 by 900. No password is written; the client is told to ask.
QString buildWindowsRDPFileContent(const RemoteDesktop& desktop) {
    // A line break in a name that came with a machine would add a setting of its own.
    const auto oneLine = [](const QString& text) { return text.trimmed().remove(u'\r').remove(u'\n'); };
    const QString user = oneLine(desktop.username);
    return QStringList{
        QStringLiteral("full address:s:%1:%2").arg(oneLine(desktop.host)).arg(desktop.port),
        QStringLiteral("username:s:") + (user.isEmpty() ? QStringLiteral("Administrator") : user),
        QStringLiteral("desktopwidth:i:%1").arg(qMax(desktop.displayWidth, 800)),
        QStringLiteral("desktopheight:i:%1").arg(qMax(desktop.displayHeight, 600)),
        QStringLiteral("dynamic resolution:i:1"),
        QStringLiteral("smart sizing:i:1"),
        QStringLiteral("use multimon:i:0"),
        QStringLiteral("redirectclipboard:i:1"),
        QStringLiteral("drivestoredirect:s:*"),
        QStringLiteral("redirectprinters:i:0"),
        QStringLiteral("redirectcomports:i:0"),
        QStringLiteral("audiomode:i:0"),
        QStringLiteral("prompt for credentials on client:i:1"),
    }
        .join(u'\n');
}

// Sorting by name makes the choice of battery repeatable: BAT0 is taken before BAT1, and further
// ones are ignored. Without any battery the answer is 100% and not on battery power.
HostPowerTelemetry sampleHostPowerTelemetry(const QString& powerSupplies) {
    std::optional<HostPowerTelemetry> battery;
    // Empty until some supply other than a battery tells whether it is online. One that is online
    // suffices: 0 from the first and 1 from the second make it true.
    std::optional<bool> plugged;
    for (const QFileInfo& supply : QDir(powerSupplies).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name)) {
        const auto text = [&](const char* name) {
            return OwnFiles::contents(supply.filePath() + u'/' + QLatin1StringView(name)).trimmed();
        };
        if (text("type") != "Battery") {
            if (const QByteArray online = text("online"); !online.isEmpty())
                plugged = plugged.value_or(false) || online != "0";
        } else if (text("scope") != "Device" && !battery) { // a device's is a mouse's or a keyboard's
            const QByteArray status = text("status");
            // Only a fallback: a pair of now and full values replaces it, the charge pair last.
            // 30000000 of 60000000 gives 50, and fractions are cut off. The lower bound of 1
            // avoids dividing by zero.
            qint64 percent = text("capacity").isEmpty() ? 100 : text("capacity").toInt();
            for (const char* measure : {"energy", "charge"}) {
                const QByteArray now = text((QByteArray(measure) + "_now").constData()),
                                 full = text((QByteArray(measure) + "_full").constData());
                if (!now.isEmpty() && !full.isEmpty())
                    percent = qint64(now.toDouble() / qMax(full.toDouble(), 1.0) * 100);
            }
            battery = HostPowerTelemetry(true, percent, status == "Discharging", status == "Charging");
        }
    }
    if (!battery) return {false, 100, false, false};
    // What the other supplies say outweighs the battery's own status, which decides only where
    // none of them tells.
    battery->isOnBatteryPower = plugged ? !*plugged : battery->isOnBatteryPower;
    return *battery;
}

} // namespace VMSecurityVaultEngine
