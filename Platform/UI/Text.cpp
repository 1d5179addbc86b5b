#include "Platform/UI/MarkedText.h"
#include "Platform/UI/SuitedFont.h"
#include "Platform/UI/TextScale.h"
#include "Platform/UI/View.h"
#include <QFontMetricsF>
#include <QTextEdit>
#include <QTextLayout>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

namespace UI {

// Setting text is what a layout spends its time on, and a rebuilt body mostly says the same again: its sizes are kept
// for as long as the text and its look are.
class KnownSizes {
public:
    void clear() { m_sizes.clear(); }
    template<class F> Size at(const Proposal& offer, F measure) {
        for (const auto& [known, size] : m_sizes)
            if (known == offer) return size;
        if (m_sizes.size() >= 16) m_sizes.erase(m_sizes.begin());
        const Size size = measure();
        m_sizes.emplace_back(offer, size);
        return size;
    }

private:
    std::vector<std::pair<Proposal, Size>> m_sizes;
};

// A line may end after a slash, but not after the one that begins a path: "(/" would stand there alone.
static MarkedText withWholePaths(MarkedText marked) {
    constexpr QChar wordJoiner(0x2060);
    const QString& text = marked.text;
    for (qsizetype i = text.size() - 2; i >= 0; --i) {
        const bool begins =
            text[i] == '/' && text[i + 1].isLetterOrNumber() && (i == 0 || !text[i - 1].isLetterOrNumber());
        const auto holds = [i](const MarkedText::Part& code) { return code.at <= i && i < code.at + code.length; };
        if (!begins || std::ranges::any_of(marked.code, holds)) continue; // the fixed font may show it
        marked.text.insert(i + 1, wordJoiner);
        for (auto& code : marked.code) code.at += code.at > i;
    }
    return marked;
}

// Each line reads in its own direction. Else the full stop of an Arabic one would stand at its start, below a path.
static MarkedText withOwnDirections(MarkedText marked) {
    if (!marked.text.contains('\n')) return marked;
    constexpr QChar isolate(0x2068), end(0x2069);
    const QStringList lines = marked.text.split('\n');
    const auto fromRight = std::ranges::count_if(lines, [](const QString& line) { return line.isRightToLeft(); });
    if (fromRight == 0 || fromRight == lines.size()) return marked;
    marked.text = isolate + lines.join(QString(end) + '\n' + isolate) + end;
    for (auto& code : marked.code) {
        qsizetype added = 1, next = 0;
        for (const QString& line : lines) {
            next += line.size() + 1;
            if (code.at < next) break;
            added += 2;
        }
        code.at += added;
    }
    return marked;
}

// A stranger may have written it, and some megabytes would take minutes to lay out. Nobody reads so much in a label.
static QString readable(const QString& text) {
    constexpr qsizetype most = 30'000; // a command's output is longer only where a log view shows it
    return text.size() > most ? text.first(most) + u'…' : text;
}

struct TextNode : NodeOf<class TextElement> {
    QString text;
};

class TextElement : public ElementOf<TextNode> {
    // The text as it stands on screen: broken into lines and cut where room or the limit ends.
    struct Setting {
        QString text;
        QFont font;
        Size size;
        bool cut = false;
        QList<MarkedText::Part> code;
    };

    void update(const TextNode* before) override {
        const auto& e = environment();
        const QString text = readable(node().text);
        const Look look{suited(e.font, text), textScale(),     e.foreground, e.lineLimit,
                        e.truncation,         e.smallestScale, e.textAlign};
        if (before && before->text == node().text && look == m_look && m_mirrored == e.mirrored) return;
        m_look = look;
        m_marked = e.font.monospaced ? MarkedText{text} : MarkedText::read(text); // or it is all code
        m_mirrored = e.mirrored;
        m_drawn.reset();
        m_known.clear();
        repaint();
    }

    Size fit(Proposal offer) override {
        const Size ideal = m_known.at({}, [&] { return set({}).size; });
        // With a pixel to spare, so that no rounding breaks a line when it is drawn.
        if (offer.width.value_or(Infinity) > ideal.width() + 1 && offer.height.value_or(Infinity) >= ideal.height())
            return ideal;
        return m_known.at(offer, [&] { return set(offer).size; });
    }
    double baseline(Size) override { return QFontMetricsF(m_look.font.resolved()).ascent(); }
    QString reads() const override { return m_marked.text; }

    void arrange() override {
        if (std::exchange(m_drawnFor, offer()) == offer()) return;
        m_drawn.reset();
        repaint();
    }

    void paint(QPainter& painter) override {
        if (!m_drawnFor) return;
        if (!m_drawn) { // only now: much of a page is never scrolled into sight
            const Setting setting = set(*m_drawnFor);
            m_drawn = std::make_unique<QTextLayout>();
            lay(*m_drawn, setting.text, setting.font, Infinity, setting.code);
        }
        painter.setPen(QPen(m_look.foreground.brush(frame()), 1));
        // Lines stand where they were measured, also when letters come from a taller font, as Japanese ones do.
        const QFontMetricsF metrics(m_drawn->font());
        double y = frame().top();
        for (int i = 0; i < m_drawn->lineCount(); ++i) {
            const auto line = m_drawn->lineAt(i);
            const double lead = this->lead(m_drawn->text(), line.textStart(), m_drawn->font());
            const double room = frame().width() - line.naturalTextWidth() - lead;
            double x = m_look.align & Qt::AlignHCenter ? room / 2 : m_look.align & Trailing ? room : 0;
            if (m_mirrored) x = room - x;
            line.draw(&painter, {frame().left() + x + lead, y + metrics.ascent() - line.ascent()});
            y += std::ceil(metrics.height());
        }
    }

