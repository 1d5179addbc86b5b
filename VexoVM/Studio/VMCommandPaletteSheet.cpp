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
    Published<QString> query;
    Published<int> selectedIndex; // the list may have become shorter since
    Scroller scroller;
};
using State = VMCommandPaletteState;

void run(VMStudioViewModel& viewModel, const Entry& entry) {
    viewModel.isCommandPalettePresented = false;
    // Once its window has gone: a file panel opened over the palette would go with it.
    Platform::onMainThread([alive = viewModel.lifetime(), action = entry.run] {
        if (alive) action();
    });
}

void runSelected(VMStudioViewModel& viewModel, const State& state) {
    const auto entries = Entry::matching(viewModel, *state.query);
    if (!entries.isEmpty()) run(viewModel, entries[qMin(*state.selectedIndex, int(entries.size()) - 1)]);
}

void moveSelection(VMStudioViewModel& viewModel, State& state, int step) {
    const auto entries = Entry::matching(viewModel, *state.query);
    const int count = int(entries.size());
    if (count == 0) return;
    state.selectedIndex = (*state.selectedIndex + step + count) % count;
    state.scroller.toRow(entries[*state.selectedIndex].id);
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
View searchField(VMStudioViewModel& viewModel, State& state) {
    return Component([&viewModel, &state] {
        const Binding<QString> query(*state.query, [&state](const QString& text) {
            state.query = text;
            state.selectedIndex = 0;
        });
        const auto entries = Entry::matching(viewModel, *state.query);
        const Entry marked = entries.value(qMin(*state.selectedIndex, int(entries.size()) - 1));
        const View field =
            TextField(vexoText("Jump to VM, Plugin, or Power Action…", "VM, Eklenti veya Hızlı Aksiyon ara…"), query,
                      {.onSubmit = [&viewModel, &state] { runSelected(viewModel, state); }})
                .with(TextFieldStyle::Plain)
                .font(15, QFont::Medium);
        return heardBeside(field, entries.isEmpty() ? noMatch() : marked.title + ". " + marked.subtitle);
    });
}

View header(VMStudioViewModel& viewModel, State& state) {
    const QString key = QKeySequence(Qt::CTRL | Qt::Key_K).toString(QKeySequence::NativeText);
    const View chip = VexoBadge(key, textSecondary, {.size = 10});
    const View close = Button(Symbol("xmark.circle.fill").foreground(textSecondary),
                              [&viewModel] { viewModel.isCommandPalettePresented = false; },
                              {.name = vexoText("Close", "Kapat"), .focusable = false})
                           .with(plainButton());
    return FieldGround(Row(10, {Symbol("magnifyingglass").font(TextStyle::Title3).foreground(accent()),
                                searchField(viewModel, state), chip, close})
                           .padding(14));
}

View results(VMStudioViewModel& viewModel, State& state) {
    return Component([&viewModel, &state] {
        const auto entries = Entry::matching(viewModel, *state.query);
        if (entries.isEmpty())
            return Text(noMatch()).font(TextStyle::Callout).foreground(textSecondary).padding(10, 42).fillBoth(Top);
        const int selected = qMin(*state.selectedIndex, int(entries.size()) - 1);
        const Rows rows{
            entries.size(), [entries](qsizetype i) { return entries[i].id; },
            [&viewModel, entries, selected](qsizetype i) { return row(viewModel, entries[i], i == selected); }};
        return Scroll({.scroller = &state.scroller}, LazyColumn(5, Leading, rows).padding(10));
    });
}

} // namespace

View VMCommandPaletteSheet(VMStudioViewModel& viewModel) {
    return Component([&viewModel](State& state) {
        return Column(0, {header(viewModel, state), Divider(faded(Qt::white, 0.08)),
                          results(viewModel, state).height(370)})
            .width(600)
            .background(VexoGroundBackground(VexoProductPalette::deepCobalt))
            .shortcut(Qt::Key_Down, [&] { moveSelection(viewModel, state, 1); })
            .shortcut(Qt::Key_Up, [&] { moveSelection(viewModel, state, -1); });
    });
}
