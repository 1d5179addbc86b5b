/*
 * Checks that warnings of GLib and Qt stay out of standard error while the application's own still
 * gets there.
 */
#include "Platform/Desktop/LibraryMessages.h"
#include <gmock/gmock.h>

extern "C" void g_log(const char* domain, int level, const char* format, ...);

TEST(LibraryMessages, StayOutOfTheTerminal) {
    const auto everybodySpeaks = [] {
        Platform::keepLibrariesFromTheTerminal();
        g_log("Gtk", 1 << 4, "Locale not supported by C library.");
        QMessageLogger().warning("OpenType support missing for \"Inter\"");
        qWarning("Ours");
        _exit(0);
    };
    // The statement runs in a child process, so neither its _exit nor the changed logging reaches
    // other tests.
    EXPECT_EXIT(everybodySpeaks(), testing::ExitedWithCode(0), testing::Eq("Ours\n"));
}
