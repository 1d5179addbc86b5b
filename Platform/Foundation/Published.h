#pragma once
#include <QCoreApplication>
#include <QHash>
#include <QObject>
#include <QSet>
#include <QThread>
#include <concepts>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <utility>

// Observable state of the main thread, which alone may read and change it. Whoever reads a Published value while being
// tracked depends on it: a view's body is rebuilt, an Observation runs again.
namespace Platform {

class Reader;

// What a reader can depend on.
class Source {
public:
    Source() = default;
    Source(const Source&) = delete;
    Source& operator=(const Source&) = delete;
    ~Source();
    void read() const; // whoever is being tracked depends on this from now on
    void changed();    // tells every reader

private:
    friend Reader;
    static bool isOnMainThread() { return !qApp || qApp->thread() == QThread::currentThread(); }
    mutable std::set<Reader*> m_readers;
};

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
        for (auto* source : std::exchange(m_sources, {})) source->m_readers.erase(this);
    }

private:
    friend Source;
    static inline Reader* current = nullptr;
    std::set<const Source*> m_sources;
};

inline Source::~Source() {
    for (auto* reader : m_readers) reader->m_sources.erase(this);
}
inline void Source::read() const {
    Q_ASSERT(isOnMainThread());
    if (Reader::current && m_readers.insert(Reader::current).second) Reader::current->m_sources.insert(this);
}
inline void Source::changed() {
    Q_ASSERT(isOnMainThread());
    const auto readers = m_readers; // a reader may end others
    for (auto* reader : readers)
        if (m_readers.contains(reader)) reader->sourceChanged();
}

template<class T> class Published {
public:
    Published() = default;
    explicit Published(T value) : m_value(std::move(value)) {}

    const T& get() const {
        m_source.read();
        return m_value;
    }
    const T& operator*() const { return get(); }
    const T* operator->() const { return &get(); }

    void set(T value) {
        if constexpr (std::equality_comparable<T>)
            if (value == m_value) return;
        m_value = std::move(value);
        m_source.changed();
    }
    Published& operator=(T value) {
        set(std::move(value));
        return *this;
    }
    // Changes the value in place, and always tells its readers.
    template<class F> void change(F&& edit) {
        edit(m_value);
        m_source.changed();
    }

private:
    T m_value{};
    Source m_source;
};

// A table whose readers depend on the entries that they read: one machine's change concerns who shows that machine.
template<class Key, class T> class PublishedMap {
public:
    T value(const Key& key) const {
        source(key).read();
        return m_values.value(key);
    }
    bool contains(const Key& key) const {
        source(key).read();
        return m_values.contains(key);
    }
    const QHash<Key, T>& all() const {
        m_whole.read();
        return m_values;
    }
    void set(const Key& key, T value) {
        const auto old = m_values.constFind(key);
        if (old != m_values.cend() && *old == value) return;
        m_values.insert(key, std::move(value));
        changed(key);
    }
    void remove(const Key& key) {
        if (m_values.remove(key)) changed(key);
    }
    void setAll(const QHash<Key, T>& values) {
        const QHash<Key, T> old = m_values;
        for (auto it = old.begin(); it != old.end(); ++it)
            if (!values.contains(it.key())) remove(it.key());
        for (auto it = values.begin(); it != values.end(); ++it) set(it.key(), it.value());
    }

private:
    Source& source(const Key& key) const {
        auto& source = m_sources[key];
        if (!source) source = std::make_unique<Source>();
        return *source;
    }
    void changed(const Key& key) {
        if (const auto found = m_sources.find(key); found != m_sources.end()) found->second->changed();
        m_whole.changed();
    }
    QHash<Key, T> m_values;
    mutable std::map<Key, std::unique_ptr<Source>> m_sources;
    Source m_whole;
};

// A set whose readers depend on the members that they ask for.
template<class Key> class PublishedSet {
public:
    bool contains(const Key& key) const { return m_members.contains(key); }
    QSet<Key> all() const {
        const auto& members = m_members.all();
        return QSet<Key>(members.keyBegin(), members.keyEnd());
    }
    void insert(const Key& key) { m_members.set(key, true); }
    bool remove(const Key& key) {
        const bool had = m_members.contains(key);
        m_members.remove(key);
        return had;
    }
    void setAll(const QSet<Key>& members) {
        QHash<Key, bool> table;
        for (const Key& key : members) table.insert(key, true);
        m_members.setAll(table);
    }

private:
    PublishedMap<Key, bool> m_members;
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
