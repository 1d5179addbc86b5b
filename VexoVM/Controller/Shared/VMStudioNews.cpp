/*
 * Keeps the list of news, folding repeats of a subject into one line and letting remarks and
 * successes expire. add() starts a count of looks for those two kinds, and a timer raises the
 * counts only while the news can be seen. At the eighth look a line is closed.
 */
#include "VexoVM/Controller/Shared/VMStudioNews.h"

static constexpr int looksUntilRead = 8;

VMStudioNews::VMStudioNews(std::function<bool()> isSeen) : m_isSeen(std::move(isSeen)) {
    m_nextLook.callOnTimeout([this] { look(); });
}

using Subject = std::pair<QUuid, QString>;

// The same words are one line, whoever was told them. Each work is one of its own, whatever it is called.
static Subject subject(const VMNews& news) {
    // The ID makes each work distinct, so add() has to assign one before it compares subjects.
    if (news.kind == VMNews::work) return {{}, QString::number(news.id)};
    return news.topic.isEmpty() ? Subject({}, news.text) : Subject(news.machine, news.topic);
}

QList<VMNews> VMStudioNews::latest() const {
    constexpr qsizetype room = 3;
    const QList<VMNews>& all = *m_all;
    QList<VMNews> shown = all.mid(qMax(all.size() - room, 0));
    const auto isProblem = [](const VMNews& news) { return news.kind == VMNews::problem; };
    if (std::ranges::any_of(shown, isProblem)) return shown;
    const auto latest = std::find_if(all.rbegin(), all.rend(), isProblem);
    // With a problem followed by works A, B and C, this shows the problem, B and C.
    if (latest != all.rend()) shown.first() = *latest; // three long works would hide it for hours
    return shown;
}

int VMStudioNews::timesTold(const QUuid& machine, const QString& topic) const {
    const auto before = std::ranges::find(*m_all, Subject(machine, topic), subject);
    return before == m_all->end() ? 0 : before->times;
}

bool VMStudioNews::isNew(const VMNews& news) const {
    const auto before = std::ranges::find(*m_all, subject(news), subject);
    return before == m_all->end() || std::chrono::steady_clock::now() - before->toldAt > std::chrono::minutes(1);
}

quint64 VMStudioNews::add(VMNews news) {
    constexpr qsizetype longest = 50;
    news.id = ++m_lastID;
    news.toldAt = std::chrono::steady_clock::now();
    // Decided before the list changes. A repeat within a minute keeps its place; a later one moves
    // to the end as if new.
    const bool staysInPlace = !isNew(news);
    m_all.change([&](QList<VMNews>& all) {
        if (const auto before = std::ranges::find(all, subject(news), subject); before != all.end()) {
            // The first ID stays, so that whoever holds it can still change or close the line.
            news.id = before->id;
            news.times += before->times;
            news.isAnswerAtOnce &= before->isAnswerAtOnce;
            if (!news.holds && news.text == before->text) news.holds = before->holds; // who told it first knows
            if (staysInPlace) return void(*before = news);
            all.erase(before);
        }
        all.append(news);
        // A topic has one line however much is told on it.
        const auto oldest = std::ranges::find_if(
            all, [](const VMNews& news) { return news.kind != VMNews::work && news.topic.isEmpty(); });
        // Works and topics are spared, so the list may grow beyond 50 when it holds little else.
        if (all.size() > longest && oldest != all.end()) all.erase(oldest);
    });
    // A repeat starts its looks afresh, and a remark that has become a problem no longer expires.
    m_looks.remove(news.id);
    if (news.kind == VMNews::remark || news.kind == VMNews::success) m_looks.insert(news.id, 0);
    if (!m_looks.isEmpty() && !m_nextLook.isActive()) m_nextLook.start(successStays / looksUntilRead);
    return news.id;
}

void VMStudioNews::change(quint64 id, const std::function<void(VMNews&)>& edit) {
    m_all.change([&](QList<VMNews>& all) {
        if (const auto news = std::ranges::find(all, id, &VMNews::id); news != all.end()) edit(*news);
    });
}

void VMStudioNews::close(quint64 id) {
    closeIf([id](const VMNews& news) { return news.id == id; });
}

void VMStudioNews::closeIf(const std::function<bool(const VMNews&)>& isOver) {
    QList<VMNews> left = *m_all;
    if (left.removeIf(isOver)) m_all = left;
}

// All are seen at once, so an older one never outlasts what came after it.
void VMStudioNews::look() {
    // Time out of sight doesn't count, so nothing expires unread while the window is hidden.
    if (!m_isSeen()) return;
    for (int& looks : m_looks) ++looks;
    // Lines without a count yield 0 here and stay. The counts are dropped only afterwards, as this
    // test needs them.
    closeIf([this](const VMNews& news) { return m_looks.value(news.id) >= looksUntilRead; });
    m_looks.removeIf([](const auto& looks) { return looks.value() >= looksUntilRead; });
    if (m_looks.isEmpty()) m_nextLook.stop();
}
