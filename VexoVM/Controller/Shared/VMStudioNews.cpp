#include "VexoVM/Controller/Shared/VMStudioNews.h"
#include <QTimer>

quint64 VMStudioNews::add(VMNews news) {
    const quint64 id = news.id = ++m_lastID;
    const bool fades = news.kind == VMNews::remark || news.kind == VMNews::success;
    m_all.change([&](QList<VMNews>& all) {
        // A script that is refused 25 times says one thing. Each work is one of its own, whatever it is called.
        if (news.kind != VMNews::work)
            all.removeIf([&](const VMNews& before) {
                const bool isSame =
                    std::tie(before.kind, before.machine, before.text) == std::tie(news.kind, news.machine, news.text);
                if (isSame) news.isAnswerAtOnce &= before.isAnswerAtOnce;
                return isSame;
            });
        all.append(std::move(news));
    });
    if (fades) fadeLater(id);
    return id;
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

void VMStudioNews::fadeLater(quint64 id) {
    QTimer::singleShot(successStays, &m_timers, [this, id] {
        const bool isThere = std::ranges::find(*m_all, id, &VMNews::id) != m_all->end();
        if (isThere) m_isSeen() ? close(id) : fadeLater(id);
    });
}
