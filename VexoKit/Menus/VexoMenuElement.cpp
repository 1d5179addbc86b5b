/*
 * Makes the submenu in which the interface language is chosen. Its rows are built from the current
 * state each time the items are asked for, and each row carries its finished text, so a mark moves
 * only when the rows are built again. The title and the row for the system's language are written
 * in the language that `current` returns.
 */
#include "VexoKit/Menus/VexoMenuElement.h"
#include "VexoKit/Texts/VexoText.h"

VexoMenuElement VexoMenuElement::languageSubmenu(std::function<VexoLanguage()> current,
                                                 std::function<void(VexoLanguage)> onSelect) {
    const auto title = [current] { return vexoText("Language", "Dil", {}, current()); };
    return Submenu{title, [current, onSelect] {
                       const VexoLanguage now = current(), system = VexoLanguage::systemResolved();
                       const bool following = VexoLanguage::isFollowingSystem();
                       const auto row = [](bool marked, const QString& name, std::function<void()> choose) {
                           const QString text = (marked ? QStringLiteral("✓ ") : QString()) + name;
                           return VexoMenuElement(Item{[text] { return text; }, std::move(choose)});
                       };
                       const QString systemName = vexoText("System Language", "Sistem Dili", {}, now);
                       Elements elements{
                           row(following, QStringLiteral("%1 (%2)").arg(systemName, system.nativeName()),
                               [onSelect, system] { VexoLanguage::applyFollowSystem([&] { onSelect(system); }); }),
                           Divider{},
                       };
                       for (const VexoLanguage language : VexoLanguage::sortedCases())
                           elements.append(
                               row(!following && language == now, language.displayName(), [onSelect, language] {
                                   VexoLanguage::setCurrent(language);
                                   onSelect(language);
                               }));
                       return elements;
                   }};
}
