#include "VexoVMCore/Guests/Tools/VMWindowsGuestToolsISOBuilder.h"
#include "Platform/Foundation/Characters.h"
#include "Platform/Foundation/DriveAnswers.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoVMCore/Guests/Bridge/VMGuestDropBridgeServer.h"
#include "VexoVMCore/Guests/DroppedFiles.h"
#include "VexoVMCore/Guests/GuestFiles.h"
#include <QFileInfo>
#include <QRegularExpression>
#include <QUuid>

namespace VMWindowsGuestToolsISOBuilder {

using namespace Qt::StringLiterals;

static const QString linuxInstaller = u"install-vexotools-linux.sh"_s;

// Where the host may be found when the agent's own port was taken.
static QString otherPorts(const QString& separator) {
    QStringList ports;
    for (int port = VMGuestDropBridgeServer::usualPort; port <= VMGuestDropBridgeServer::lastPort; ++port)
        ports << QString::number(port);
    return ports.join(separator);
}

QString renderWindowsAgentPowerShell(const Agent& agent) {
    // PowerShell ends a quoted text at typographic quotes too.
    static const QRegularExpression quote(u"(['\u2018\u2019\u201A\u201B])"_s);
    return renderGuestFile(u"VexoTools-Agent.ps1"_s,
                           {{"port", QString::number(agent.bridgePort)},
                            {"host", agent.hostAddress},
                            {"ports", otherPorts(u", "_s)},
                            {"token", agent.token},
                            {"uploadLimit", QString::number(VMGuestDropBridgeServer::largestUpload)},
                            {"unpackedLimit", QString::number(VMGuestDropBridgeServer::largestUnpacked)},
                            {"name", QString(agent.vmName).replace(quote, u"\\1\\1"_s)}});
}

QString renderUnixAgentShellScript(const Agent& agent) {
    return renderGuestFile(u"vexotools-unix-agent.sh"_s,
                           {{"port", QString::number(agent.bridgePort)},
                            {"host", agent.hostAddress},
                            {"ports", otherPorts(u" "_s)},
                            {"uploadLimit", QString::number(VMGuestDropBridgeServer::largestUpload)},
                            {"token", agent.token}});
}

QList<DiscFile> renderToolsPayload(const Agent& agent) {
    const QHash<QString, QString> values{{"name", agent.vmName}, {"label", vexoIdentifier(u"vexotools"_s)}};
    const auto forWindows = [&](const QString& name) {
        return DiscFile{name, renderGuestFile(name, values).toUtf8().replace("\n", "\r\n")};
    };
    const auto script = [&](const QString& name) {
        return DiscFile{name, renderGuestFile(name, values).toUtf8(), true};
    };
    // Without the mark, PowerShell reads the name in the guest's code page, where some of its bytes are quotes.
    const QByteArray byteOrderMark = "\xEF\xBB\xBF";
    return {{u"VexoTools-Agent.ps1"_s, byteOrderMark + renderWindowsAgentPowerShell(agent).toUtf8()},
            forWindows(u"Install-VexoTools.bat"_s),
            forWindows(u"Install-VirtIO-Win-Drivers.bat"_s),
            {u"vexotools-unix-agent.sh"_s, renderUnixAgentShellScript(agent).toUtf8(), true},
            script(u"Install-VexoTools-macOS.command"_s),
            script(linuxInstaller),
            forWindows(u"README-VexoTools.txt"_s)};
}

InstallCommand renderUnixSSHOneClickInstallCommand(const Agent& agent) {
    const auto encoded = [](const QString& text) { return QString::fromLatin1(text.toUtf8().toBase64()); };
    const QString script =
        renderGuestFile(u"install-over-ssh.sh"_s, {{"agent", encoded(renderUnixAgentShellScript(agent))},
                                                   {"installer", encoded(renderGuestFile(linuxInstaller))}});
    return {u"sh -s install-vexotools"_s, script.toUtf8()}; // the last word is for whoever reads the command log
}

void buildVexoToolsISO(const Agent& agent, const QString& outputPath) {
    writeDiscImage(outputPath, u"VEXOTOOLS"_s, renderToolsPayload(agent));
}

void buildInstantDropUSBISO(const QStringList& paths, const Agent& agent, const QString& outputPath) {
    const QString toolsFolder = u"VexoTools"_s;
    QList<DiscFile> files = renderToolsPayload(agent);
    for (DiscFile& file : files) file.name.prepend(toolsFolder + u'/');
    QStringList taken{toolsFolder};
    const DroppedFiles::Workplace workplace;
    for (const QString& path : paths) {
        if (!Platform::isThere(path)) continue;
        QString name = DroppedFiles::sanitizeFilename(path);
        if (taken.contains(name, Qt::CaseInsensitive))
            name = Platform::fittingName(QUuid::createUuid().toString(QUuid::Id128).left(4).toUpper() + u'-' + name);
        taken << name;
        files << DiscFile{.name = name, .hostPath = workplace.path(name)};
        DroppedFiles::copy(path, files.last().hostPath, FileTree::Content::linked);
    }
    writeDiscImage(outputPath, u"VEXODROP"_s, files);
}

} // namespace VMWindowsGuestToolsISOBuilder
