#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QCoroTask>
#include <QEventLoop>
#include <QTimer>
#include <chrono>
#include <exception>
#include <memory>
#include <optional>
#include <stdexcept>

// Runs the event loop until the task has ended, and gives its result or throws its exception. (QCoro::waitFor never
// returns from a task that throws.) A task that hangs fails its test at the deadline.
template<class T> T await(QCoro::Task<T> task, std::chrono::seconds deadline = std::chrono::minutes(5)) {
    struct State {
        QEventLoop loop;
        std::exception_ptr problem;
        std::optional<std::conditional_t<std::is_void_v<T>, bool, T>> result;
    };
    const auto state = std::make_shared<State>(); // a task that is late still has somewhere to put its result
    const auto run = [](QCoro::Task<T> task, std::shared_ptr<State> state) -> QCoro::Task<> {
        try {
            if constexpr (std::is_void_v<T>) {
                co_await task;
                state->result = true;
            } else
                state->result = co_await task;
        } catch (...) {
            state->problem = std::current_exception();
        }
        state->loop.quit();
    };
    (void)run(std::move(task), state);
    QTimer::singleShot(deadline, &state->loop, &QEventLoop::quit);
    if (!state->result && !state->problem) state->loop.exec();
    if (state->problem) std::rethrow_exception(state->problem);
    if (!state->result) throw std::runtime_error("await: the task did not end before its deadline");
    if constexpr (!std::is_void_v<T>) return std::move(*state->result);
}

// The text of what the task throws; empty when it succeeds.
template<class T> QString failureOf(QCoro::Task<T> task) {
    return await(Platform::Failure::of(std::move(task))).text();
}
