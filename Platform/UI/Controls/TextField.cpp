/*
 * Builds the editable text fields, of one line and of several, around Qt's own QLineEdit and
 * QPlainTextEdit. A node carries the placeholder, the binding and the options; its element makes
 * the Qt widget at the first update and dresses it again at each later one. What a person enters
 * goes from the widget's textChanged to the binding's setter, and after the next layout
 * showValue() compares the widget with the bound value and writes that value back if they differ.
 * While the code itself writes to a widget, signals are blocked or a flag is set, so that its own
 * writing isn't taken for an edit.
 */
#include "Platform/UI/Controls/TextField.h"
#include "Platform/Foundation/TaskOwner.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/Controls/MenuStyle.h"
#include "Platform/UI/Root.h"
#include "Platform/UI/SelfDescribing.h"
#include "Platform/UI/Shape.h"
#include "Platform/UI/SuitedFont.h"
#include <QContextMenuEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QTextLayout>
#include <cmath>

namespace UI {

struct FieldNode {
    QString placeholder;
    Binding<QString> text{QString(), {}};
    TextFieldOptions options;
};

// Only for key events, ShortcutOverride among them: the cast isn't checked. Key_Enter is the one
// on the number pad.
static bool isReturn(const QEvent* event) {
    const int key = static_cast<const QKeyEvent*>(event)->key();
    return key == Qt::Key_Return || key == Qt::Key_Enter;
}

template<class W> class Input : public W {
public:
    // Holds a lambda with the element's bare pointer, so left() empties it and each call tests it
    // first.
    std::function<void()> focusChanged;
    Action submit; // what Return does, alone or with Ctrl

protected:
    // Return is this field's, not the window's default button's.
    bool event(QEvent* event) override {
        // Qt asks with ShortcutOverride before it looks for a shortcut; once accepted, the key
        // arrives as an ordinary key press. Modifiers don't matter here, so a text area with a
        // submit action claims plain Return too, and then breaks the line with it.
        if (event->type() == QEvent::ShortcutOverride && submit && isReturn(event)) {
            event->accept();
            return true;
        }
        return W::event(event);
    }
    void focusInEvent(QFocusEvent* event) override {
        W::focusInEvent(event);
        if (focusChanged) focusChanged();
    }
    void focusOutEvent(QFocusEvent* event) override {
        W::focusOutEvent(event);
        if (focusChanged) focusChanged();
    }
    void contextMenuEvent(QContextMenuEvent* event) override {
        QMenu* menu = this->createStandardContextMenu();
        if (!menu) return;
        menu->setStyle(MenuStyle::shared());
        // popup() returns at once, so the menu has to delete itself; otherwise each right click
        // would leave one behind for as long as the field lives.
        menu->setAttribute(Qt::WA_DeleteOnClose);
        menu->popup(event->globalPos());
    }
};

// What one line and several have in common: their colours, and the frame around them.
template<class N> class FieldElement : public ElementOf<N> {
protected:
    virtual void showValue() = 0;
    // A setter that refuses the input changes nothing, so no update comes: the field goes back by itself.
    void afterEdit() {
        // If the setter took the edit, the texts are equal by then and showValue() does nothing.
        // The element may be gone before the call comes, hence the token.
        this->environment().root->afterLayout([this, alive = m_life.token()] {
            if (alive) showValue();
        });
    }
    // Where the caret belongs when the value replaces `shown`: before the same rest, if the value has that rest.
    int caretIn(const QString& shown, int caret) const {
        // With "1234" shown and the caret after the 1, the rest is "234"; a value of "1,234" ends
        // with it, so the caret goes to 5 - 3 = 2, still before the 2. A value of "99" doesn't,
        // and the caret stays at 1, never beyond the end. A caret at the end has an empty rest and
        // stays at the end.
        const QString& value = this->node().text.value;
        const QStringView rest = QStringView(shown).mid(caret);
        return int(value.endsWith(rest) ? value.size() - rest.size() : std::min<qsizetype>(caret, value.size()));
    }

    template<class W> void dress(W* input) {
        const auto& environment = this->environment();
        const QColor ink = environment.foreground.color();
        QPalette palette = input->palette();
        // Transparent, because paint() draws the background and the frame before the widget.
        palette.setColor(QPalette::Base, Qt::transparent);
        palette.setColor(QPalette::Text, ink);
        palette.setColor(QPalette::PlaceholderText, faded(ink, 0.62));
        palette.setColor(QPalette::Highlight, faded(environment.tint, 0.45));
        palette.setColor(QPalette::HighlightedText, Qt::white);
        // A new palette or font makes Qt send change events and, for the font, lay out the text
        // again, so each is set only when it differs.
        if (palette != input->palette()) input->setPalette(palette);
        const QFont font = this->font();
        if (font != input->font()) input->setFont(font);
        const auto& options = this->node().options;
        input->setPlaceholderText(this->node().placeholder);
        callIt(input, options.name.isEmpty() ? this->node().placeholder : options.name);
        input->setEnabled(environment.enabled);
        input->setLayoutDirection(environment.mirrored ? Qt::RightToLeft : Qt::LeftToRight);
    }
    bool isBordered() const { return this->environment().template value<TextFieldStyle>() == TextFieldStyle::Bordered; }
    QMarginsF margins() const {
        if (!isBordered()) return {};
        const auto size = this->environment().template value<ControlSize>();
        const double across = forSize(size, 8.0, 7.0, 5.0), down = forSize(size, 5.0, 3.5, 2.0);
        return {across, down, across, down};
    }
    // By the direction of the window: Qt would go by the text's own.
    Qt::Alignment alignment() const {
        const auto align = this->environment().textAlign;
        if (align & Qt::AlignHCenter) return Qt::AlignHCenter | Qt::AlignVCenter;
        // Trailing is right in a usual window and left in a mirrored one. AlignAbsolute keeps Qt
        // from turning the side round once more by the layout direction that dress() sets.
        const bool right = bool(align & Trailing) != this->environment().mirrored;
        return (right ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignAbsolute | Qt::AlignVCenter;
    }
    QFont font() const {
        const FieldNode& node = this->node();
        // An empty field shows its placeholder, so the font has to suit the script of that.
        const QString& shown = node.text.value.isEmpty() ? node.placeholder : node.text.value;
        return suited(controlFont(this->environment()), shown).resolved();
    }
    double lineHeight() const { // as high with a word of another script as without
        const QFontMetricsF usual(controlFont(this->environment()).resolved());
        return std::ceil(std::max(usual.height(), QFontMetricsF(font()).height()));
    }

    void paint(QPainter& painter) override {
        const double opacity = painter.opacity();
        if (!this->environment().enabled) painter.setOpacity(opacity * 0.45);
        if (isBordered()) {
            const bool focused = this->widget()->hasFocus();
            // Half a pixel inwards, so that the line of width 1 covers whole pixels.
            const QPainterPath outline = Rounded(7).path(this->frame().adjusted(.5, .5, -.5, -.5));
            painter.fillPath(outline, faded(Qt::black, 0.2));
            painter.strokePath(outline, QPen(focused ? this->environment().tint : faded(Qt::white, 0.16), 1));
            // The ring runs 1 outside the frame and the outline 0.5 inside, which is 1.5 apart;
            // the radius grows by as much, from 7 to 8.5, and the corners stay parallel.
            if (focused)
                painter.strokePath(Rounded(8.5).path(this->frame().adjusted(-1, -1, 1, 1)),
                                   QPen(faded(this->environment().tint, 0.3), 2));
        }
        this->paintWidget(painter);
        painter.setOpacity(opacity);
    }

private:
    // Its token tells the call that afterEdit() puts off whether the element still exists.
    Platform::Lifetime m_life;
};

// ------------------------------------------------------------------------------------------------ one line
struct TextFieldNode : NodeOf<class TextFieldElement>, FieldNode {};

// Qt keeps the line break of a line that was copied and pasted, and shows it as a blank or, in a password, as a dot.
static QString withoutLineEnd(QString text) {
    while (text.endsWith(u'\n') || text.endsWith(u'\r')) text.chop(1);
    // The loop takes one character at a time, so "abc\r\n" loses both. Breaks inside the text
    // stay.
    return text;
}

class TextFieldElement : public FieldElement<TextFieldNode> {
public:
    void update(const TextFieldNode* before) override {
        // Widget and connections are made once. The lambdas ask for node() when they run, and so
        // use the binding and options of the latest update.
        if (!before) {
            m_line = new Input<QLineEdit>;
            m_line->setFrame(false);
            m_line->focusChanged = [this] { repaint(); };
            setWidget(m_line);
            // Not textEdited: that leaves out what a screen reader or dictation enters.
            QObject::connect(m_line, &QLineEdit::textChanged, m_line, [this](const QString& text) {
                // A copy, because the call may lead to an update with a new node while the setter
                // is still running.
                const auto set = node().text.set;
                set(withoutLineEnd(text));
                // This also clears a pasted line end from the field: the setter got the text
                // without it, so showValue() finds a difference if the value is the shortened
                // text.
                afterEdit();
            });
            QObject::connect(m_line, &QLineEdit::returnPressed, m_line, [this] {
                if (const auto submit = node().options.onSubmit) submit();
            });
        }
        // In a single line this only makes event() claim the key; the action itself is run by
        // returnPressed.
        m_line->submit = node().options.onSubmit;
        m_line->setEchoMode(node().options.masked ? QLineEdit::Password : QLineEdit::Normal);
        m_line->setAlignment(alignment());
        dress(m_line);
        // Margins of 8 and 5 become 6 and 4. A plain field gets -2 and -1, which brings its text
        // to the very edge.
        const auto around = margins().toMargins() - QMargins(2, 1, 2, 1); // which Qt adds
        if (m_line->textMargins() != around) m_line->setTextMargins(around);
        showValue();
        repaint();
    }
    void left() override { m_line->focusChanged = {}; }

    Size fit(Proposal offer) override {
        const QMarginsF around = margins();
        return {offer.width.value_or(160), lineHeight() + around.top() + around.bottom()};
    }
    // Qt centres the line. In a height of 27 with ascent 13 and descent 4 the baseline is at (27 +
    // 13 - 4) / 2 = 18, that is 5 of margin and 13 of ascent.
    double baseline(Size size) override {
        const QFontMetricsF metrics(font());
        return (size.height() + metrics.ascent() - metrics.descent()) / 2;
    }

private:
    void showValue() override {
        // Setting the same text again would lose the selection and the undo history.
        if (m_line->text() == node().text.value) return;
        // Read before setText(), which moves the cursor to the end.
        const int caret = caretIn(m_line->text(), m_line->cursorPosition());
        // setText() emits textChanged, and the value would go back to the setter as if it had been
        // typed.
        const QSignalBlocker notAnEdit(m_line);
        m_line->setText(node().text.value);
        m_line->setCursorPosition(caret);
    }
    Input<QLineEdit>* m_line = nullptr;
};

View TextField(const QString& placeholder, const Binding<QString>& text, const TextFieldOptions& options) {
    return make<TextFieldNode>([&](TextFieldNode& n) {
        n.placeholder = placeholder;
        n.text = text;
        n.options = options;
    });
}

// ------------------------------------------------------------------------------------------------ several lines
struct TextAreaNode : NodeOf<class TextAreaElement>, FieldNode {
    Lines lines;
};

class AreaInput : public Input<QPlainTextEdit> {
public:
    using QPlainTextEdit::setViewportMargins;
    // For each line that it fills, Qt looks through the rest of the word: one of some megabytes would take an hour.
    void makeReadyFor(qsizetype letters) {
        // WrapAnywhere breaks where the width ends and needs no search for the end of the word. Up
        // to 100,000 characters words stay whole where they fit.
        setWordWrapMode(letters > 100'000 ? QTextOption::WrapAnywhere : QTextOption::WrapAtWordBoundaryOrAnywhere);
    }
    // Painted here: Qt's own stands on the left in every window.
    void setPlaceholderText(const QString& text) {
        // Hides the setter of QPlainTextEdit, which isn't virtual. dress() is a template and so
        // calls this one; Qt's own placeholder stays empty and isn't drawn as well.
        if (std::exchange(m_placeholder, text) != text) viewport()->update();
    }

protected:
    void paintEvent(QPaintEvent* event) override {
        QPlainTextEdit::paintEvent(event);
        // Text that an input method is still composing isn't in the document yet, which therefore
        // counts as empty while letters are already seen.
        const bool composing = !document()->firstBlock().layout()->preeditAreaText().isEmpty();
        if (m_placeholder.isEmpty() || !document()->isEmpty() || composing) return;
        QPainter painter(viewport());
        painter.setPen(palette().color(QPalette::PlaceholderText));
        const auto side = document()->defaultTextOption().alignment() & Qt::AlignHorizontal_Mask;
        painter.drawText(viewport()->rect(), int(side | Qt::AlignTop) | Qt::TextWordWrap, m_placeholder);
    }
    void keyPressEvent(QKeyEvent* event) override {
        if (submit && isReturn(event) && event->modifiers() & Qt::ControlModifier) {
            // A copy, because the action may take the field away, and left() empties `submit`.
            const auto run = submit;
            return run();
        }
        QPlainTextEdit::keyPressEvent(event);
    }
    void insertFromMimeData(const QMimeData* pasted) override {
        // Before the text goes in, because inserting it lays it out. Text that the paste replaces
        // is counted too; a rough number is enough here.
        makeReadyFor(document()->characterCount() + pasted->text().size());
        QPlainTextEdit::insertFromMimeData(pasted);
    }

private:
    QString m_placeholder;
};

class TextAreaElement : public FieldElement<TextAreaNode> {
public:
    void update(const TextAreaNode* before) override {
        if (!before) {
            m_area = new AreaInput;
            m_area->setFrameShape(QFrame::NoFrame);
            m_area->viewport()->setAutoFillBackground(false);
            // The space around the text comes from the viewport margins that arrange() sets, and
            // would otherwise be added to Qt's.
            m_area->document()->setDocumentMargin(0);
            m_area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
            m_area->setTabChangesFocus(true);
            m_area->focusChanged = [this] { repaint(); };
            setWidget(m_area);
            QObject::connect(m_area, &QPlainTextEdit::textChanged, m_area, [this] {
                if (m_showing) return;
                const auto set = node().text.set;
                set(m_area->toPlainText());
                afterEdit();
            });
        }
        // Qt can emit textChanged for a change of font or text option as well, with the text as it
        // was; the flag keeps that from the setter.
        m_showing = true;
        m_area->submit = node().options.onSubmit;
        dress(m_area);
        // Starting from the document's own option keeps the way of wrapping that makeReadyFor()
        // chose. Setting it lays out the whole text, so that is done only for a new alignment.
        QTextOption option = m_area->document()->defaultTextOption();
        option.setAlignment(alignment());
        if (option.alignment() != m_area->document()->defaultTextOption().alignment())
            m_area->document()->setDefaultTextOption(option);
        m_showing = false;
        showValue();
        repaint();
    }
    void left() override {
        m_area->focusChanged = {};
        m_area->submit = {};
    }

    Size fit(Proposal offer) override {
        const QMarginsF around = margins();
        const double width = offer.width.value_or(240);
        // With 2 to 5 lines, an empty text counts as 1 and gets 2; one of 9 lines is counted up to
        // 6 and gets 5. std::clamp needs `least` to be no greater than `most`.
        const int lines =
            std::clamp(linesAt(width - around.left() - around.right()), node().lines.least, node().lines.most);
        const double slack = 2; // without it Qt scrolls although all lines fit
        return {width, lines * lineHeight() + slack + around.top() + around.bottom()};
    }
    void arrange() override {
        // First, because the viewport's width, by which the lines are counted next, depends on
        // these margins.
        m_area->setViewportMargins(margins().toMargins());
        const bool scrolls = linesAt(m_area->viewport()->width()) > node().lines.most;
        m_area->setVerticalScrollBarPolicy(scrolls ? Qt::ScrollBarAsNeeded : Qt::ScrollBarAlwaysOff);
    }
    double baseline(Size) override { return margins().top() + QFontMetricsF(font()).ascent(); }

private:
    void showValue() override {
        const QString shown = m_area->toPlainText();
        if (shown == node().text.value) return;
        // Goes back by itself on return; until then the textChanged of clear() and setPlainText()
        // is ignored.
        const QScopedValueRollback showing(m_showing, true);
        const int caret = caretIn(shown, m_area->textCursor().position());
        m_area->clear(); // which the other way of breaking lines would lay out anew
        m_area->makeReadyFor(node().text.value.size());
        m_area->setPlainText(node().text.value);
        QTextCursor cursor = m_area->textCursor();
        // caretIn() never gives more than the length of the value, so the position exists.
        cursor.setPosition(caret);
        m_area->setTextCursor(cursor);
    }
    // Lays out the value by paragraphs and stops as soon as there are more lines than `most`:
    // callers need to know only that it is exceeded, and a long text would be slow to count.
    int linesAt(double width) const {
        int lines = 0;
        const QFont font = this->font();
        for (const QString& paragraph : node().text.value.split(u'\n')) {
            QTextLayout layout(paragraph.left(20'000), font);              // more than the highest field shows
            layout.setTextOption(m_area->document()->defaultTextOption()); // which breaks a line as the field does
            layout.beginLayout();
            int own = 0;
            // Allows one line more than `most`, which is what shows that the text is too long.
            while (own <= node().lines.most) {
                QTextLine line = layout.createLine();
                if (!line.isValid()) break;
                // A field narrower than its margins would give a width below zero.
                line.setLineWidth(std::max(1.0, width));
                ++own;
            }
            layout.endLayout();
            // A blank paragraph still takes up a line.
            lines += std::max(1, own);
            if (lines > node().lines.most) break;
        }
        return lines;
    }
    AreaInput* m_area = nullptr;
    bool m_showing = false;
};

View TextArea(const QString& placeholder, const Binding<QString>& text, const Lines& lines,
              const TextFieldOptions& options) {
    return make<TextAreaNode>([&](TextAreaNode& n) {
        n.placeholder = placeholder;
        n.text = text;
        n.options = options;
        n.lines = lines;
    });
}

} // namespace UI
