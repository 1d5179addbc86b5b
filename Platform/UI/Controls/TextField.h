#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/View.h"

namespace UI {

// For the fields inside a view: view.with(TextFieldStyle::Plain)
enum class TextFieldStyle { Bordered, Plain };

struct TextFieldOptions {
    Action onSubmit = {}; // Return; in a text of several lines Ctrl+Return
    bool masked = false;  // for secrets
    QString name = {};    // for screen readers, where the placeholder doesn't say it
};

// As wide as the room it is offered. `placeholder` stands there while it is empty.
View TextField(const QString& placeholder, const Binding<QString>& text, const TextFieldOptions& options = {});

// A text of several lines that grows with its content, from so many lines to so many, and scrolls from there.
struct Lines {
    int least = 2, most = 5;
};
View TextArea(const QString& placeholder, const Binding<QString>& text, const Lines& lines,
              const TextFieldOptions& options = {});

} // namespace UI