    // Lines broken at `width`, each at the origin: paint puts them in their place. One more than `most` tells that
    // there are others: for each line, Qt looks through all that is left of an endless word.
    void lay(QTextLayout& layout, const QString& text, const QFont& font, double width,
             const QList<MarkedText::Part>& code, int most = INT_MAX) const {
        layout.setText(text);
        layout.setFont(font);
        layout.setCacheEnabled(true);
        QTextOption option;
        option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        layout.setTextOption(option);
        QList<QTextLayout::FormatRange> formats;
        if (m_look.font.monospacedDigits) formats = evenDigits(text, font);
        for (const auto& [at, length] : code)
            formats.append({int(at), int(length), codeFormat(text.mid(at, length), font)});
        if (!formats.isEmpty()) layout.setFormats(formats);
        layout.beginLayout();
        for (auto line = layout.createLine(); line.isValid(); line = layout.createLine()) {
            line.setLineWidth(std::isinf(width) ? 1e7 : width);
            if (layout.lineCount() > most) break;
        }
        layout.endLayout();
    }

    QTextCharFormat codeFormat(const QString& code, const QFont& around) const {
        Font fixed = m_look.font;
        fixed.monospaced = true;
        QFont font = suited(fixed, code).resolved();
        font.setPointSizeF(around.pointSizeF()); // which may have shrunk to fit
        QTextCharFormat format;
        format.setFont(font, QTextCharFormat::FontPropertiesSpecifiedOnly);
        return format;
    }

    // Digits that all take as much room as the widest, each in the middle of it.
    class EvenDigits {
    public:
        explicit EvenDigits(const QFont& font) {
            const QFontMetricsF metrics(font);
            double widest = 0;
            for (int i = 0; i < 10; ++i)
                widest = std::max(widest, m_side[i] = metrics.horizontalAdvance(QChar('0' + i)));
            for (double& side : m_side) side = (widest - side) / 2;
        }
        double side(const QString& text, qsizetype at) const { // the room on each side of this character
            const int digit = at < text.size() ? text[at].unicode() - '0' : -1;
            return digit < 0 || digit > 9 ? 0 : m_side[digit];
        }

    private:
        double m_side[10];
    };
    static QList<QTextLayout::FormatRange> evenDigits(const QString& text, const QFont& font) {
        const EvenDigits digits(font);
        QList<QTextLayout::FormatRange> ranges;
        for (int i = 0; i < text.size(); ++i) {
            const double after = digits.side(text, i) + digits.side(text, i + 1);
            if (after == 0) continue;
            QTextCharFormat format;
            format.setFontLetterSpacingType(QFont::AbsoluteSpacing);
            format.setFontLetterSpacing(font.letterSpacing() + after);
            ranges.append({i, 1, format});
        }
        return ranges;
    }
    // The room before a line's first character, which Qt has no word for.
    double lead(const QString& text, int start, const QFont& font) const {
        return m_look.font.monospacedDigits ? EvenDigits(font).side(text, start) : 0;
    }

    Setting set(const Proposal& offer) const {
        Font font = m_look.font;
        Setting setting = set(offer, font.resolved());
        const double smallest = font.size * m_look.smallestScale;
        while (setting.cut && font.size > smallest) {
            font.size = std::max(smallest, font.size - 0.5);
            setting = set(offer, font.resolved());
        }
        return setting;
    }

