#include "VexoVMCore/Console/PlainTextFilter.h"

static constexpr QChar escape(0x1B), bell(0x07), carriageReturn(u'\r'), lineFeed(u'\n');
// One that never ends, say because the guest restarted, must not swallow the console for good, nor our memory.
static constexpr qsizetype longestSequence = 4096;

void PlainTextFilter::append(QByteArrayView bytes, QString& plain) {
    m_decoded.resize(m_decoder.requiredSpace(bytes.size()));
    const QChar* end = m_decoder.appendToBuffer(m_decoded.data(), bytes);
    append(QStringView(m_decoded.constData(), end), plain);
}

void PlainTextFilter::append(QStringView text, QString& plain) {
    while (!text.isEmpty()) {
        if (m_state == State::text) {
            const qsizetype start = text.indexOf(escape);
            emitText(text.first(start < 0 ? text.size() : start), plain);
            if (start < 0) return;
            m_held.append(escape);
            m_state = State::escape;
            text = text.sliced(start + 1);
        } else if (continuesSequence(text.front())) {
            text = text.sliced(1);
        } else {
            // No sequence after all. An ESC that only might have ended the command begins anew.
            const bool again = m_state == State::commandEscape;
            emitText(QStringView(m_held).chopped(again ? 1 : 0), plain);
            m_held.truncate(0);
            if (again) m_held.append(escape);
            m_state = again ? State::escape : State::text;
        }
    }
}

bool PlainTextFilter::continuesSequence(QChar c) {
    const auto within = [&](char16_t first, char16_t last) { return c >= first && c <= last; };
    const auto next = [&](State state) {
        if (state != State::text && m_held.size() >= longestSequence) return false;
        m_state = state;
        state == State::text ? m_held.truncate(0) : void(m_held.append(c));
        return true;
    };
    switch (m_state) {
    case State::text: break;
    case State::escape: return (c == u'[' && next(State::parameters)) || (c == u']' && next(State::command));
    case State::parameters:
        if (within(u'0', u'9') || c == u';' || c == u'?') return next(State::parameters);
        [[fallthrough]];
    case State::intermediates:
        return (within(u' ', u'/') && next(State::intermediates)) || (within(u'@', u'~') && next(State::text));
    case State::command:
        if (c == bell) return next(State::text);
        if (c == escape) return next(State::commandEscape);
        return next(State::command);
    case State::commandEscape: return c == u'\\' && next(State::text);
    }
    return false;
}

void PlainTextFilter::emitText(QStringView text, QString& plain) {
    while (!text.isEmpty()) {
        if (std::exchange(m_carriageReturn, false) && text.front() != lineFeed) plain += carriageReturn;
        const qsizetype at = text.indexOf(carriageReturn);
        plain += text.first(at < 0 ? text.size() : at);
        if (at < 0) return;
        m_carriageReturn = true;
        text = text.sliced(at + 1);
    }
}

void PlainTextFilter::finish(QString& plain) {
    emitText(std::exchange(m_held, {}), plain);
    if (std::exchange(m_carriageReturn, false)) plain += carriageReturn;
    m_state = State::text;
}
