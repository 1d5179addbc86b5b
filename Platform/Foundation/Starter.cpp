#include "Platform/Foundation/Starter.h"
#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

void Platform::takeOverFromStarter() {
    // The next files would get the numbers of closed streams, and whoever writes a log would write into them.
    int descriptor;
    do descriptor = ::open("/dev/null", O_RDWR);
    while (descriptor >= 0 && descriptor <= STDERR_FILENO);
    if (descriptor >= 0) ::close(descriptor);

    // The usual 1024 are meant for programs that use select(). A relayed connection takes two, and what guests hold
    // open in shared folders counts as ours.
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = std::max(files.rlim_cur, std::min<rlim_t>(files.rlim_max, 65536));
    ::setrlimit(RLIMIT_NOFILE, &files);

    // A write that nobody reads, or that is beyond a limit, just fails.
    for (const int signal : {SIGPIPE, SIGXFSZ}) std::signal(signal, SIG_IGN);
    std::signal(SIGCHLD, SIG_DFL); // ignored, no child could tell how it ended
    sigset_t none;
    ::sigemptyset(&none);
    ::pthread_sigmask(SIG_SETMASK, &none, nullptr);
}
