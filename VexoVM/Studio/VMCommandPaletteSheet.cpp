#include "VexoVM/Studio/VMCommandPaletteSheet.h"
#include "Platform/UI/Controls/FieldGround.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoKit/Look/VexoLook.h"
#include "VexoVM/Look/VMVisualStyle.h"
#include "VexoVM/Studio/VMCommandPaletteEntry.h"

using namespace UI;
using namespace VexoGlassTokens;
using VMVisualStyle::accent;
using Entry = VMCommandPaletteEntry;

namespace {

struct VMCommandPaletteState {
    VMStudioViewModel& viewModel;
    Published<QString> query;
    Published<QString> marked; // the line's identifier: others come and go around it, and it may go itself
    Scroller scroller;

    QList<Entry> entries() const { return Entry::matching(viewModel, *query); }
    qsizetype markedAmong(const QList<Entry>& entries) const {
        const auto found = std::ranges::find(entries, *marked, &Entry::id);
        return found == entries.end() ? -1 : found - entries.begin();
    }
    void search(const QString& text) {
        query = text;
        marked = entries().value(0).id;
    }
    void move(int step) {
        const auto entries = this->entries();
        if (entries.isEmpty()) return;
        const qsizetype from = markedAmong(entries), count = entries.size();
        marked = entries[from < 0 ? 0 : (from + step + count) % count].id;
        scroller.toRow(*marked);
    }
};
using State = VMCommandPaletteState;

void run(VMStudioViewModel& viewModel, const Entry& entry) {
    viewModel.isCommandPalettePresented = false;
    // Once its window has gone: a file panel opened over the palette would go with it.
    Platform::onMainThread([alive = viewModel.lifetime(), action = entry.run] {
        if (alive) action();
    });
}

void runMarked(const State& state) {
    const auto entries = state.entries();
    if (const qsizetype marked = state.markedAmong(entries); marked >= 0) run(state.viewModel, entries[marked]);
}

QString noMatch() {
    return vexoText("No matching VMs, plugins, or commands.", "Eşleşen VM, eklenti veya komut bulunamadı.");
}

View row(VMStudioViewModel& viewModel, const Entry& entry, bool isSelected) {
    const View tile = VexoTile(entry.symbolName, entry.tint, 28);
    const View badge = VexoBadge(entry.badge, entry.tint).fixedSize();
    const View texts =
        Column(2, Leading,
               {Text(entry.title).font(13, QFont::DemiBold).foreground(Qt::white).lineLimit(1).shrinking(0.85),
                Text(entry.subtitle)
                    .font(TextStyle::Caption2)
                    .foreground(isSelected ? textPrimary : textSecondary)
                    .lineLimit(1)});
    const Shape shape = Rounded(9);
    const View back = shape.fill(isSelected ? faded(accent(), 0.18) : faded(Qt::white, 0.03))
                          .border(isSelected ? faded(accent(), 0.55) : Qt::transparent, 1);
    return Button(Row(10, {tile, texts, Spacer(), badge}).padding(10, 7).background(back),
                  [&viewModel, entry] { run(viewModel, entry); }, {.focusable = false})
        .with(plainButton(shape));
}

// Return runs the marked line, so a screen reader says it.
View searchField(State& state) {
    return Component([&state] {
        const Binding<QString> query(*state.query, [&state](const QString& text) { state.search(text); });
        const auto entries = state.entries();
        const Entry marked = entries.value(state.markedAmong(entries));
        const View field =
            TextField(vexoText("Jump to VM, Plugin, or Power Action…", "VM, Eklenti veya Hızlı Aksiyon ara…"), query,
                      {.onSubmit = [&state] { runMarked(state); }})
                .with(TextFieldStyle::Plain)
                .font(15, QFont::Medium);
        const QString heard = marked.id.isEmpty() ? QString() : marked.title + ". " + marked.subtitle;
        return heardBeside(field, entries.isEmpty() ? noMatch() : heard);
    });
}

View header(State& state) {
    const QString key = QKeySequence(Qt::CTRL | Qt::Key_K).toString(QKeySequence::NativeText);
    const View chip = VexoBadge(key, textSecondary, {.size = 10});
    const View close = Button(Symbol("xmark.circle.fill").foreground(textSecondary),
                              [&state] { state.viewModel.isCommandPalettePresented = false; },
                              {.name = vexoText("Close", "Kapat"), .focusable = false})
                           .with(plainButton());
    return FieldGround(Row(10, {Symbol("magnifyingglass").font(TextStyle::Title3).foreground(accent()),
                                searchField(state), chip, close})
                           .padding(14));
}

View results(State& state) {
    return Component([&state] {
        const auto entries = state.entries();
        if (entries.isEmpty())
            return Text(noMatch()).font(TextStyle::Callout).foreground(textSecondary).padding(10, 42).fillBoth(Top);
        const qsizetype marked = state.markedAmong(entries);
        const Rows rows{
            entries.size(), [entries](qsizetype i) { return entries[i].id; },
            [&state, entries, marked](qsizetype i) { return row(state.viewModel, entries[i], i == marked); }};
        return Scroll({.scroller = &state.scroller}, LazyColumn(5, Leading, rows).padding(10));
    });
}

} // namespace

View VMCommandPaletteSheet(VMStudioViewModel& viewModel) {
    return Component([&viewModel] { return std::unique_ptr<State>(new State{viewModel}); },
                     [](State& state) {
                         return Column(0, {header(state), Divider(faded(Qt::white, 0.08)), results(state).height(370)})
                             .width(600)
                             .background(VexoGroundBackground(VexoProductPalette::deepCobalt))
                             .shortcut(Qt::Key_Down, [&] { state.move(1); })
                             .shortcut(Qt::Key_Up, [&] { state.move(-1); })
                             .onAppear([&] { state.search({}); });
                     });
}
