#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/Foundation/Published.h"
#include "VexoVM/Controller/Shared/Asker.h"
#include <QTimer>
#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>

class VMStudioViewModel;

// How long a link's question stands. Whoever clicked it sits there; a script would wait all night, and leave the
// question behind.
class Patience {
public:
    explicit Patience(const std::stop_token& left = {}) // whoever follows the link has given up
        : m_leaves(left, [isLasting = m_isLasting] { *isLasting = false; }) {
        m_timer.setSingleShot(true);
        m_timer.callOnTimeout([isLasting = m_isLasting] { *isLasting = false; });
        m_timer.start(std::chrono::minutes(2));
    }
    bool isOver() const { return !**m_isLasting; }
    std::function<bool()> lasts() const {
        return [isLasting = m_isLasting] { return **isLasting; };
    }

private:
    const std::shared_ptr<Platform::Published<bool>> m_isLasting = std::make_shared<Platform::Published<bool>>(true);
    const std::stop_callback<std::function<void()>> m_leaves;
    QTimer m_timer;
};

QString linkAsks(); // a part of its question

// The action or, by default, "Cancel".
Platform::Alert confirmation(const QString& question, const QString& consequence, const QString& action);

// For what no --yes says, as a password, or what a person would be asked as well: whoever clicked a link can answer.
QCoro::Task<Platform::AlertAnswer> askWhoClicked(VMStudioViewModel& studio, Platform::Alert question,
                                                 QuestionAbout about);