    Setting set(const Proposal& offer, const QFont& font) const {
        const double width = offer.width.value_or(Infinity);
        const QFontMetricsF metrics(font);
        const double lineHeight = std::ceil(metrics.height());
        if (width < 1) return {{}, font, {0, lineHeight}, true};
        int limit = m_look.lineLimit > 0 ? m_look.lineLimit : INT_MAX;
        if (offer.height && !std::isinf(*offer.height))
            limit = std::clamp(int((*offer.height + 0.5) / lineHeight), 1, limit);

        const bool isCode = font.styleStrategy() & QFont::PreferNoShaping;
        const MarkedText marked = isCode ? m_marked : withOwnDirections(withWholePaths(m_marked));
        QString text = marked.text;
        text.replace('\n', QChar::LineSeparator);
        QTextLayout layout;
        lay(layout, text, font, width, marked.code, limit);
        QStringList lines;
        QList<MarkedText::Part> code;
        qsizetype before = 0; // what stands in the lines above
        double widest = 0;
        bool cut = false;
        for (int i = 0; i < layout.lineCount(); ++i) {
            const auto line = layout.lineAt(i);
            if (i + 1 == limit && layout.lineCount() > limit) {
                QString rest = text.mid(line.textStart());
                rest.replace(QChar::LineSeparator, ' ');
                rest = metrics.elidedText(rest, m_look.truncation, width);
                widest = std::max(widest, std::min(width, metrics.horizontalAdvance(rest)));
                lines << rest;
                cut = true;
                break;
            }
            QString part = text.mid(line.textStart(), line.textLength());
            if (part.endsWith(QChar::LineSeparator)) part.chop(1);
            // The blank where a line breaks would push a line that reads from the right over the edge.
            if (i + 1 < layout.lineCount())
                while (part.endsWith(' ')) part.chop(1);
            for (const auto& [at, length] : marked.code) {
                const qsizetype from = std::max<qsizetype>(at - line.textStart(), 0);
                const qsizetype to = std::min<qsizetype>(at + length - line.textStart(), part.size());
                if (from < to) code << MarkedText::Part{before + from, to - from};
            }
            before += part.size() + 1;
            lines << part;
            widest = std::max(widest, line.naturalTextWidth() + lead(text, line.textStart(), font));
        }
        const double height = lineHeight * double(lines.size());
        return {lines.join(QChar::LineSeparator), font, {std::ceil(widest * 2) / 2, height}, cut, code};
    }

    struct Look {
        Font font;
        double scale = 1;
        Fill foreground;
        int lineLimit = 0;
        Qt::TextElideMode truncation = Qt::ElideRight;
        double smallestScale = 1;
        Qt::Alignment align;
        bool operator==(const Look&) const = default;
    } m_look;
    MarkedText m_marked;
    bool m_mirrored = false;
    std::unique_ptr<QTextLayout> m_drawn;
    std::optional<Proposal> m_drawnFor;
    KnownSizes m_known;
};

View Text(const QString& text) {
    return make<TextNode>([&](TextNode& n) { n.text = text; });
}

// ---------------------------------------------------------------------------------------------- selectable
// Not a label, which can't break a word that is longer than its line: a path, an address, a key.
class ReadOnlyText : public QTextEdit {
public:
    ReadOnlyText() {
        setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
        setFocusPolicy(Qt::ClickFocus); // Tab goes from control to control
        setFrameShape(NoFrame);
        setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        setWordWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
        viewport()->setAutoFillBackground(false);
        document()->setDocumentMargin(0);
    }
    double heightWithin(double width) const {
        const std::unique_ptr<QTextDocument> copy(document()->clone());
        copy->setTextWidth(std::max(1.0, std::floor(width)));
        return std::ceil(copy->size().height());
    }

protected:
    void wheelEvent(QWheelEvent* event) override { event->ignore(); } // the page around it scrolls
};

struct SelectableTextNode : NodeOf<class SelectableTextElement> {
    QString text;
};
class SelectableTextElement : public ElementOf<SelectableTextNode> {
    ReadOnlyText* shown() const { return static_cast<ReadOnlyText*>(widget()); }
    void update(const SelectableTextNode* before) override {
        if (!before) setWidget(new ReadOnlyText);
        const auto& e = environment();
        const bool isNew = !before || before->text != node().text;
        if (isNew || shown()->font() != e.font.resolved()) m_known.clear();
        shown()->setFont(e.font.resolved());
        auto palette = shown()->palette();
        palette.setColor(QPalette::Base, Qt::transparent);
        palette.setColor(QPalette::Text, e.foreground.color());
        palette.setColor(QPalette::Highlight, faded(e.tint, 0.5));
        shown()->setPalette(palette);
        const Qt::Alignment side = e.textAlign & Qt::AlignHCenter                       ? Qt::AlignHCenter
                                   : e.textAlign.testFlag(Qt::AlignRight) != e.mirrored ? Qt::AlignRight
                                                                                        : Qt::AlignLeft;
        if (QTextOption option = shown()->document()->defaultTextOption();
            option.alignment() != (side | Qt::AlignAbsolute)) {
            option.setAlignment(side | Qt::AlignAbsolute);
            shown()->document()->setDefaultTextOption(option);
        }
        if (isNew) shown()->setPlainText(readable(node().text)); // else a selection would be lost
    }
    Size fit(Proposal offer) override {
        const auto within = [&](double width) { return Size(width, shown()->heightWithin(width)); };
        const Size ideal = m_known.at({}, [&] {
            const QFontMetricsF metrics(shown()->font());
            double widest = 0;
            for (const auto& line : readable(node().text).split('\n'))
                widest = std::max(widest, metrics.horizontalAdvance(line));
            return within(std::ceil(widest) + 1);
        });
        if (offer.width.value_or(Infinity) >= ideal.width()) return ideal;
        return m_known.at({offer.width, {}}, [&] { return within(*offer.width); });
    }
    double baseline(Size) override { return QFontMetricsF(shown()->font()).ascent(); }
    void paint(QPainter& painter) override { paintWidget(painter); }
    QString reads() const override { return node().text; }
    KnownSizes m_known;
};
View SelectableText(const QString& text) {
    return make<SelectableTextNode>([&](SelectableTextNode& n) { n.text = text; });
}

} // namespace UI
