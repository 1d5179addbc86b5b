#include "VexoKit/Suite/VexoSuiteApp.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include <QDirIterator>
#include <QStandardPaths>

namespace {

std::optional<QString> runningPath(const QString& name) {
    for (const QString& process : QDir(QStringLiteral("/proc")).entryList({QStringLiteral("[0-9]*")}, QDir::Dirs)) {
        QString path = QFile::symLinkTarget(QStringLiteral("/proc/%1/exe").arg(process));
        if (path.endsWith(QStringLiteral(" (deleted)"))) path.chop(10); // updated while it runs
        if (path.endsWith(u'/' + name)) return path;
    }
    return {};
}

} // namespace

const QList<VexoSuiteApp>& VexoSuiteApp::allCases() {
    static const QList<VexoSuiteApp> cases = [] {
        QList<VexoSuiteApp> all;
        for (Case app : Platform::allCases<Case>()) all.append(app);
        return all;
    }();
    return cases;
}

std::optional<VexoSuiteApp> VexoSuiteApp::fromRawValue(QStringView name) {
    for (VexoSuiteApp app : allCases())
        if (app.rawValue() == name) return app;
    return {};
}

QString VexoSuiteApp::rawValue() const { return u'V' + Platform::rawValue(m_case).mid(1); }
QString VexoSuiteApp::bundleIdentifier() const { return vexoIdentifier(slug()); }

QString VexoSuiteApp::symbolName() const {
    struct Row {
        Case app;
        QStringView symbol;
    };
    static constexpr Row rows[]{
        {vexoNotes, u"note.text"},
        {vexoPlanner, u"checklist"},
        {vexoFocus, u"timer"},
        {vexoCalendar, u"calendar"},
        {vexoWriter, u"doc.text"},
        {vexoTables, u"tablecells"},
        {vexoReader, u"book"},
        {vexoScanner, u"doc.viewfinder"},
        {vexoTranslator, u"character.bubble"},
        {vexoCalculator, u"function"},
        {vexoClipboard, u"doc.on.clipboard"},
        {vexoSnippets, u"text.badge.plus"},
        {vexoLauncher, u"command"},
        {vexoBookmarks, u"bookmark.fill"},
        {vexoSearch, u"magnifyingglass"},
        {vexoTerminal, u"terminal.fill"},
        {vexoContainers, u"shippingbox.fill"},
        {vexoDownloads, u"arrow.down.circle.fill"},
        {vexoTransfer, u"arrow.up.arrow.down"},
        {vexoFiles, u"folder.fill"},
        {vexoArchive, u"archivebox.fill"},
        {vexoBackup, u"externaldrive.fill.badge.timemachine"},
        {vexoCleaner, u"sparkles"},
        {vexoDisks, u"internaldrive.fill"},
        {vexoDuplicates, u"doc.on.doc"},
        {vexoRenamer, u"pencil"},
        {vexoSync, u"arrow.triangle.2.circlepath"},
        {vexoEditor, u"chevron.left.forwardslash.chevron.right"},
        {vexoCompare, u"square.split.2x1"},
        {vexoRepository, u"arrow.triangle.branch"},
        {vexoDatabase, u"cylinder.split.1x2"},
        {vexoRequests, u"paperplane.fill"},
        {vexoLogs, u"doc.text.magnifyingglass"},
        {vexoPackages, u"cube.box.fill"},
        {vexoFirewall, u"shield.lefthalf.filled"},
        {vexoPasswords, u"lock.fill"},
        {vexoKeys, u"key.fill"},
        {vexoRemote, u"display"},
        {vexoSensors, u"thermometer"},
        {vexoScheduler, u"clock.fill"},
        {vexoArranger, u"rectangle.split.3x1"},
        {vexoVM, u"desktopcomputer.and.macbook"},
        {vexoMemory, u"memorychip"},
        {vexoMonitor, u"chart.bar.fill"},
        {vexoProcesses, u"list.bullet.rectangle"},
        {vexoNetwork, u"network"},
        {vexoDisplays, u"display.2"},
        {vexoPower, u"bolt.fill"},
        {vexoMixer, u"slider.horizontal.3"},
        {vexoMusic, u"music.note"},
    };
    static_assert(Platform::hasEveryCase(rows, &Row::app));
    return rows[m_case].symbol.toString();
}

std::optional<QString> VexoSuiteApp::installedPath() const {
    const QStringList own{Platform::Files::home() + QStringLiteral("/.local/bin")};
    for (const QStringList& folders : {own, QStringList()})
        if (const QString path = QStandardPaths::findExecutable(rawValue(), folders); !path.isEmpty()) return path;
    return {};
}

QStringList VexoSuiteApp::cliBinaryNames() const {
    const QString plain = slug(), marked = plain + QStringLiteral("-cli");
    if (m_case == vexoVM) return {plain, marked};
    if (m_case == vexoDownloads) return {QStringLiteral("vexodl"), marked, plain};
    return {marked, plain};
}

std::optional<QString> VexoSuiteApp::cliExecutablePath(const QStringList& extraSearchDirectories) const {
    QStringList folders = extraSearchDirectories;
    if (const auto program = installedPath()) folders.append(QFileInfo(*program).path());
    folders.append(Platform::Files::home() + QStringLiteral("/.local/bin"));
    for (const QString& folder : std::as_const(folders))
        for (const QString& name : cliBinaryNames())
            if (const QFileInfo file(folder + u'/' + name); file.isFile() && file.isExecutable())
                return file.filePath();
    for (const QString& name : cliBinaryNames())
        if (const auto path = VexoBinaryLocator::locate(name)) return path;
    return {};
}

bool VexoSuiteApp::isRunning() const { return runningPath(rawValue()).has_value(); }

bool VexoSuiteApp::launch(Start start) const {
    auto path = installedPath();
    if (!path) path = runningPath(rawValue());
    if (!path) return false;
    try {
        Platform::ChildProcess::startDetached(
            *path, start == Start::inBackground ? QStringList{QStringLiteral("--background")} : QStringList());
        return true;
    } catch (const Platform::ChildProcess::Error& error) {
        qWarning("An application can't be started: %s", error.what());
        return false;
    }
}

VexoSuiteApp Json::Coder<VexoSuiteApp>::read(const QJsonValue& json) {
    const QString name = Json::decode<QString>(json);
    const auto app = VexoSuiteApp::fromRawValue(name);
    if (!app) throw Json::Error({}, QStringLiteral("\"%1\" isn't a known application").arg(name));
    return *app;
}
