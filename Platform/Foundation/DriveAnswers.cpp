#include "Platform/Foundation/DriveAnswers.h"
#include <QFile>
#include <QHash>
#include <future>
#include <sys/statvfs.h>
#include <thread>

namespace Platform {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

bool driveAnswers(const QString& folder, std::chrono::seconds patience) {
    struct Question {
        std::shared_future<void> answer;
        Clock::time_point asked;
    };
    static std::mutex mutex;
    static auto& questions = *new QHash<QString, Question>; // they may outlast static objects
    Question question;
    {
        const std::lock_guard lock(mutex);
        Question& last = questions[folder];
        // Until the last one is answered nobody asks again: each takes a thread.
        if (!last.answer.valid() || last.answer.wait_for(0s) == std::future_status::ready) {
            std::promise<void> answer;
            last = {answer.get_future().share(), Clock::now()};
            std::thread([path = QFile::encodeName(folder), answer = std::move(answer)]() mutable {
                struct statvfs drive; // nothing else is asked of the drive itself, each time
                (void)::statvfs(path.constData(), &drive);
                answer.set_value();
            }).detach();
        }
        question = last;
    }
    return question.answer.wait_until(question.asked + patience) == std::future_status::ready;
}

} // namespace Platform
