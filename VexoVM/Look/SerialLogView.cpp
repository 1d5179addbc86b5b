#include "VexoVM/Look/SerialLogView.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/MarkedText.h"
#include "Platform/UI/SuitedFont.h"
#include "VexoKit/Look/VexoGlassTokens.h"
#include "VexoKit/Texts/VexoText.h"
#include <QContextMenuEvent>
#include <QGuiApplication>
#include <QMenu>
#include <QPainter>
#include <QRegularExpression>
#include <QScrollBar>
#include <QTextBlock>

static const QColor logGround("#02040A");
static const UI::Font logFont{.size = 11, .monospaced = true};

SerialLogView::SerialLogView() : m_font([this] { setFont(logFont.resolved()); }) {
    setReadOnly(true);
    setAccessibleName(vexoText("Serial Log", "Seri Günlük"));
    setUndoRedoEnabled(false);
    setFrameShape(QFrame::NoFrame);
    setWordWrapMode(QTextOption::WrapAnywhere);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setLayoutDirection(Qt::LeftToRight);
    verticalScrollBar()->setStyleSheet(QStringLiteral(
        "QScrollBar { width: 10px; background: #02040A; }" // nothing is painted below it
        "QScrollBar::handle { background: rgba(255, 255, 255, 70); border-radius: 3px; margin: 2px; min-height: 24px; }"
        "QScrollBar::handle:hover { background: rgba(255, 255, 255, 120); }"
        "QScrollBar::add-line, QScrollBar::sub-line { height: 0; }"
        "QScrollBar::add-page, QScrollBar::sub-page { background: transparent; }"));
    QScrollBar* bar = verticalScrollBar();
    connect(bar, &QScrollBar::valueChanged, this, [this, bar](int value) { m_isAtEnd = value == bar->maximum(); });
    connect(bar, &QScrollBar::rangeChanged, this, [this, bar](int, int maximum) {
        if (m_isAtEnd && !isBeingSelected()) bar->setValue(maximum);
    });
    document()->setDocumentMargin(9);
    setAttribute(Qt::WA_OpaquePaintEvent);
    QPalette colors = palette();
    colors.setColor(QPalette::Base, logGround);
    colors.setColor(QPalette::Text, QColor("#C8F5E0"));
    setPalette(colors);
}

SerialLogView::SerialLogView(std::function<QString()> log, std::function<QString()> placeholder) : SerialLogView() {
    m_log = std::make_unique<Platform::Observation>([this, log, placeholder] {
        m_placeholder = UI::MarkedText::read(placeholder()).text;
        viewport()->update();
        show(log());
    });
}

// How much of the old text's start is gone from the new one, which goes on from there. A guest may write what nearly
// repeats itself, so no character is compared anew for each place where the new text might begin.
static qsizetype lostBefore(QStringView old, const QString& text) {
    if (text.startsWith(old)) return 0;
    const QStringView start = QStringView(text).left(old.size());
    std::vector<int> overlaps(size_t(start.size()) + 1); // of the start's beginnings with their own ends
    const auto extend = [&](int overlap, QChar next) {
        while (overlap > 0 && (overlap == start.size() || start[overlap] != next)) overlap = overlaps[size_t(overlap)];
        return !start.isEmpty() && start[overlap] == next ? overlap + 1 : 0;
    };
    for (int i = 1; i < start.size(); ++i) overlaps[size_t(i) + 1] = extend(overlaps[size_t(i)], start[i]);
    int overlap = 0;
    for (const QChar character : old) overlap = extend(overlap, character);
    return old.size() - overlap;
}

// What a terminal would obey and a text can't show: a backspace takes its character along, a return to the start of
// a line begins a new one, and the rest goes.
static QString withoutControls(const QString& text) {
    const auto isControl = [](QChar c) {
        return (c < u' ' && c != u'\n' && c != u'\t') || (c >= u'\x7f' && c < u'\xa0');
    };
    if (std::none_of(text.begin(), text.end(), isControl)) return text;
    static const QRegularExpression sequence(QStringLiteral(R"(\x1b(?:\[[0-?]*[ -/]*[@-~]|[ -/]*[0-~]))"));
    const QString withoutSequences = QString(text).remove(sequence);
    QString plain;
    bool hasReturned = false;
    for (const QChar c : withoutSequences) {
        const bool isInLine = !plain.isEmpty() && plain.back() != u'\n';
        if (c == u'\r') hasReturned = true;
        if (c == u'\b' && isInLine) plain.chop(plain.back().isLowSurrogate() ? 2 : 1);
        if (isControl(c)) continue;
        if (std::exchange(hasReturned, false) && isInLine && c != u'\n') plain += u'\n';
        plain += c;
    }
    return plain;
}

// Programs that draw a whole screen leave empty lines below what they say: who follows the end would see only those.
QString SerialLogView::readable(const QString& log) {
    QString text = withoutControls(log);
    const auto last = std::find_if_not(text.rbegin(), text.rend(), [](QChar c) { return c.isSpace(); });
    if (const qsizetype end = text.indexOf(u'\n', text.rend() - last); end >= 0) text.truncate(end);
    return text;
}

