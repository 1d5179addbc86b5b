#include "Platform/Foundation/Starter.h"
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

// Started by a launcher that leaves much behind, a program tells by its status what it still can't do.
TEST(Starter, LeavesNothingBehindThatHindersTheProgram) {
    const pid_t program = ::fork();
    if (program == 0) {
        sigset_t all;
        ::sigfillset(&all);
        ::pthread_sigmask(SIG_SETMASK, &all, nullptr);
        std::signal(SIGCHLD, SIG_IGN);
        std::signal(SIGHUP, SIG_IGN);
        for (const int stream : {0, 2}) ::close(stream);
        Platform::takeOverFromStarter();

        if (::open("/dev/null", O_RDONLY) <= 2) ::_exit(1); // a log would be written into it
        int ends[2], status = 0;
        if (::pipe(ends) != 0 || ::close(ends[0]) != 0 || ::write(ends[1], "", 1) >= 0) ::_exit(2);
        const pid_t child = ::fork();
        if (child == 0) ::_exit(3);
        if (::waitpid(child, &status, 0) != child || WEXITSTATUS(status) != 3) ::_exit(3);
        std::raise(SIGHUP); // as nohup has it ignored
        std::raise(SIGTERM);
        ::_exit(4);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(program, &status, 0), program);
    EXPECT_TRUE(WIFSIGNALED(status)) << "exit status " << WEXITSTATUS(status);
    EXPECT_EQ(WTERMSIG(status), SIGTERM);
}
