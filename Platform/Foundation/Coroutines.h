#pragma once
#include <concepts>
#include <type_traits>

namespace QCoro {
template<class T> class [[nodiscard]] Task; // await it or spawn() it, else nobody hears of its failure
}
#include <QCoroTask>

// Has the compiler refuse coroutines that refer to what may be gone once they go on.
namespace Platform::Detail {
// A value is what can be compared; all else has an owner, as the studio has. QCoro's own timers refer to a duration.
template<class T> inline constexpr bool isValueElsewhere = false;
template<std::equality_comparable T>
inline constexpr bool isValueElsewhere<const T&> = !requires { typename T::period; };

// A lambda's type is complete only after its body, where the functions are compiled that were named in it.
template<class T> void refuseCaptures() {
    using Lambda = std::remove_cvref_t<T>;
    if constexpr (std::is_reference_v<T> && requires { &Lambda::operator(); })
        static_assert(std::is_empty_v<Lambda>, "A lambda that is a coroutine captures nothing");
}
template<auto...> struct Named {};
} // namespace Platform::Detail

template<class T, class... Arguments> struct std::coroutine_traits<QCoro::Task<T>, Arguments...> {
    static_assert(!(Platform::Detail::isValueElsewhere<Arguments> || ...), "A coroutine takes its arguments by value");
    using Lambda = Platform::Detail::Named<&Platform::Detail::refuseCaptures<Arguments>...>;
    using promise_type = typename QCoro::Task<T>::promise_type;
};
