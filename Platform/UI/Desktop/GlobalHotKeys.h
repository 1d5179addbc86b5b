#pragma once
#include <QAbstractNativeEventFilter>
#include <QMap>
#include <functional>

namespace UI {

// Keys that reach the program while another one is in front. Only X11 lets a program ask for them.
class GlobalHotKeys : QAbstractNativeEventFilter {
public:
    GlobalHotKeys();
    ~GlobalHotKeys() override; // gives all of them back

    // A key by its place, as <linux/input-event-codes.h> numbers it. Returns false when the desktop refuses, which it
    // also does when another program holds the combination.
    bool add(int key, Qt::KeyboardModifiers modifiers, std::function<void()> action);

private:
    bool nativeEventFilter(const QByteArray& type, void* message, qintptr* result) override;
    QMap<std::pair<quint8, quint16>, std::function<void()>> m_actions;
};

} // namespace UI
