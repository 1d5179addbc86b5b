/*
 * Finds out whether drives respond without letting the caller hang on one that doesn't.
 * driveAnswers() sends a statvfs into a thread of its own and waits for it only so long; questions
 * are shared by path behind a mutex, so that callers asking about a silent path wait for the same
 * thread. isThere() calls it before it touches the path itself, as that could block.
 */
#include "Platform/Foundation/DriveAnswers.h"
#include "Platform/Foundation/Callbacks.h"
#include "Platform/Foundation/Clock.h"
#include "Platform/Foundation/Files.h"
#include <QFileInfo>
#include <QHash>
#include <QSet>
#include <fcntl.h>
#include <future>
#include <mntent.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

namespace Platform {

using namespace std::chrono_literals;

bool driveAnswers(const QString& path, std::chrono::seconds patience) {
    struct Question {
        std::shared_future<void> answer;
        Clock::time_point asked;
        bool isOver() const { return answer.wait_for(0s) == std::future_status::ready && Clock::now() - asked > 1s; }
    };
    static std::mutex mutex;
    static auto& questions = *new QHash<QString, Question>; // they may outlast static objects
    static qsizetype most = 100;
    Question question;
    {
        const std::lock_guard lock(mutex);
        if (questions.size() > most) {
            questions.removeIf([](const auto& entry) { return entry.value().isOver(); });
            // With 101 questions of which 30 are still open or fresh, the next sweep comes above
            // 160, so sweeps stay rare even where many drives are silent.
            most = 2 * questions.size() + 100;
        }
        Question& last = questions[path];
        // Until the last one is answered nobody asks again, nor just after that: each takes a thread.
        if (!last.answer.valid() || last.isOver()) {
            std::promise<void> answer;
            last = {answer.get_future().share(), Clock::now()};
            inThreadOfItsOwn([path = QFile::encodeName(path), answer = std::move(answer)]() mutable {
                struct statvfs drive; // nothing else is asked of the drive itself, each time
                (void)::statvfs(path.constData(), &drive);
                // Set whatever statvfs returned: a path that doesn't exist has answered too.
                answer.set_value();
            });
        }
        // A copy, since the wait is outside the lock, where another thread's insertion may move
        // the entry.
        question = last;
    }
    // Patience counts from the asking, not from this call: for a question 10 seconds old and still
    // open, 3 seconds leave -7, which ends the wait at once.
    return question.answer.wait_for(question.asked + patience - Clock::now()) == std::future_status::ready;
}

void mustAnswer(const QString& path) {
    if (!driveAnswers(path, untilDisksSpin)) throw Files::Error(path, systemError(ETIMEDOUT));
}

bool hasFile(const QString& path) {
    struct stat info {};
    if (::stat(QFile::encodeName(path).constData(), &info) == 0) return true;
    if (errno == ENOENT || errno == ENOTDIR) return false;
    throw Files::Error(path, systemError());
}

bool awaitsDrive(const QString& path, const QString& table) {
    static std::mutex mutex;
    static auto& drives = *new QSet<QString>;
    struct statx status;
    if (::statx(AT_FDCWD, QFile::encodeName(path).constData(), 0, STATX_TYPE, &status) != 0) return false;
    if (!S_ISDIR(status.stx_mode)) return false;
    const std::lock_guard lock(mutex);
    if (status.stx_attributes & STATX_ATTR_MOUNT_ROOT) {
        drives += path;
        return false;
    }
    // It was a mount root at an earlier call and isn't now. Paths are compared as they were given.
    if (drives.contains(path)) return true;
    const std::unique_ptr<FILE, decltype(&endmntent)> entries(setmntent(QFile::encodeName(table).constData(), "r"),
                                                              &endmntent);
    const QByteArray place = QFile::encodeName(QFileInfo(path).canonicalFilePath());
    mntent entry;
    char buffer[4096];
    while (entries && getmntent_r(entries.get(), &entry, buffer, sizeof buffer))
        if (place == entry.mnt_dir) return true;
    return false;
}

bool isThere(const QString& path, std::chrono::seconds patience) {
    return driveAnswers(path, patience) && QFileInfo::exists(path) && !awaitsDrive(path);
}

} // namespace Platform
