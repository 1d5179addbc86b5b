#pragma once
#include <QCoroTask>
#include <QList>
#include <QPointer>
#include <QString>
#include <QStringList>
#include <QUrl>
#include <functional>
#include <optional>

namespace Platform {

// A question with buttons. Escape chooses the button marked `cancels`, Return the one marked `isDefault`, or the first.
struct Alert {
    enum class Style { informational, warning, critical };
    struct Button {
        QString title;
        bool cancels = false;
        bool isDefault = false;
        bool destructive = false;
    };
    struct Field {
        QString text;
        QString placeholder;
        bool masked = false;
        std::optional<QString> confirmation; // the placeholder of a second field, for typing it once more
    };

    QString message;
    QString information;
    Style style = Style::informational;
    QList<Button> buttons;
    std::optional<QString> suppression; // the text of a box such as "Remember my choice"
    std::optional<Field> field;
    bool isForAllWindows = false; // else the others go on being used while it stands over one
    QPointer<QObject> window;     // over which it stands; else the one in front
    // It closes by itself, as if dismissed, when this is no longer so. It may read any Published value.
    std::function<bool()> stands;
};

struct AlertAnswer {
    int button = 0; // its place in the list
    bool suppressed = false;
    QString text, confirmation;
};

struct OpenPanel {
    QString title;
    QString prompt;         // the confirming button
    QStringList extensions; // without a dot; none: every file
    bool files = true;
    bool folders = false;
    bool multiple = false;
    QString folder; // where it opens
};

struct SavePanel {
    QString title;
    QString name; // the proposed file name
    QStringList extensions;
    QString folder;
};

// What the program asks of the user's desktop. Nothing here waits in a nested event loop: questions are awaited, and
// what was true before one may no longer be true after it.
class Desktop {
public:
    virtual ~Desktop() = default;

    virtual QCoro::Task<AlertAnswer> ask(Alert alert) = 0;
    virtual bool isSeen() const { return true; } // false without a display: every question is dismissed
    virtual QCoro::Task<QStringList> chooseFiles(OpenPanel panel) = 0; // empty when dismissed
    virtual QCoro::Task<std::optional<QString>> chooseTarget(SavePanel panel) = 0;

    virtual QString clipboardText() const = 0;
    virtual int clipboardChangeCount() const = 0; // grows with every change, whoever made it
    // Marked as a secret, as short-lived or as made by a program: not for anyone's collection.
    virtual bool clipboardIsConcealed() const = 0;
    // A concealed text is marked so that clipboard histories leave it out.
    virtual void setClipboardText(const QString& text, bool concealed = false) = 0;

    virtual bool isHiDPI() const = 0;  // the screen in use shows several pixels for one of a window's
    virtual bool isActive() const = 0; // one of the program's windows has the focus
    virtual void activate() = 0;
    virtual bool open(const QUrl& url) = 0;       // in the program that the user chose for it; false when there is none
    virtual void reveal(const QString& path) = 0; // in the file manager, selected where it lies
    virtual void notify(const QString& title, const QString& text) = 0;
};

} // namespace Platform
