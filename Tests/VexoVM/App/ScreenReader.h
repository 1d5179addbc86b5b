#pragma once
#include <QDBusConnection>
#include <QStringList>
#include <optional>

// Another program's windows as a screen reader gets them, over the accessibility bus: what they read, and their
// controls by name. The session bus has to know of that bus.
class ScreenReader {
public:
    explicit ScreenReader(std::function<bool()> programRuns);

    bool shows(const QString& words) const; // now, anywhere in a text

    // Each waits for the thing to be there, and fails the test with all that is there when it doesn't come.
    [[nodiscard]] bool reads(const QString& words, int seconds = 120) const;  // anywhere in a text
    [[nodiscard]] bool isTold(const QString& words, int seconds = 120) const; // by a message that is said by itself
    [[nodiscard]] bool isAsked(const QString& words) const;                   // in a dialog, which is read as it opens
    [[nodiscard]] bool press(const QString& name) const;                      // how its name begins
    [[nodiscard]] bool fill(const QString& name, const QString& text) const;

private:
    struct Thing {
        QString service, path, name = {};
    };
    static Thing desktop();
    using Wanted = std::function<bool(const Thing&)>;
    std::optional<Thing> waitFor(const QString& what, const Wanted& wanted, int seconds = 120) const;
    std::optional<Thing> find(const Thing& parent, const Wanted& wanted, QStringList& seen) const;
    std::optional<Thing> usable(const QString& name, const QString& interface) const;
    QString wordsOf(const Thing& thing) const;
    bool offers(const Thing& thing, const QString& interface) const;
    bool isIn(const Thing& thing, int state) const;
    bool isA(const Thing& thing, uint role) const;
    QVariant call(const Thing& thing, const QString& interface, const QString& method,
                  const QVariantList& arguments = {}) const;

    std::function<bool()> m_programRuns;
    QDBusConnection m_bus;
};
