/*
 * Builds two language choosers, a pop-up and a menu button, and two helpers that give a view a
 * language's locale or direction. Both choosers work through `PickerState`: `select` records a
 * choice as a fixed language or as following the system, then passes the resulting language to the
 * binding's setter. An empty `VexoLanguageSelection` stands for following the system.
 */
#include "VexoKit/Views/VexoLanguagePicker.h"
#include "Platform/UI/Controls/Menu.h"
#include "Platform/UI/Controls/Picker.h"
#include "VexoKit/Look/VexoBadge.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Texts/VexoText.h"

using namespace UI;

namespace {

// The preference can change elsewhere, so it is read again whenever a picker appears.
struct PickerState {
    Published<bool> isFollowingSystem{VexoLanguage::isFollowingSystem()};
    std::optional<VexoLanguage> atFirst; // keeps the lines in their places while arrow keys walk through them
    void syncFromDefaults() { isFollowingSystem = VexoLanguage::isFollowingSystem(); }

    // The binding holds just a language, which can't tell a chosen Turkish from a system that is
    // Turkish. The flag decides, and following the system gives the empty selection.
    VexoLanguageSelection selection(VexoLanguage language) const {
        return isFollowingSystem.get() ? VexoLanguageSelection() : VexoLanguageSelection{language};
    }
    // `choose` may end this state: nothing is touched after it.
    void select(const VexoLanguageSelection& selection, const std::function<void(VexoLanguage)>& choose) {
        // Set before `choose` runs, as the state may be gone afterwards.
        isFollowingSystem = !selection.language;
        if (selection.language) {
            VexoLanguage::setCurrent(*selection.language);
            choose(*selection.language);
        } else {
            // The system's language is asked for inside the callback, so that `choose` gets what
            // is resolved at that moment, not what held before the switch.
            VexoLanguage::applyFollowSystem([&] { choose(VexoLanguage::systemResolved()); });
        }
    }
};

QString languageText(VexoLanguage language) { return vexoText("Language", "Dil", {}, language); }
QString systemText(VexoLanguage language) {
    return QStringLiteral("%1 (%2)").arg(vexoText("System Language", "Sistem Dili", {}, language),
                                         VexoLanguage::systemResolved().nativeName());
}

// The list is longer than many a screen: the language in force and the desktop's come first.
struct LanguageLines {
    QList<VexoLanguage> near, others = VexoLanguage::sortedCases();
    // With Turkish in force on an English desktop, `near` is Turkish, English, and `others` is the
    // sorted rest; where both are the same, `near` has one line. Taking them out of `others` keeps
    // a language from being listed twice.
    explicit LanguageLines(VexoLanguage inForce) : near{inForce} {
        if (const VexoLanguage desktops = VexoLanguage::systemResolved(); desktops != inForce) near.append(desktops);
        for (const VexoLanguage language : near) others.removeOne(language);
    }
};

} // namespace

View VexoLanguagePicker(const Binding<VexoLanguage>& language, const VexoLanguagePickerOptions& options) {
    return Component([=](PickerState& state) {
        // Only the first build sets this; going by the current language instead would reorder the
        // lines with a choice.
        if (!state.atFirst) state.atFirst = language.value;
        const LanguageLines lines(*state.atFirst);
        QList<Choice<VexoLanguageSelection>> choices{{{}, systemText(language.value)}};
        for (const auto& each : lines.near) choices.append({{each}, each.displayName()});
        choices.append(Choice<VexoLanguageSelection>());
        for (const auto& each : lines.others) choices.append({{each}, each.displayName()});
        const QString title = options.title.isEmpty() ? languageText(language.value) : options.title;
        const Binding<VexoLanguageSelection> selection{
            state.selection(language.value),
            [&state, language](const VexoLanguageSelection& chosen) { state.select(chosen, language.set); }};
        const View picker = PopUp(title, selection, choices);
        // The pop-up gets the title either way; `showTitle` decides whether it also stands beside
        // it. Only the lone pop-up gets width limits.
        return (options.showTitle ? Row(8, {Text(title), picker}) : picker.frame({.minWidth = 190, .maxWidth = 260}))
            .onAppear([&state] { state.syncFromDefaults(); });
    });
}

View VexoLanguageMenuButton(const Binding<VexoLanguage>& language) {
    return Component([=](PickerState& state) {
        const auto items = [&state, language]() -> MenuItems {
            const auto item = [&](const QString& title, const VexoLanguageSelection& selection) {
                // While the system is followed and gives Turkish, the system's line is checked and
                // the Turkish one is not, because `selection` is empty then.
                return MenuItem{.title = title,
                                .action = [&state, language, selection] { state.select(selection, language.set); },
                                .checked = selection == state.selection(language.value)};
            };
            // Unlike the picker, the menu orders its lines by the language now in force.
            const LanguageLines lines(language.value);
            MenuItems items{item(systemText(language.value), {})};
            for (const auto& each : lines.near) items.append(item(each.displayName(), {each}));
            items.append(MenuDivider());
            for (const auto& each : lines.others) items.append(item(each.displayName(), {each}));
            return items;
        };
        const View label = VexoBadge(language.value.shortCode(), VexoGlassTokens::textPrimary,
                                     {.symbol = "globe", .size = 11, .plain = true});
        return MenuButton(label, items)
            .with(borderlessButton())
            .fixedSize(true, false)
            .tooltip(languageText(language.value))
            .onAppear([&state] { state.syncFromDefaults(); });
    });
}

View vexoLocaleEnvironment(const View& view, VexoLanguage language) {
    return view.environment([=](Environment& environment) { environment.locale = language.locale(); });
}

View vexoContentLayoutDirection(const View& view, VexoLanguage language) { return view.mirrored(language.isRTL()); }
