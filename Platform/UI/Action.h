#pragma once
#include <QCoroTask>
#include <functional>

namespace UI {

void runAlone(QCoro::Task<> task);

template<class T> inline constexpr bool isTask = false;
template<class T> inline constexpr bool isTask<QCoro::Task<T>> = true;

// What a control does when it is used: a function, or one that returns a task, which then runs on by itself.
//
//   Button("Eject", [&drive] { return drive.eject(); })
//
// The function, and so what it captures, lasts until its task has ended.
class Action {
public:
    Action() = default;
    Action(std::function<void()> run) : m_run(std::move(run)) {}
    template<std::invocable F> Action(F run) {
        if constexpr (isTask<std::invoke_result_t<F>>)
            m_run = [run = std::move(run)] { runAlone(keeping(run)); };
        else
            m_run = std::move(run);
    }

    void operator()() const { m_run(); }
    explicit operator bool() const { return bool(m_run); }

private:
    template<class F> static QCoro::Task<> keeping(F run) { co_await run(); }
    std::function<void()> m_run;
};

} // namespace UI
