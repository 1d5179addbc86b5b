#pragma once
#include "Platform/UI/View.h"
#include "VexoKit/Suite/VexoSuiteCommandKind.h"
#include "VexoKit/Texts/VexoLanguage.h"

// Which of the memory tool, the process manager and the system monitor this host has.
struct SuiteTools {
    QList<VexoSuiteApp> installed, present; // present: installed, or there as a command-line tool
    bool operator==(const SuiteTools&) const = default;
};
// They are looked for in the background when the view appears, and again whenever `news` changes.
UI::View withSuiteTools(const QString& news, std::function<UI::View(const SuiteTools&)> build);

using VexoSuiteFeedback = std::function<void(const QString&)>;

// Sends a command to its application in the way that its kind asks for, and tells in a line what came of it.
struct SuiteCommand {
    VexoSuiteCommandKind kind;
    VexoSuiteApp from;
    VexoLanguage language;
    QString confirmation;
    VexoSuiteFeedback onFeedback;
};
QCoro::Task<> fire(SuiteCommand command);
