#pragma once
#include "Platform/Foundation/Error.h"
#include <QCoroTask>

// What a step failed with, or nothing: where a failure is caught, nothing can be awaited.
//
//   if (const Failure failure = co_await Failure::of(step())) co_await undo();
class Failure {
public:
    template<class T> static QCoro::Task<Failure> of(QCoro::Task<T> step) {
        Failure failure;
        try {
            co_await step;
        } catch (...) {
            failure.m_exception = std::current_exception();
        }
        co_return failure;
    }

    explicit operator bool() const { return m_exception != nullptr; }
    const std::exception_ptr& exception() const { return m_exception; }
    [[noreturn]] void rethrow() const { std::rethrow_exception(m_exception); }
    QString text() const {
        try {
            rethrow();
        } catch (const std::exception& error) {
            return Platform::errorText(error);
        }
    }

private:
    std::exception_ptr m_exception;
};
