#pragma once
#include "Platform/Foundation/Tasks.h"
#include <QString>
#include <functional>
#include <memory>

// Connects the host to one machine's serial console. The guest's side is two descriptors for the machine's process;
// the host's side is a text of the latest output, and lines to type. Everything is called on the main thread and
// returns at once, whether or not the guest reads or writes.
class VMSerialConsoleBridge {
public:
    static constexpr qsizetype maxBufferChars = 120000; // as a person counts characters, of eight units on average

    VMSerialConsoleBridge(); // throws Platform::Error when the system has no descriptor left
    ~VMSerialConsoleBridge();
    VMSerialConsoleBridge(const VMSerialConsoleBridge&) = delete;
    VMSerialConsoleBridge& operator=(const VMSerialConsoleBridge&) = delete;

    // What the guest reads its input from and writes its output to. They stay the bridge's and are closed with it.
    int guestInput() const;
    int guestOutput() const;

    // Gets the whole text after a change, at most every 50 ms; on the main thread.
    std::function<void(const QString&)> onOutputUpdate;
    QString currentOutput() const;
    void clearOutput();

    void sendLine(const QString& line); // ends in one line feed
    void sendCtrlC();
    void sendRaw(const QByteArray& bytes);

    // Announces what the guest has written so far, then neither reads nor writes any more. The text stays.
    void close();

    static QString stripANSIEscapes(const QString& text);

private:
    struct Shared;
    class Pump;
    void deliver();

    std::shared_ptr<Shared> m_shared;
    Pump* m_pump = nullptr; // lives on the consoles' own thread, until close
    Platform::Lifetime m_lifetime;
};
