/*
 * Builds the page with the version, the release history and the runtime log. When the page
 * appears, `reloadAll` starts two background reads, and their answers land in the published fields
 * of `VersionLogsState`, from which the history and log cards are drawn. The log card's controls
 * go back to that state: a new level, a refresh or a clearing asks for the entries again, while
 * copying does a read of its own. Header and summary card depend on the options alone. The options
 * hold the logger and the desktop by reference, so both must outlive the page.
 */
#include "VexoKit/Views/VexoVersionAndLogsView.h"
#include "VexoKit/Look/VexoBrandMark.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoKit/Views/VexoFeedbackButton.h"
#include "VexoKit/Views/VexoVersionBadge.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// A copy reaches further back than the screen, so the clipboard can hold up to 130 entries that
// aren't shown.
constexpr int shownEntries = 120, copiedEntries = 250;

// What is on screen. The files are read off the main thread; an answer that a newer question has overtaken is dropped.
class VersionLogsState : public Platform::TaskOwner {
public:
    Published<VexoLogLevel> selectedMinLevel{VexoLogLevel::debug};
    Published<QList<VexoLogEntry>> entries;
    Published<QList<VexoReleaseLogRecord>> releases;
    Published<bool> isCopied;

    void reloadAll(const VexoVersionAndLogsOptions& options) {
        Platform::spawn(readReleases(options.appName, options.fallbackReleases));
        reloadEntries(options.logger);
    }
    // The coroutine keeps the logger's address, not a copy, so the logger has to outlive the read.
    void reloadEntries(VexoAppLogger& logger) { Platform::spawn(readEntries(&logger, false)); }
    void clear(VexoAppLogger& logger) { Platform::spawn(readEntries(&logger, true)); }
    void copy(VexoAppLogger& logger, Platform::Desktop& desktop) { Platform::spawn(copyEntries(&logger, &desktop)); }

private:
    // Takes its arguments by value because it goes on after the caller has returned, when
    // references to the caller's options could be dangling.
    QCoro::Task<> readReleases(QString app, QList<VexoReleaseLogRecord> fallback) {
        const auto load = [app] { return VexoReleaseLogReader::loadBundled(app); };
        const auto found = co_await Platform::inBackground(load);
        // Bundled records win as a whole; the two lists are not merged.
        releases = found.isEmpty() ? fallback : found;
    }
    // Serves both refreshing and clearing, so that one counter orders the answers of both. If
    // questions 1 and 2 are under way and 2 answers first, 1 later finds the counter at 2 and
    // leaves `entries` alone.
    QCoro::Task<> readEntries(VexoAppLogger* logger, bool clearFirst) {
        const int question = ++m_questions;
        // Read before the work moves to the background, so that the job doesn't touch the
        // published field and the answer fits the level at the time of asking.
        const auto level = selectedMinLevel.get();
        const auto read = [=] {
            // Clearing and reading are one job, in this order; otherwise the old entries could
            // come back on screen. The log is cleared even if the answer is then dropped.
            if (clearFirst) logger->clear();
            return logger->recentEntries(shownEntries, level);
        };
        const auto found = co_await Platform::inBackground(read);
        if (question == m_questions) entries = found;
    }
    // Uses the chosen level but not the counter: a copy changes no list, so a newer question
    // needn't cancel it.
    QCoro::Task<> copyEntries(VexoAppLogger* logger, Platform::Desktop* desktop) {
        const auto level = selectedMinLevel.get();
        const auto read = [=] { return logger->exportPlainText(copiedEntries, level); };
        const auto text = co_await Platform::inBackground(read);
        desktop->setClipboardText(text);
        isCopied = true;
    }

    int m_questions = 0;
};

// The texts of one language, as the view was given it.
struct Texts {
    VexoLanguage language;
    // Both texts are read as UTF-8, which the Turkish letters need.
    QString operator()(const char* en, const char* tr) const {
        return vexoText(QString::fromUtf8(en), QString::fromUtf8(tr), {}, language);
    }
};

View header(const VexoVersionAndLogsOptions& options, const Texts& say) {
    // A name that resolves to no identity gets the mark of the current application.
    const auto identity = VexoAppIdentity::resolve(options.appName);
    const auto mark = identity ? VexoBrandMarkStyle::app(*identity) : VexoBrandMarkStyle::currentApp();
    return Row(10, {VexoBrandMark(24, mark),
                    Text(options.appName + " · " + say("Version & Logs", "Sürüm & Loglar"))
                        .font(16, QFont::Bold)
                        .foreground(Qt::white),
                    Spacer(),
                    Button(Symbol("xmark.circle.fill").font(18).foreground(textSecondary), options.onClose,
                           {.role = Role::Cancel, .shortcut = Qt::Key_Escape, .name = say("Close", "Kapat")})
                        .with(plainButton())});
}

