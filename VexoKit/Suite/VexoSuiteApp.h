#pragma once
#include "Platform/Foundation/EnumTable.h"
#include "Platform/Foundation/Json.h"

// An application of the suite. Its raw value, also in JSON, is its name: "VexoVM".
class VexoSuiteApp {
public:
    // Files and peers know them by name. Each has its symbol in symbolName().
    enum Case : quint8 {
        vexoNotes,
        vexoPlanner,
        vexoFocus,
        vexoCalendar,
        vexoWriter,
        vexoTables,
        vexoReader,
        vexoScanner,
        vexoTranslator,
        vexoCalculator,
        vexoClipboard,
        vexoSnippets,
        vexoLauncher,
        vexoBookmarks,
        vexoSearch,
        vexoTerminal,
        vexoContainers,
        vexoDownloads,
        vexoTransfer,
        vexoFiles,
        vexoArchive,
        vexoBackup,
        vexoCleaner,
        vexoDisks,
        vexoDuplicates,
        vexoRenamer,
        vexoSync,
        vexoEditor,
        vexoCompare,
        vexoRepository,
        vexoDatabase,
        vexoRequests,
        vexoLogs,
        vexoPackages,
        vexoFirewall,
        vexoPasswords,
        vexoKeys,
        vexoRemote,
        vexoSensors,
        vexoScheduler,
        vexoArranger,
        vexoVM,
        vexoMemory,
        vexoMonitor,
        vexoProcesses,
        vexoNetwork,
        vexoDisplays,
        vexoPower,
        vexoMixer,
        vexoMusic
    };
    constexpr VexoSuiteApp(Case value) : m_case(value) {}
    constexpr operator Case() const { return m_case; }

    static const QList<VexoSuiteApp>& allCases();
    static std::optional<VexoSuiteApp> fromRawValue(QStringView name);

    QString rawValue() const;
    QString id() const { return rawValue(); }
    QString slug() const { return rawValue().toLower(); } // in the names of files and notifications
    QString bundleIdentifier() const;
    QString symbolName() const;
    QStringList cliBinaryNames() const; // of its command-line tool, the best first

    // What is installed and running is looked up anew at every call: not for the body of a view.
    std::optional<QString> installedPath() const; // of its program: the user's own, else the system's
    bool isInstalled() const { return installedPath().has_value(); }
    bool isRunning() const;
    // Its command-line tool: in the folders given, beside the program, in the user's own, where tools usually are.
    std::optional<QString> cliExecutablePath(const QStringList& extraSearchDirectories = {}) const;
    bool isCLIAvailable() const { return cliExecutablePath().has_value(); }
    // Starts the application. One that runs already comes to the front: a second start hands over to the first.
    enum class Start { inFront, inBackground };
    bool launch(Start start = Start::inFront) const;

private:
    Case m_case;
};
template<> inline constexpr int Platform::caseLimit<VexoSuiteApp::Case> = Platform::caseCount<VexoSuiteApp::Case>();

template<> struct Json::Coder<VexoSuiteApp> {
    static QJsonValue write(VexoSuiteApp app) { return app.rawValue(); }
    static VexoSuiteApp read(const QJsonValue& json);
};
