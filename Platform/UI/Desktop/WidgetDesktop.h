#pragma once
#include "Platform/Desktop/Desktop.h"
#include "Platform/Foundation/Published.h"
#include <QDir>
#include <QTranslator>

class QFileDialog;

namespace UI {

// What a question comes to when it is closed without an answer.
Platform::AlertAnswer dismissed(const Platform::Alert& alert);

// The real desktop, around the program's windows.
class WidgetDesktop : public QObject, public Platform::Desktop {
public:
    WidgetDesktop();

    QCoro::Task<Platform::AlertAnswer> ask(Platform::Alert alert) override;
    QCoro::Task<QStringList> chooseFiles(Platform::OpenPanel panel) override;
    QCoro::Task<std::optional<QString>> chooseTarget(Platform::SavePanel panel) override;

    QString clipboardText() const override;
    int clipboardChangeCount() const override { return m_clipboardChanges; }
    bool clipboardIsConcealed() const override;
    void setClipboardText(const QString& text, bool concealed) override;

    bool isHiDPI() const override;
    bool isActive() const override;
    void activate() override;
    bool open(const QUrl& url) override;
    void reveal(const QString& path) override;
    void notify(const QString& title, const QString& text) override;

private:
    // The words in Qt's own file panels, text menus and names of keys. They follow the language at once, not in a later
    // turn: the views that are rebuilt for it ask for them.
    struct StandardTexts : Platform::Reader {
        StandardTexts() { follow(); }
        void sourceChanged() override { follow(); }
        void follow();
        QTranslator translator;
    };

    void openAtLastChoice(QFileDialog* dialog);

    int m_clipboardChanges = 0;
    QString m_lastFolder = QDir::homePath();
    StandardTexts m_standardTexts;
};

} // namespace UI
