/*
 * Joins a test to a guest's serial line through two pipes: the guest reads what type() writes to
 * one, and a notifier gathers in text what the guest writes to the other, for which the test's
 * event loop has to run. run() puts a marker word before and after a command's output, waits with
 * shows() for the last one and cuts out what lies between.
 */
#pragma once
#include "Platform/Foundation/Descriptor.h"
#include "Platform/Virtualization/MachineConfiguration.h"
#include "Tests/Support/Await.h"
#include "Tests/Support/Eventually.h"
#include <QSocketNotifier>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

// The person at a guest's serial console.
class GuestConsole {
public:
    GuestConsole() {
        int ends[2];
        for (auto* pipe : {&m_input, &m_output}) {
            if (::pipe2(ends, O_CLOEXEC) != 0) qFatal("no pipe");
            pipe->read = Platform::Descriptor(ends[0]);
            pipe->write = Platform::Descriptor(ends[1]);
        }
        m_readable = std::make_unique<QSocketNotifier>(m_output.read.get(), QSocketNotifier::Read);
        QObject::connect(m_readable.get(), &QSocketNotifier::activated, m_readable.get(), [this] {
            char bytes[65536];
            text.append(bytes, std::max<ssize_t>(0, ::read(m_output.read.get(), bytes, sizeof bytes)));
        });
    }
    Platform::SerialConsole line() const { return {m_input.read.get(), m_output.write.get()}; }

    void type(const QByteArray& line) {
        EXPECT_EQ(::write(m_input.write.get(), (line + '\n').constData(), size_t(line.size()) + 1), line.size() + 1);
    }
    bool shows(const QByteArray& part) {
        const bool shown = eventually([&] { return text.contains(part); });
        if (!shown) ADD_FAILURE() << "no \"" << part.constData() << "\" in: " << text.constData();
        return shown;
    }
    // Runs a command, and returns what it wrote.
    QByteArray run(const QByteArray& command) {
        text.clear();
        // The guest's terminal may echo this line, so quotes split the markers: the shell joins
        // BE''GIN to BEGIN, and only its output has the whole word.
        type("echo BE''GIN; " + command + "; echo END''ED");
        if (!shows("ENDED")) return {};
        const qsizetype start = text.indexOf("BEGIN") + 5;
        return text.mid(start, text.indexOf("ENDED") - start).replace('\r', "").trimmed();
    }

    QByteArray text;

private:
    struct Pipe {
        Platform::Descriptor read, write;
    } m_input, m_output;
    // Declared after the pipes, so it is destroyed before the descriptor that it watches is
    // closed.
    std::unique_ptr<QSocketNotifier> m_readable;
};
