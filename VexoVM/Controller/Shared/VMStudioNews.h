#pragma once
#include "Platform/Foundation/Published.h"
#include "Platform/Foundation/TaskOwner.h"
#include <QUuid>
#include <chrono>
#include <optional>

// A line of what the studio tells a person. Whoever adds it keeps its number: nothing is found by its words.
struct VMNews {
    enum Kind { work, remark, success, problem };
    struct Action {
        QString title;
        std::function<void()> run;
    };

    Kind kind = remark;
    QString text = {};
    QUuid machine = {};               // it goes with the machine
    std::function<bool()> holds = {}; // given: it goes when this is no longer so; may read any Published value
    std::optional<int> percent = {};
    std::optional<Action> action = {};
    bool isAnswerAtOnce = false; // to a click: the next one takes its place
    quint64 id = 0;
};

// What a person is told, in one list. Remarks and successes fade once they were seen, work goes when it is over, and
// problems stay until they are closed.
class VMStudioNews : public Platform::TaskOwner {
public:
    explicit VMStudioNews(std::function<bool()> isSeen) : m_isSeen(std::move(isSeen)) {}
    ~VMStudioNews() { endTasks(); }

    const QList<VMNews>& all() const { return *m_all; }                             // the newest last
    QList<VMNews> latest() const { return m_all->mid(qMax(m_all->size() - 3, 0)); } // what a window has room for
    quint64 add(VMNews news);
    void change(quint64 id, const std::function<void(VMNews&)>& edit);
    void close(quint64 id);
    void closeIf(const std::function<bool(const VMNews&)>& isOver);

    // Stands while this lives: for what an operation, or a condition, owns.
    class Line {
    public:
        Line() = default;
        Line(VMStudioNews& news, VMNews line) : m_news(&news), m_lives(news.lifetime()), m_id(news.add(line)) {}
        Line(Line&& other) noexcept { *this = std::move(other); }
        Line& operator=(Line&& other) noexcept {
            std::swap(m_news, other.m_news);
            std::swap(m_lives, other.m_lives);
            std::swap(m_id, other.m_id);
            return *this;
        }
        ~Line() {
            if (m_lives) m_news->close(m_id);
        }
        void change(const std::function<void(VMNews&)>& edit) const {
            if (m_lives) m_news->change(m_id, edit);
        }

    private:
        VMStudioNews* m_news = nullptr;
        Platform::Lifetime::Token m_lives;
        quint64 m_id = 0;
    };

    std::chrono::milliseconds successStays = std::chrono::seconds(8); // before somebody's eyes: it covers what is below

private:
    void fadeLater(quint64 id);

    const std::function<bool()> m_isSeen;
    quint64 m_lastID = 0;
    Platform::Published<QList<VMNews>> m_all;
    QObject m_timers;
    Platform::Observation m_truth{[this] { closeIf([](const VMNews& news) { return news.holds && !news.holds(); }); }};
};
