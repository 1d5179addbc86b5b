#pragma once
#include <QList>
#include <QString>
#include <array>
#include <optional>
#include <string_view>

// The cases of an enumeration and their names, read from the enumeration itself. A case that would be a keyword ends
// in an underscore (`default_`), which its name leaves out. Values run from 0 to 63 without overlap.
//
// Files hold these names: renaming a case loses what is stored under the old one. The test's EveryStoredCase.json must
// load for ever, and a new case is added to it.
namespace Platform {

// For an enumeration with more cases than that.
template<class E> inline constexpr int caseLimit = 64;

namespace Detail {
template<auto Value> constexpr std::string_view caseName() {
    std::string_view text = __PRETTY_FUNCTION__;
    text.remove_prefix(text.find("Value = ") + 8);
    text = text.substr(0, text.find_first_of(";]"));
    if (text.find_last_not_of("0123456789") == text.rfind(')')) return {}; // no case: "(Colour)7", or a bare number
    text.remove_prefix(text.rfind(':') + 1);
    if (text.ends_with('_')) text.remove_suffix(1);
    return text;
}
template<class E, int... I> constexpr auto caseNames(std::integer_sequence<int, I...>) {
    return std::array<std::string_view, sizeof...(I)>{caseName<static_cast<E>(I)>()...};
}
template<class E> inline constexpr auto names = caseNames<E>(std::make_integer_sequence<int, caseLimit<E>>{});
} // namespace Detail

template<class E>
requires std::is_enum_v<E> QString rawValue(E value) {
    const auto name = Detail::names<E>.at(size_t(value));
    return QString::fromLatin1(name.data(), qsizetype(name.size()));
}

template<class E>
requires std::is_enum_v<E>
const QList<E>& allCases() {
    static const QList<E> cases = [] {
        QList<E> found;
        for (size_t i = 0; i < Detail::names<E>.size(); ++i)
            if (!Detail::names<E>[i].empty()) found.append(static_cast<E>(i));
        return found;
    }();
    return cases;
}

template<class E>
requires std::is_enum_v<E> std::optional<E> fromRawValue(QStringView text) {
    for (E value : allCases<E>()) {
        const auto name = Detail::names<E>[size_t(value)];
        if (text == QLatin1StringView(name.data(), qsizetype(name.size()))) return value;
    }
    return {};
}

} // namespace Platform
