/*
 * Turns what a guest writes to its serial console into words for a screen reader. An observation
 * takes in each change of the log, a timer gathers changes for 600 ms, and the readable rest is
 * published in `latest`, which the component sets beside the field.
 */
#include "VexoVM/Look/HeardSerialField.h"
#include "VexoKit/Look/VexoHeard.h"
#include "VexoVM/Look/SerialLogView.h"
#include <QAccessible>
#include <QTimer>

using namespace UI;

namespace {

class SerialVoice {
public:
    Published<QString> latest;
    Published<bool> isFocused;

    SerialVoice() {
        m_pause.setSingleShot(true);
        m_pause.callOnTimeout([this] { say(); });
    }
    void begin(const std::function<QString()>& log, bool takesFocus) {
        // The body runs again when a published value changes; starting anew would reset the focus.
        if (m_log) return;
        isFocused = takesFocus;
        m_log = std::make_unique<Platform::Observation>([this, log] {
            m_now = log();
            // What the log holds at first counts as said.
            if (!m_said) m_said = m_now;
            if (!m_pause.isActive()) m_pause.start(600); // a guest may write without end
        });
    }

private:
    void say() {
        constexpr int most = 5; // lines
        const QString text = m_now.startsWith(*m_said) ? m_now.mid(m_said->size()) : m_now;
        // Moves on even when nothing is spoken, so output that came without focus isn't read out
        // later.
        m_said = m_now;
        if (!QAccessible::isActive() || !*isFocused) return;
        const QStringList lines = SerialLogView::readable(text).split(u'\n', Qt::SkipEmptyParts);
        if (lines.isEmpty()) return;
        // Of 8 new lines, mid(3) leaves the last five.
        QString words = lines.mid(std::max<qsizetype>(0, lines.size() - most)).join(u'\n');
        if (words == *latest) words += u' '; // the same answer to the same command is news, too
        latest = words;
    }
    QString m_now;
    std::optional<QString> m_said;
    QTimer m_pause;
    std::unique_ptr<Platform::Observation> m_log;
};

} // namespace

View HeardSerialField(std::function<QString()> log, const View& field, bool takesFocus) {
    return Component([log = std::move(log), field, takesFocus](SerialVoice& voice) {
        voice.begin(log, takesFocus);
        return heardBeside(field.focus(voice.isFocused), *voice.latest);
    });
}
