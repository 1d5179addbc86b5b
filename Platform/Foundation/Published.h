#pragma once
#include <QCoreApplication>
#include <QObject>
#include <concepts>
#include <functional>
#include <set>
#include <utility>

// Observable state of the main thread. Whoever reads a Published value while being tracked depends on it: a view's
// body is rebuilt, an Observation runs again.
namespace Platform {

class Reader {
public:
    Reader() = default;
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    virtual ~Reader() { forgetSources(); }
    virtual void sourceChanged() = 0;

    // Runs `read` and depends on every value that it reads, instead of on the earlier ones.
    template<class F> auto track(F&& read) {
        forgetSources();
        struct Restore {
            Reader* outer;
            ~Restore() { current = outer; }
        } restore{std::exchange(current, this)};
        return read();
    }
    void forgetSources() {
        for (auto* source : std::exchange(m_sources, {})) source->erase(this);
    }

private:
    template<class T> friend class Published;
    using Readers = std::set<Reader*>;
    void note(Readers& readers) {
        if (readers.insert(this).second) m_sources.insert(&readers);
    }
    static void forget(Readers& readers) {
        for (auto* reader : readers) reader->m_sources.erase(&readers);
    }
    static inline Reader* current = nullptr;
    std::set<Readers*> m_sources;
};

template<class T> class Published {
public:
    Published() = default;
    explicit Published(T value) : m_value(std::move(value)) {}
    Published(const Published&) = delete;
    Published& operator=(const Published&) = delete;
    ~Published() { Reader::forget(m_readers); }

    const T& get() const {
        if (Reader::current) Reader::current->note(m_readers);
        return m_value;
    }
    const T& operator*() const { return get(); }
    const T* operator->() const { return &get(); }

    void set(T value) {
        if constexpr (std::equality_comparable<T>)
            if (value == m_value) return;
        m_value = std::move(value);
        notify();
    }
    Published& operator=(T value) {
        set(std::move(value));
        return *this;
    }
    // Changes the value in place, and always tells its readers.
    template<class F> void change(F&& edit) {
        edit(m_value);
        notify();
    }

private:
    void notify() {
        const auto readers = m_readers;
        for (auto* reader : readers)
            if (m_readers.contains(reader)) reader->sourceChanged();
    }
    T m_value{};
    mutable std::set<Reader*> m_readers;
};

// Runs a function at once, and again (once per turn of the event loop) after anything that it read has changed.
class Observation : public Reader {
public:
    explicit Observation(std::function<void()> run) : m_run(std::move(run)) { track(m_run); }
    void sourceChanged() override {
        if (std::exchange(m_queued, true)) return;
        QMetaObject::invokeMethod(
            &m_lifetime,
            [this] {
                m_queued = false;
                track(m_run);
            },
            Qt::QueuedConnection);
    }

private:
    std::function<void()> m_run;
    bool m_queued = false;
    QObject m_lifetime;
};

} // namespace Platform
