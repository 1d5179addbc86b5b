/*
 * Finds things in another program's windows by their text and works them, through blocking calls
 * on the accessibility bus. What the public methods look for goes as a predicate to find(), which
 * walks the tree down from the registry's root; waitFor() repeats that walk until something fits,
 * the time is up or the program has ended. A thing's service and path are its address for later
 * questions. These go through call(), which turns a failure into an empty answer.
 */
#include "Tests/VexoVM/App/ScreenReader.h"
#include "Tests/Support/Eventually.h"
#include <QDBusArgument>
#include <QDBusMessage>
#include <gtest/gtest.h>

namespace {

const QString accessible = "org.a11y.atspi.Accessible", action = "org.a11y.atspi.Action",
              plainText = "org.a11y.atspi.Text", editableText = "org.a11y.atspi.EditableText";
constexpr int enabled = 8;                      // a bit of a thing's state
constexpr uint dialog = 16, notification = 101; // roles

// The session bus is asked for the accessibility bus's address until a reply comes. Each
// connection takes its address as its name, so another connectToBus() with the same address gets
// the connection that already bears that name.
QDBusConnection accessibilityBus() {
    const QString session = qEnvironmentVariable("DBUS_SESSION_BUS_ADDRESS");
    const auto question = QDBusMessage::createMethodCall("org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress");
    QDBusMessage answer;
    EXPECT_TRUE(eventually([&] {
        answer = QDBusConnection::connectToBus(session, session).call(question);
        return answer.type() == QDBusMessage::ReplyMessage;
    })) << qPrintable(answer.errorMessage());
    const QString address = answer.arguments().value(0).toString();
    return QDBusConnection::connectToBus(address, address);
}

} // namespace

ScreenReader::ScreenReader(std::function<bool()> programRuns)
    : m_programRuns(std::move(programRuns))
    , m_bus(accessibilityBus()) {}

ScreenReader::Thing ScreenReader::desktop() { return {"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"}; }

bool ScreenReader::shows(const QString& words) const {
    QStringList seen;
    const auto holdsThem = [&](const Thing& thing) { return thing.name.contains(words); };
    return find(desktop(), holdsThem, seen).has_value();
}

bool ScreenReader::reads(const QString& words, int seconds) const {
    return waitFor(
               words, [&](const Thing& thing) { return thing.name.contains(words); }, seconds)
        .has_value();
}

bool ScreenReader::isTold(const QString& words, int seconds) const {
    // The name is compared first, as it is already in hand; the role costs another call over the
    // bus.
    const auto tells = [&](const Thing& thing) { return thing.name.contains(words) && isA(thing, notification); };
    return waitFor(words, tells, seconds).has_value();
}

bool ScreenReader::isAsked(const QString& words) const {
    const auto asks = [&](const Thing& thing) {
        // The words are looked for below the dialog, not in its own name. With the list of
        // waitFor() in place of this one, a failure would name the dialog's texts twice, as the
        // walk goes on into the dialog.
        QStringList seen;
        return isA(thing, dialog) && find(
                                         thing, [&](const Thing& text) { return text.name.contains(words); }, seen);
    };
    return waitFor(words, asks).has_value();
}

bool ScreenReader::press(const QString& name) const {
    const auto control = usable(name, action);
    // DoAction takes the index of an action, here the first. An empty answer converts to false, so
    // a control that went away counts as not pressed.
    return control && call(*control, action, "DoAction", {0}).toBool();
}

bool ScreenReader::fill(const QString& name, const QString& text) const {
    const auto field = usable(name, editableText);
    return field && call(*field, editableText, "SetTextContents", {text}).toBool();
}

std::optional<ScreenReader::Thing> ScreenReader::usable(const QString& name, const QString& interface) const {
    return waitFor(name, [&](const Thing& thing) {
        // A disabled control doesn't fit, so press() and fill() wait until it is enabled.
        return thing.name.startsWith(name) && isIn(thing, enabled) && offers(thing, interface);
    });
}

std::optional<ScreenReader::Thing> ScreenReader::waitFor(const QString& what, const Wanted& wanted, int seconds) const {
    std::optional<Thing> found;
    QStringList seen;
    const auto isOver = [&] {
        // Each round starts the list anew, so a failure names what the last look saw.
        seen.clear();
        found = find(desktop(), wanted, seen);
        if (!found) QThread::msleep(500); // looking keeps the program busy
        return found || !m_programRuns();
    };
    eventually(isOver, seconds);
    if (!found) ADD_FAILURE() << "no \"" << qPrintable(what) << "\" among: " << qPrintable(seen.join(" | "));
    return found;
}

// From the back: what lies in front, a sheet or a banner, comes last.
std::optional<ScreenReader::Thing> ScreenReader::find(const Thing& parent, const Wanted& wanted,
                                                      QStringList& seen) const {
    QList<std::pair<QString, QDBusObjectPath>> children;
    // A thing that has gone gives an invalid answer; it then counts as one without children.
    if (const QVariant list = call(parent, accessible, "GetChildren"); list.isValid())
        list.value<QDBusArgument>() >> children;
    while (!children.isEmpty()) {
        // A parent comes before its children, and the last child first. With A and B side by side
        // and b inside B, the order is B, b, A; as seen grows at its front, it ends as A, b, B.
        const auto [service, path] = children.takeLast();
        Thing child{service, path.path()};
        child.name = wordsOf(child);
        if (!child.name.isEmpty()) seen.prepend(child.name);
        if (wanted(child)) return child;
        if (const auto found = find(child, wanted, seen)) return found;
    }
    return {};
}

// Its name, or else the text in it.
QString ScreenReader::wordsOf(const Thing& thing) const {
    const QVariant answer = call(thing, "org.freedesktop.DBus.Properties", "Get", {accessible, "Name"});
    const QString name = answer.value<QDBusVariant>().variant().toString();
    // From 0 to -1 is the whole text.
    return name.isEmpty() && offers(thing, plainText) ? call(thing, plainText, "GetText", {0, -1}).toString() : name;
}

bool ScreenReader::offers(const Thing& thing, const QString& interface) const {
    return call(thing, accessible, "GetInterfaces").toStringList().contains(interface);
}

bool ScreenReader::isIn(const Thing& thing, int state) const {
    // The state comes as 32-bit words, the low bits first. For enabled, a first word of 0x100
    // gives 0x100 >> 8 & 1 = 1; without an answer the list is empty and value(0) is 0.
    return qdbus_cast<QList<uint>>(call(thing, accessible, "GetState")).value(0) >> state & 1;
}

bool ScreenReader::isA(const Thing& thing, uint role) const {
    return call(thing, accessible, "GetRole").toUInt() == role;
}

// Nothing, where the thing has gone meanwhile.
QVariant ScreenReader::call(const Thing& thing, const QString& interface, const QString& method,
                            const QVariantList& arguments) const {
    auto question = QDBusMessage::createMethodCall(thing.service, thing.path, interface, method);
    question.setArguments(arguments);
    // In milliseconds: one call may block for two minutes, even where the wait around it was given
    // less.
    const QDBusMessage answer = m_bus.call(question, QDBus::Block, 120'000);
    return answer.type() == QDBusMessage::ReplyMessage ? answer.arguments().value(0) : QVariant();
}
