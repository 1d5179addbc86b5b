#pragma once
#include "Platform/Foundation/EnumTable.h"
#include "Platform/Foundation/Json.h"
#include <QString>
#include <optional>

// A product of the product line. Its raw value, also in JSON, is its slug: "vexovm".
class VexoAppIdentity {
public:
    // Files and peers know them by name: a new one is appended to its group, and none is renamed.
    enum Case : quint8 {
        // Productivity.
        vexoNotes,
        vexoPlanner,
        vexoFocus,
        vexoCalendar,
        vexoContacts,
        vexoMail,
        vexoWriter,
        vexoTables,
        vexoSlides,
        vexoOutline,
        vexoDiagrams,
        vexoWhiteboard,
        vexoReader,
        vexoScanner,
        vexoForms,
        vexoInvoices,
        vexoBudget,
        vexoTimesheet,
        vexoHabits,
        vexoDiary,
        vexoDictionary,
        vexoTranslator,
        vexoCalculator,
        vexoClipboard,
        vexoSnippets,
        vexoLauncher,
        vexoBookmarks,
        vexoSearch,
        vexoRecipes,
        vexoFlashcards,
        vexoClock,
        // Media.
        vexoMixer,
        vexoMusic,
        vexoVideo,
        vexoPhotos,
        vexoPaint,
        vexoVector,
        vexoRecorder,
        vexoScreencast,
        vexoCamera,
        vexoConverter,
        vexoSubtitles,
        vexoPodcasts,
        vexoRadio,
        vexoSynth,
        vexoAnimation,
        vexoColors,
        vexoFonts,
        vexoPanorama,
        // System and network.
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
        vexoPower
    };
    static constexpr Case vexoTasks = vexoPlanner;

    constexpr VexoAppIdentity(Case value) : m_case(value) {}
    constexpr operator Case() const { return m_case; }

    static const QList<VexoAppIdentity>& allCases();
    static std::optional<VexoAppIdentity> fromRawValue(QStringView slug);
    // Takes an identifier or a name as people and systems write them: "org.example.vexovm", "Vexo VM".
    static std::optional<VexoAppIdentity> resolve(const QString& name);
    static std::optional<VexoAppIdentity> current(); // the running program, if it is one of them

    QString rawValue() const;

private:
    Case m_case;
};
template<>
inline constexpr int Platform::caseLimit<VexoAppIdentity::Case> = Platform::caseCount<VexoAppIdentity::Case>();

template<> struct Json::Coder<VexoAppIdentity> {
    static QJsonValue write(VexoAppIdentity identity) { return identity.rawValue(); }
    static VexoAppIdentity read(const QJsonValue& json);
};