void SerialLogView::show(const QString& latest) {
    const QString text = readable(latest);
    if (text == m_text) return;
    // A guest takes back what stands in the last line: programs that count do, with backspaces.
    const qsizetype firm = m_text.lastIndexOf(u'\n') + 1;
    const qsizetype lost = lostBefore(QStringView(m_text).left(firm > 0 ? firm : m_text.size()), text);
    const auto beyond = std::max<qsizetype>(0, firm - lost);
    const auto old = m_text.cbegin() + lost + beyond;
    const qsizetype same =
        beyond + (std::mismatch(old, m_text.cend(), text.cbegin() + beyond, text.cend()).first - old);
    QScrollBar* bar = verticalScrollBar();
    const int top = bar->value();
    const bool wasAtEnd = m_isAtEnd;
    int lostLines = 0;
    QTextCursor edit(document());
    if (lost > 0) {
        int end = int(lost);
        for (m_start += lost; !m_breaks.empty() && m_breaks.front() <= m_start; m_breaks.pop_front()) ++end;
        edit.setPosition(end, QTextCursor::KeepAnchor);
        lostLines = edit.block().firstLineNumber();
        edit.removeSelectedText();
    }
    takeBack(text, same, edit);
    edit.movePosition(QTextCursor::End);
    QTextCursor selection = textCursor();
    const int anchor = selection.anchor(), position = selection.position();
    edit.insertText(broken(text, same));
    if (textCursor().anchor() != anchor || textCursor().position() != position) { // what is new isn't part of it
        selection.setPosition(anchor);
        selection.setPosition(position, QTextCursor::KeepAnchor);
        setTextCursor(selection);
    }
    // A paragraph counts as one line until it is laid out, so the scroll bar would end before a wrapped text does.
    double height = 0;
    for (QTextBlock block = document()->lastBlock(); block.isValid() && height <= viewport()->height();
         block = block.previous())
        height += blockBoundingRect(block).height();
    Q_EMIT document()->documentLayout()->documentSizeChanged(document()->documentLayout()->documentSize());
    bar->setValue(wasAtEnd && !isBeingSelected() ? bar->maximum() : top - lostLines);
    m_isAtEnd = wasAtEnd || bar->value() == bar->maximum();
    m_text = text;
}

// Text that ran on couldn't be selected. It does again once the person turns to something else.
bool SerialLogView::isBeingSelected() const {
    return hasFocus() && (textCursor().hasSelection() || QGuiApplication::mouseButtons().testFlag(Qt::LeftButton));
}

// All that stands beyond the text's first characters.
void SerialLogView::takeBack(const QString& text, qsizetype from, QTextCursor& edit) {
    while (!m_breaks.empty() && m_breaks.back() >= m_start + from) m_breaks.pop_back();
    edit.setPosition(int(from + qsizetype(m_breaks.size())));
    edit.movePosition(QTextCursor::End, QTextCursor::KeepAnchor);
    edit.removeSelectedText();
    const qsizetype lineStart = from > 0 ? text.lastIndexOf(u'\n', from - 1) + 1 : 0;
    m_lineLength = int(from - std::max(lineStart, m_breaks.empty() ? 0 : m_breaks.back() - m_start));
}

QString SerialLogView::broken(const QString& text, qsizetype from) {
    QString result;
    result.reserve(text.size() - from + 64);
    for (qsizetype at = from; at < text.size(); ++at) {
        const QChar character = text[at];
        if (character == u'\n') {
            m_lineLength = 0;
        } else if (++m_lineLength > longestLine && !character.isLowSurrogate()) {
            result += u'\n';
            m_breaks.push_back(m_start + at);
            m_lineLength = 1;
        }
        result += character;
    }
    return result;
}

void SerialLogView::paintEvent(QPaintEvent* event) {
    QPlainTextEdit::paintEvent(event);
    if (!document()->isEmpty()) return;
    QPainter painter(viewport());
    painter.setFont(UI::suited(logFont, m_placeholder).resolved());
    painter.setPen(VexoGlassTokens::textSecondary);
    painter.setLayoutDirection(m_placeholder.isRightToLeft() ? Qt::RightToLeft : Qt::LeftToRight);
    const int margin = int(document()->documentMargin());
    painter.drawText(viewport()->rect().adjusted(margin, margin, -margin, -margin), Qt::TextWordWrap, m_placeholder);
}

void SerialLogView::contextMenuEvent(QContextMenuEvent* event) {
    QMenu* menu = createStandardContextMenu();
    menu->setStyle(UI::MenuStyle::shared());
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->popup(event->globalPos());
}

UI::View SerialLogWell(std::function<QString()> log, std::function<QString()> placeholder) {
    const auto make = [=] {
        auto* view = new SerialLogView(log, placeholder);
        // The window paints it in its turn, so that news stand above it.
        view->setAttribute(Qt::WA_OpaquePaintEvent, false);
        view->viewport()->setAutoFillBackground(false);
        return view;
    };
    return UI::Embedded(make).padding(4).background(
        UI::Rounded(10).fill(logGround).border(VexoGlassTokens::borderSubtle, 1));
}
