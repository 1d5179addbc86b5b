#pragma once
#include "VexoVM/Console/VMConsole.h"
#include <QPlainTextEdit>

// A machine's serial text, which may grow by thousands of lines a second: only what is new is laid out, and what a
// person has selected or scrolled to stays where it is.
class SerialLogView : public QPlainTextEdit {
public:
    explicit SerialLogView(VMConsoleSessionState& session);

    void show(const QString& text);

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    QString m_text; // as shown
    std::unique_ptr<Platform::Observation> m_log;
};
