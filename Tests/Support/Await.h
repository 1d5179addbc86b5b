#pragma once
#include <QCoroTask>
#include <QEventLoop>
#include <exception>
#include <optional>

// Runs the event loop until the task has ended, and gives its result or throws its exception. (QCoro::waitFor never
// returns from a task that throws.)
template<class T> T await(QCoro::Task<T> task) {
    struct State {
        QEventLoop loop;
        std::exception_ptr problem;
        std::optional<std::conditional_t<std::is_void_v<T>, bool, T>> result;
    } state;
    const auto run = [](QCoro::Task<T> task, State& state) -> QCoro::Task<> {
        try {
            if constexpr (std::is_void_v<T>) {
                co_await task;
                state.result = true;
            } else
                state.result = co_await task;
        } catch (...) {
            state.problem = std::current_exception();
        }
        state.loop.quit();
    };
    run(std::move(task), state);
    if (!state.result && !state.problem) state.loop.exec();
    if (state.problem) std::rethrow_exception(state.problem);
    if constexpr (!std::is_void_v<T>) return std::move(*state.result);
}
