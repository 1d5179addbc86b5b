#pragma once
#include "Platform/Foundation/Published.h"
#include <QTimer>
#include <QUuid>
#include <chrono>
#include <optional>

// A line of what the studio tells a person. Whoever adds it keeps its number: nothing is found by its words.
struct VMNews {
    enum Kind { work, remark, success, notice, problem }; // the last two stay until they are closed
    struct Action {
        QString title;
        std::function<void()> run;
    };

    Kind kind = remark;
    QString text = {};
    QUuid machine = {};               // it goes with the machine
    QString topic = {};               // given: each machine has one line on it, which the next text changes in place
    std::function<bool()> holds = {}; // given: it goes when this is no longer so; may read any Published value
    std::optional<int> percent = {};
    std::optional<Action> action = {};
    bool waitsForGuest = false;  // work that only a guest can begin, and perhaps never does
    bool isAnswerAtOnce = false; // to a click: the next one takes its place
    int times = 1;               // how often it was told
    quint64 id = 0;
    std::chrono::steady_clock::time_point toldAt = {};
};

// What a person is told, in one list. Remarks and successes fade once they were seen, work goes when it is over, and
// notices and problems stay until they are closed or no longer hold.
class VMStudioNews {
public:
    explicit VMStudioNews(std::function<bool()> isSeen);

    const QList<VMNews>& all() const { return *m_all; } // the newest last
    QList<VMNews> latest() const;                       // what a window has room for, the latest problem included
    quint64 add(VMNews news);
    void change(quint64 id, const std::function<void(VMNews&)>& edit);
    void close(quint64 id);
    void closeIf(const std::function<bool(const VMNews&)>& isOver);
    int timesTold(const QUuid& machine, const QString& topic) const; // in the line that the next text on it changes
    // Worth a notification: not while the same goes on and on, without a minute's pause.
    bool isNew(const VMNews& news) const;

    std::chrono::milliseconds successStays = std::chrono::seconds(8); // before somebody's eyes: it covers what is below

private:
    void look();

    const std::function<bool()> m_isSeen;
    quint64 m_lastID = 0;
    Platform::Published<QList<VMNews>> m_all;
    QHash<quint64, int> m_looks; // how often those that fade were seen
    QTimer m_nextLook;
    Platform::Observation m_truth{[this] { closeIf([](const VMNews& news) { return news.holds && !news.holds(); }); }};
};
