#include "Platform/Foundation/Starter.h"
#include <csignal>
#include <fcntl.h>
#include <unistd.h>

void Platform::takeOverFromStarter() {
    // The next files would get the numbers of closed streams, and whoever writes a log would write into them.
    int descriptor;
    do descriptor = ::open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    if (descriptor >= 0) ::close(descriptor);

    // A write that nobody reads, or that is beyond a limit, just fails.
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
    std::signal(SIGCHLD, SIG_DFL); // ignored, no child could tell how it ended
    sigset_t none;
    ::sigemptyset(&none);
    ::pthread_sigmask(SIG_SETMASK, &none, nullptr);
}
