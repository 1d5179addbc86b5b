#pragma once
#include "Platform/Desktop/Desktop.h"
#include <QCoroTimer>
#include <QUrl>

// A desktop whose user answers as a test has written down, in order. Once the answers are used up, every question is
// answered by its cancelling button and every panel is dismissed.
class ScriptedDesktop : public Platform::Desktop {
public:
    // The titles of the buttons to press. With an empty one, nobody answers while the question stands.
    QStringList buttons;
    QString fieldText;                       // typed into every field
    std::optional<QString> confirmationText; // into a second one, where that differs
    bool suppresses = false;                 // ticks every "Remember my choice"
    std::function<void()> whileAsking;       // what happens while a question stands
    QList<QStringList> choices;              // of files
    QStringList targets;
    QStringList unhandledSchemes;      // no program is registered for them

    QList<Platform::Alert> alerts; // what was asked
    QString clipboard;
    int clipboardChanges = 0;
    bool clipboardConcealed = false;
    bool active = true;
    bool seen = true;
    bool hiDPI = false;
    QList<QUrl> opened;
    QStringList revealed, notifications;

    QCoro::Task<Platform::AlertAnswer> ask(Platform::Alert alert) override {
        alerts.append(alert);
        if (whileAsking) whileAsking();
        const bool scripted = !buttons.isEmpty();
        const QString title = scripted ? buttons.takeFirst() : QString();
        while (scripted && title.isEmpty() && alert.stands()) co_await QCoro::sleepFor(std::chrono::milliseconds(10));
        const bool isCancelled = title.isEmpty();
        for (int i = 0; i < alert.buttons.size(); ++i)
            if (isCancelled ? alert.buttons[i].cancels || alert.buttons.size() == 1 : alert.buttons[i].title == title)
                co_return Platform::AlertAnswer{i, suppresses, fieldText, confirmationText.value_or(fieldText)};
        qFatal("\"%s\" has no button \"%s\"", qPrintable(alert.message), qPrintable(title));
    }
    bool isSeen() const override { return seen; }
    QCoro::Task<QStringList> chooseFiles(Platform::OpenPanel) override {
        co_return choices.isEmpty() ? QStringList() : choices.takeFirst();
    }
    QCoro::Task<std::optional<QString>> chooseTarget(Platform::SavePanel) override {
        if (targets.isEmpty()) co_return std::nullopt;
        co_return targets.takeFirst();
    }

    QString clipboardText() const override { return clipboard; }
    int clipboardChangeCount() const override { return clipboardChanges; }
    bool clipboardIsConcealed() const override { return clipboardConcealed; }
    void setClipboardText(const QString& text, bool concealed) override {
        clipboard = text;
        clipboardConcealed = concealed;
        ++clipboardChanges;
    }

    bool isHiDPI() const override { return hiDPI; }
    bool isActive() const override { return active; }
    void activate() override { active = true; }
    bool open(const QUrl& url) override {
        if (unhandledSchemes.contains(url.scheme())) return false;
        opened.append(url);
        return true;
    }
    void reveal(const QString& path) override { revealed.append(path); }
    void notify(const QString& title, const QString& text) override { notifications.append(title + u'\n' + text); }
};
