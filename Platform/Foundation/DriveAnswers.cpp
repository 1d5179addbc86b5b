#include "Platform/Foundation/DriveAnswers.h"
#include <QFileInfo>
#include <QHash>
#include <future>
#include <sys/statvfs.h>
#include <thread>

namespace Platform {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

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
            most = 2 * questions.size() + 100;
        }
        Question& last = questions[path];
        // Until the last one is answered nobody asks again, nor just after that: each takes a thread.
        if (!last.answer.valid() || last.isOver()) {
            std::promise<void> answer;
            last = {answer.get_future().share(), Clock::now()};
            std::thread([path = QFile::encodeName(path), answer = std::move(answer)]() mutable {
                struct statvfs drive; // nothing else is asked of the drive itself, each time
                (void)::statvfs(path.constData(), &drive);
                answer.set_value();
            }).detach();
        }
        question = last;
    }
    return question.answer.wait_until(question.asked + patience) == std::future_status::ready;
}

bool isThere(const QString& path) { return driveAnswers(path, untilDisksSpin) && QFileInfo::exists(path); }

} // namespace Platform
