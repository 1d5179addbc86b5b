#pragma once
#include "Platform/UI/Controls/ButtonStyle.h"
#include <QKeySequence>

namespace UI {

struct ButtonOptions {
    Role role = Role::Normal;
    QKeySequence shortcut =
        {};            // anywhere in its window: Qt::Key_Return for the default action, Qt::Key_Escape to cancel
    QString name = {}; // for screen readers, where the label has no text
    bool focusable = true;
};

View Button(const View& label, std::function<void()> action, const ButtonOptions& options = {});
View Button(const QString& title, std::function<void()> action, const ButtonOptions& options = {});
View Button(const QString& title, const QString& symbol, std::function<void()> action,
            const ButtonOptions& options = {});

} // namespace UI