View infoChip(const QString& title, const QString& value) {
    return VexoBadge(Group({Text(title + u':').foreground(textSecondary), Text(value)}), textPrimary, {.size = 10});
}

View versionSummaryCard(const VexoVersionAndLogsOptions& options, const Texts& say) {
    const QString about = say("Application version details, full release changelog from initial release to latest, and "
                              "runtime logs.",
                              "Uygulama sürüm bilgileri, ilk sürümden son sürüme kadar tüm değişiklik geçmişi ve "
                              "çalışma logları.");
    // The feedback button keeps the defaults for kind and style, a feature and a labelled pill. Of
    // the log's path only the file name is shown.
    return VexoCard({Row(10, {Label(say("Version & Release Info", "Sürüm Bilgileri"), "tag.fill")
                                  .font(TextStyle::Headline)
                                  .foreground(accentColor(options.palette)),
                              Spacer(), VexoVersionBadge(options.version, true)}),
                     Text(about).font(TextStyle::Caption).foreground(textSecondary),
                     Row(12, {infoChip(say("Version", "Sürüm"), options.version.tag()),
                              infoChip("Build", u'#' + options.version.buildNumber), Spacer(),
                              VexoFeedbackButton({.appName = options.appName,
                                                  .version = options.version,
                                                  .language = options.language,
                                                  .desktop = options.desktop}),
                              Text(QFileInfo(options.logger.currentFile).fileName())
                                  .font(TextStyle::Caption2)
                                  .monospaced()
                                  .foreground(textSecondary)})});
}

View releaseBlock(const VexoReleaseLogRecord& record, const VexoVersionAndLogsOptions& options) {
    // For build 42, kind "minor" and section "app" this gives "Build 42 · minor/app". One `arg`
    // call with all three fills the places in a single pass, so a "%1" inside a record's text
    // stays as it is.
    const QString step =
        QStringLiteral("Build %1 · %2/%3").arg(QString::number(record.toBuild), record.bumpKind, record.section);
    const QString summary = record.localizedSummary(options.language);
    Views lines{Row(8, FirstBaseline,
                    {Text(u'v' + record.toVersion)
                         .font(TextStyle::Subheadline)
                         .monospaced()
                         .bold()
                         .foreground(accentColor(options.palette)),
                     Text(step).font(TextStyle::Caption2).monospaced().foreground(textSecondary), Spacer(),
                     Text(record.shortDate()).font(TextStyle::Caption2).monospaced().foreground(textSecondary)})};
    if (!summary.isEmpty())
        lines.push_back(Text(summary).font(TextStyle::Caption, QFont::Medium).foreground(textPrimary));
    for (const auto& detail : record.localizedDetails(options.language))
        lines.push_back(Text("• " + detail).font(TextStyle::Caption2).foreground(textSecondary));
    return VexoWell(Column(5, Leading, lines));
}

View releaseHistoryCard(const QList<VexoReleaseLogRecord>& releases, const VexoVersionAndLogsOptions& options,
                        const Texts& say) {
    const View title =
        Label(say("Release History (CHANGELOG)", "Sürüm Geçmişi (Değişiklik Logu)"), "clock.arrow.circlepath")
            .font(TextStyle::Headline);
    // Also true before the read of the releases has answered, so this text can show briefly and
    // then give way to the records.
    if (releases.isEmpty())
        return VexoCard({title, Text(say("No release log records found for this build.",
                                         "Bu derleme için sürüm geçmişi kaydı bulunamadı."))
                                    .font(TextStyle::Caption)
                                    .foreground(textSecondary)});
    return VexoCard({title, each(releases, &VexoReleaseLogRecord::id,
                                 [&](const VexoReleaseLogRecord& record) { return releaseBlock(record, options); })});
}

QColor levelColor(VexoLogLevel level) {
    // Without a `default`, a compiler can warn about a level that is added but not handled; the
    // return at the end covers values outside the enumeration.
    switch (level) {
    case VexoLogLevel::debug: return textSecondary;
    case VexoLogLevel::info: return success;
    case VexoLogLevel::warn: return warning;
    case VexoLogLevel::error: return danger;
    }
    return textSecondary;
}

// By the clock on the wall; the log keeps UTC.
QString localTime(const VexoLogEntry& entry) {
    // 22:30 UTC is 01:30 of the next day three hours further east, so the conversion has to come
    // before the comparison with today's date.
    const QDateTime time = QDateTime::fromString(entry.timestamp, Qt::ISODateWithMs).toLocalTime();
    // A timestamp that doesn't parse shows its first eight characters as they are.
    if (!time.isValid()) return entry.timestamp.left(8);
    // Entries of today show seconds; for others the date is put in front and the seconds are
    // dropped.
    return time.toString(time.date() == QDate::currentDate() ? "HH:mm:ss" : "MM-dd HH:mm");
}

