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

View Button(const View& label, Action action, const ButtonOptions& options = {});
View Button(const QString& title, Action action, const ButtonOptions& options = {});
View Button(const QString& title, const QString& symbol, Action action, const ButtonOptions& options = {});

} // namespace UI
