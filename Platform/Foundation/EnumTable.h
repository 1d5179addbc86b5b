#pragma once
#include "Platform/Foundation/Enum.h"

// For an enumeration with more cases than Enum.h counts on, and for a table with a row for each case.
namespace Platform {

// How many cases there are from 0 on. Beside the enumeration:
//   template<> inline constexpr int Platform::caseLimit<Colour> = Platform::caseCount<Colour>();
template<class E, int count = 0> consteval int caseCount() {
    if constexpr (Detail::caseName<E(count)>().empty())
        return count;
    else
        return caseCount<E, count + 1>();
}

// Whether the table has a row for every case, in their order: for a static_assert beside it.
template<class Row, class E, size_t size> consteval bool hasEveryCase(const Row (&table)[size], E Row::*member) {
    for (size_t i = 0; i < size; ++i)
        if (size_t(table[i].*member) != i) return false;
    return size == caseCount<E>();
}

} // namespace Platform