// The first three columns have fixed widths so that they line up from row to row; the message
// takes the rest.
View entryRow(const VexoLogEntry& entry, const QColor& accent) {
    return Row(8, Top,
               {Text(localTime(entry)).font(10).monospaced().foreground(textSecondary).width(70, Leading),
                Text(label(entry.level))
                    .font(9.5, QFont::Bold)
                    .monospaced()
                    .foreground(levelColor(entry.level))
                    .width(42),
                Text(u'[' + entry.category + u']').font(10).monospaced().foreground(faded(accent, 0.9)).width(82),
                SelectableText(entry.message).font(11).foreground(textPrimary).fillWidth(Leading)})
        .padding(6, 3)
        .background(Rounded(6).fill(faded(surface1, 0.65)));
}

View runtimeLogsCard(VersionLogsState& state, const VexoVersionAndLogsOptions& options, const Texts& say) {
    auto& logger = options.logger;
    // The choices are lower bounds: "WARN+" asks for warnings and errors. The last has no "+"
    // because no level lies above it.
    const QList<Choice<VexoLogLevel>> levels{{VexoLogLevel::debug, say("All", "Tümü")},
                                             {VexoLogLevel::info, "INFO+"},
                                             {VexoLogLevel::warn, "WARN+"},
                                             {VexoLogLevel::error, "ERROR"}};
    const Binding<VexoLogLevel> level{state.selectedMinLevel.get(), [&](VexoLogLevel chosen) {
                                          // Must come before the reload, which reads this field as
                                          // it starts.
                                          state.selectedMinLevel = chosen;
                                          state.reloadEntries(logger);
                                      }};
    const auto action = [](const QString& title, const char* symbol, std::function<void()> run) {
        return Button(Label(title, QString::fromLatin1(symbol)).font(TextStyle::Caption), std::move(run));
    };
    const QString refresh = say("Refresh logs", "Logları yenile");
    const View title = Label(say("Rotating Runtime Logs", "Uygulama Çalışma Logları"), "doc.text.magnifyingglass")
                           .font(TextStyle::Headline)
                           .lineLimit(1);
    const View controls =
        Row(8, {Segments(say("Log level", "Log düzeyi"), level, levels).with(ControlSize::Small).width(230),
                Button(Symbol("arrow.clockwise").font(TextStyle::Caption), [&] { state.reloadEntries(logger); },
                       {.name = refresh})
                    .tooltip(refresh),
                action(state.isCopied.get() ? say("Copied", "Kopyalandı") : say("Copy", "Kopyala"), "doc.on.doc",
                       [&] { state.copy(logger, options.desktop); }),
                action(say("Folder", "Klasör"), "folder", [&] { logger.revealInFinder(options.desktop); }),
                action(say("Clear", "Temizle"), "trash", [&] { state.clear(logger); })})
            .with(VexoGlassButtonStyle());
    // Where the width is too small for one row, the title moves above the controls.
    const View bar = FirstThatFits({Row(8, {title, Spacer(), controls}), Column(8, Leading, {title, controls})});
    // The bar stays in the empty card; without it a filter that matches nothing couldn't be
    // changed back.
    if (state.entries->isEmpty())
        return VexoCard(
            {bar, Text(say("No runtime log entries match the filter yet.", "Filtreye uyan çalışma logu henüz yok."))
                      .font(TextStyle::Caption)
                      .foreground(textSecondary)
                      .padding(0, 8)});
    const QColor accent = accentColor(options.palette);
    return VexoCard({bar, Column(4, Leading, each(*state.entries, &VexoLogEntry::id, [&](const VexoLogEntry& entry) {
                                     return entryRow(entry, accent);
                                 }))});
}

} // namespace

View VexoVersionAndLogsView(const VexoVersionAndLogsOptions& options) {
    return Component([options](VersionLogsState& state) {
        const Texts say{options.language};
        const View page =
            Column(16, Leading,
                   {when(bool(options.onClose), [&] { return header(options, say); }), versionSummaryCard(options, say),
                    Component([&, say] { return releaseHistoryCard(*state.releases, options, say); }),
                    Component([&, say] { return runtimeLogsCard(state, options, say); })});
        // Both lists are empty until this has run. A later appearance reads again, which picks up
        // what was logged in between.
        const View shown = Scroll(page.padding(16)).onAppear([&] { state.reloadAll(options); });
        // Without `onClose` the page is part of another view and gets no ground of its own.
        return options.onClose ? shown.background(VexoGroundBackground(options.palette)) : shown;
    });
}
