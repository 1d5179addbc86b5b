#include "VexoKit/Suite/VexoSuiteApp.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Host/VexoBinaryLocator.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include <QDirIterator>
#include <QStandardPaths>
#include <array>

namespace {

struct Row {
    QStringView name, symbol;
};
constexpr std::array rows{
#define VEXO_ROW(name, symbol, ...) Row{u## #name, u"" symbol},
    VEXO_SUITE(VEXO_NOTHING, VEXO_ROW, VEXO_NOTHING)
#undef VEXO_ROW
};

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
        for (size_t i = 0; i < rows.size(); ++i) all.append(Case(i));
        return all;
    }();
    return cases;
}

std::optional<VexoSuiteApp> VexoSuiteApp::fromRawValue(QStringView name) {
    for (VexoSuiteApp app : allCases())
        if (app.rawValue() == name) return app;
    return {};
}

QString VexoSuiteApp::rawValue() const { return u'V' + rows[m_case].name.mid(1).toString(); }
QString VexoSuiteApp::bundleIdentifier() const { return vexoIdentifier(slug()); }
QString VexoSuiteApp::symbolName() const { return rows[m_case].symbol.toString(); }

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
    if (!app) throw Json::Error({}, QStringLiteral("\"%1\" is no known application").arg(name));
    return *app;
}
