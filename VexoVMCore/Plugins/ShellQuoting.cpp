/*
 * Walks a shell script once, from left to right, and gives a quoting for each of its characters.
 * step() takes one character and keeps a stack of what is open, while passUntil() marks whole
 * stretches: the inside of single quotes and the lines of here-documents. A here-document is only
 * noted where it is announced, and read when that line ends.
 */
#include "VexoVMCore/Plugins/ShellQuoting.h"
#include <QRegularExpression>

namespace {

class QuotingScanner {
public:
    // Every character begins as the enumerator that is zero, expands, so the scan marks only the
    // exceptions.
    explicit QuotingScanner(const QString& script) : m_script(script), m_quoting(script.size()) {}

    QList<ShellQuoting> scan() {
        while (m_next < m_script.size()) step();
        return m_quoting;
    }

private:
    struct HereDocument {
        QString endWord;
        bool isQuoted, losesTabs;
    };

    // A comment is skipped up to its newline, not past it, because that newline still has to start
    // the here-documents announced before it.
    void step() {
        const qsizetype at = m_next++;
        const QChar c = m_script[at];
        // Closing is tried before opening, as a double quote or a backtick can do either. In
        // "$(echo "a")" the stack grows from " to ") to ")" and shrinks the same way.
        if (c == u'\\')
            ++m_next;
        else if (m_open.endsWith(c))
            m_open.chop(1);
        else if (c == u'`' || c == u'"')
            m_open += c;
        else if (c == u'(' && (!m_open.endsWith(u'"') || m_script[at - 1] == u'$'))
            m_open += u')';
        else if (m_open.endsWith(u'"'))
            return;
        else if (c == u'\'')
            passUntil(u'\'', ShellQuoting::singleQuotes);
        else if (c == u'#' && (at == 0 || QStringView(u" \t\n;&|(").contains(m_script[at - 1])))
            m_next = positionOf(u'\n');
        else if (c == u'<' && !m_open.endsWith(u"))")) // where it would be arithmetic
            noteHereDocument(at);
        else if (c == u'\n')
            for (const HereDocument& document : std::exchange(m_announced, {})) pass(document);
    }

    qsizetype positionOf(QChar c) const {
        const qsizetype found = m_script.indexOf(c, m_next);
        return found < 0 ? m_script.size() : found;
    }

    QStringView passUntil(QChar last, ShellQuoting quoting) {
        const qsizetype start = m_next, end = positionOf(last);
        std::fill(m_quoting.begin() + start, m_quoting.begin() + end, quoting);
        // Without a closing character this is one past the script's size, which the loops take as
        // the end.
        m_next = end + 1;
        return QStringView(m_script).sliced(start, end - start);
    }

    void noteHereDocument(qsizetype at) {
        static const QRegularExpression start(QStringLiteral(R"(\G<<(-?)[ \t]*((?:'[^']*'|"[^"]*"|[^\s;&|<>()'"])+))")),
            quotes(QStringLiteral(R"(['"\\])"));
        const QRegularExpressionMatch match = start.match(m_script, at);
        if (!match.hasMatch()) return;
        QString word = match.captured(2);
        // Asked before remove() strips the quotes: <<-'END' gives the end word END, quoted, losing
        // tabs.
        const bool isQuoted = word.contains(quotes);
        m_announced.append({word.remove(quotes), isQuoted, match.capturedLength(1) > 0});
        m_next = match.capturedEnd();
    }

    void pass(const HereDocument& document) {
        while (m_next < m_script.size()) {
            QStringView line = passUntil(u'\n', document.isQuoted ? ShellQuoting::verbatim : ShellQuoting::expands);
            while (document.losesTabs && line.startsWith(u'\t')) line = line.sliced(1);
            if (line == document.endWord) return;
        }
    }

    const QString& m_script;
    QList<ShellQuoting> m_quoting;
    qsizetype m_next = 0;
    QString m_open;                  // the characters that will close what is open, the innermost last
    QList<HereDocument> m_announced; // they begin on the next line
};

} // namespace

QList<ShellQuoting> shellQuotingOf(const QString& script) { return QuotingScanner(script).scan(); }
