/*
 * Builds a scrolling row of command buttons for the suite's tools. chips() lists the candidates
 * with their texts, colours and conditions; the strip function filters them by the tools that
 * withSuiteTools() reports, and actionChip() turns each one left into a button. A press sends a
 * SuiteCommand through fire(). The list is made inside the callback, but from options copied when
 * the view was built, so new counts need a new view.
 */
#include "VexoKit/SuiteViews/VexoSuiteQuickActionsStrip.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

// The two flags come last and have defaults, so most entries leave them out. An entry that sets
// isEmphasized has to spell out isShown before it, as the problems chip does.
struct Chip {
    VexoSuiteCommandKind kind;
    QString symbol;
    QColor tint;
    QString title, help, confirmation;
    bool isShown = true, isEmphasized = false;
};

QList<Chip> chips(const VexoSuiteQuickActionsOptions& options) {
    using enum VexoSuiteCommandKind;
    const auto say = [&](const QString& en, const QString& tr) { return vexoText(en, tr, {}, options.language); };
    // A count of 3 gives "Thaw (3)"; zero or less leaves the title bare.
    const auto counted = [](const QString& title, qint64 count) {
        return count > 0 ? title + QStringLiteral(" (%1)").arg(count) : title;
    };
    // A missing summary or status counts as zero: the thaw chip is then hidden, and the problems
    // chip stays but has neither number nor emphasis.
    const qint64 frozen = options.vmSummary ? options.vmSummary->frozenAppCount : 0;
    const qint64 problems = options.processStatus ? options.processStatus->problematicCount : 0;
    const bool isWide = !options.compact;
    // The order here is the order on screen. Values follow the fields of Chip: kind, symbol, tint,
    // title, help, confirmation, isShown, isEmphasized.
    return {
        {memorySmartOffload, "bolt.fill", accentViolet, say("Smart Offload", "Akıllı RAM Aç"),
         say("Make room in memory", "Bellekte yer aç"), say("Memory was freed", "Bellekte yer açıldı")},
        {memoryThawAll, "sun.max.fill", warning, counted(say("Thaw", "Uyandır"), frozen),
         say("Let frozen apps run again", "Donuk uygulamaları yeniden çalıştır"),
         say("Frozen apps run again", "Donuk uygulamalar uyandırıldı"), frozen > 0},
        {memoryOpenDiskLab, "externaldrive.badge.timemachine", accentViolet, "Disk Lab",
         say("Manage memory on disk", "Diskteki belleği yönet"), say("Opened Disk Lab", "Disk Lab açıldı"), isWide},
        {processesProblems, "exclamationmark.triangle.fill", danger, counted(say("Problems", "Sorunlar"), problems),
         say("Show processes that hang or leak", "Takılan veya bellek sızdıran süreçleri göster"),
         say("Showing problematic processes", "Sorunlu süreçler gösteriliyor"), true, problems > 0},
        {processesList, "list.bullet.rectangle", accentCyan, say("Count Processes", "Süreçleri Say"),
         say("Ask what is running", "Nelerin çalıştığını sor"), say("Processes were listed", "Süreçler listelendi")},
        {processesMiniList, "cpu.fill", accentCyan, say("Top Processes", "En Yoğun Süreçler"),
         say("Show the busiest processes in a small panel", "En yoğun süreçleri küçük bir panelde göster"),
         say("Showing the busiest processes", "En yoğun süreçler gösteriliyor")},
        {processesOpen, "macwindow", accentCyan, say("Processes", "Süreçler"),
         say("Open the process manager", "Süreç yöneticisini aç"),
         say("Opened the process manager", "Süreç yöneticisi açıldı"), isWide},
        {monitorOverlay, "gauge.with.needle.fill", success, say("Live Gauges", "Canlı Göstergeler"),
         say("Show load and temperatures above all windows", "Yükü ve sıcaklıkları tüm pencerelerin üstünde göster"),
         say("Showing the gauges", "Göstergeler gösteriliyor")},
        {monitorOpen, "macwindow", success, say("Monitor", "İzleyici"),
         say("Open the system monitor", "Sistem izleyicisini aç"),
         say("Opened the system monitor", "Sistem izleyicisi açıldı"), isWide},
    };
}

View actionChip(const Chip& chip, const VexoSuiteQuickActionsOptions& options) {
    // The button captures this command by value, because it can be pressed long after `chip` and
    // `options` are gone.
    const SuiteCommand command{chip.kind, options.currentApp, options.language, chip.confirmation, options.onFeedback};
    const View label =
        VexoBadge(Text(chip.title).foreground(chip.isEmphasized ? QColor(Qt::white) : chip.tint), chip.tint,
                  {.symbol = chip.symbol, .size = options.compact ? 10.0 : 11.0, .plain = true});
    const View emphasis = Capsule().fill(faded(chip.tint, 0.16)).border(faded(chip.tint, 0.65), 1);
    return Button(chip.isEmphasized ? label.background(emphasis) : label, [command] { return fire(command); })
        .with(plainButton(Capsule()))
        .tooltip(chip.help)
        .key(keyText(chip.kind));
}

} // namespace

View VexoSuiteQuickActionsStrip(const VexoSuiteQuickActionsOptions& options) {
    // A change in the status time or in the used memory changes this string and so has the tools
    // looked for again. Absent parts become an empty text and 0, which keeps the string steady.
    const QString news = (options.processStatus ? options.processStatus->timestamp.toString() : QString()) +
                         QString::number(options.vmSummary ? options.vmSummary->physicalUsedBytes : 0);
    // The callback can run after this function has returned, so it takes its own copy of the
    // options.
    return withSuiteTools(news, [options](const SuiteTools& tools) {
        Views buttons;
        // A chip has to pass its own condition, aim at another application than the one showing
        // the strip, and find that target among the present tools, where a command-line tool is
        // enough.
        for (const Chip& chip : chips(options))
            if (const VexoSuiteApp tool = target(chip.kind);
                chip.isShown && tool != options.currentApp && tools.present.contains(tool))
                buttons.push_back(actionChip(chip, options));
        // Without this the wide layout would show a header with no buttons behind it.
        if (buttons.empty()) return View();
        const auto scrolling = [](const View& row) {
            return Scroll({.axes = Qt::Horizontal, .indicators = false}, row).fixedSize(false, true);
        };
        if (options.compact) return scrolling(Row(6, buttons).padding(2, 0));
        const View header =
            Row(5,
                {Symbol("square.grid.2x2.fill").font(10),
                 Text(vexoText("Suite Actions", "Suite Hızlı İşlemler", {}, options.language)).font(10.5, QFont::Bold)})
                .foreground(textSecondary)
                .padding({0, 0, 2, 0});
        // The header is part of the scrolled row and moves along with the chips, while the
        // background belongs to the scroll area around them.
        return scrolling(Row(8, {header, Group(buttons)}).padding(14, 7)).background(UI::Rectangle().fill(surface1));
    });
}
