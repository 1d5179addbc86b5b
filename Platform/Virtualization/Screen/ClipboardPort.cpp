#include "Platform/Virtualization/Screen/ClipboardPort.h"
#include <QtEndian>

namespace Platform {

// A guest has several clipboards, such as the text that is selected, and names the one it means where both sides can.
// Debian's agent needs that: else, once a program that had copied ends, nothing copied there is heard of any more.
constexpr quint32 namesClipboards = 1 << 6, ownAbilities = (1 << 5) | namesClipboards, usualClipboard = 0;
constexpr quint32 clientsPort = 1, protocol = 1, utf8 = 1;
constexpr qsizetype headSize = 20, largestChunk = 2048, longestText = 1 << 20;

static quint32 wordAt(const QByteArray& bytes, qsizetype place) {
    return place + 4 <= bytes.size() ? qFromLittleEndian<quint32>(bytes.constData() + place) : 0;
}

ClipboardPort::ClipboardPort(int socket) {
    m_socket.setSocketDescriptor(socket);
    m_socket.setReadBufferSize(1 << 16);
    QObject::connect(&m_socket, &QIODevice::readyRead, &m_socket, [this] { read(); });
    send(abilities, {true, ownAbilities}); // the agent gets it when it comes, and answers
}

void ClipboardPort::offer(const QString& text) {
    m_offered = text.toUtf8();
    if (!m_agentNames) return; // it isn't there yet
    if (text.isEmpty())
        send(release, {});
    else
        send(grab, {utf8});
}

void ClipboardPort::send(Kind kind, QList<quint32> words, const QByteArray& text) {
    if (m_socket.bytesToWrite() > 4 * longestText) return; // an agent that asks without end, and doesn't read
    if (kind != abilities && m_agentNames.value_or(false)) words.prepend(usualClipboard);
    QByteArray message, chunks;
    const auto add = [](QByteArray& bytes, quint32 word) {
        word = qToLittleEndian(word);
        bytes.append(reinterpret_cast<const char*>(&word), 4);
    };
    for (const quint32 word : {protocol, quint32(kind), 0u, 0u, quint32(4 * words.size() + text.size())})
        add(message, word);
    for (const quint32 word : words) add(message, word);
    message += text;
    for (qsizetype at = 0; at < message.size(); at += largestChunk) {
        const QByteArray chunk = message.mid(at, largestChunk);
        add(chunks, clientsPort);
        add(chunks, quint32(chunk.size()));
        chunks += chunk;
    }
    m_socket.write(chunks);
}

void ClipboardPort::read() {
    while (m_chunk > 0 || m_socket.bytesAvailable() >= 8) {
        if (m_chunk == 0) {
            m_chunk = wordAt(m_socket.read(8), 4);
            continue;
        }
        const QByteArray part = m_socket.read(m_chunk);
        if (part.isEmpty()) return;
        m_chunk -= quint32(part.size());
        take(part);
    }
}

// A message may come in several chunks, and a chunk hold several messages.
void ClipboardPort::take(QByteArrayView part) {
    while (!part.isEmpty()) {
        const bool isHead = m_head.size() < headSize;
        const qsizetype count = qMin(part.size(), isHead ? headSize - m_head.size() : qsizetype(m_missing));
        if (isHead)
            m_head += part.first(count);
        else if (m_body.size() <= longestText) // more isn't kept
            m_body += part.first(count);
        part = part.sliced(count);
        if (isHead)
            m_missing = wordAt(m_head, headSize - 4);
        else
            m_missing -= quint32(count);
        if (m_head.size() < headSize || m_missing > 0) continue;
        answer();
        m_head.clear();
        m_body.clear();
    }
}

void ClipboardPort::answer() {
    const quint32 kind = wordAt(m_head, 4);
    if (kind != abilities && m_agentNames.value_or(false)) {
        if (wordAt(m_body, 0) != usualClipboard) return;
        m_body.remove(0, 4);
    }
    switch (kind) {
    case abilities:
        if (wordAt(m_body, 0)) send(abilities, {false, ownAbilities});
        m_agentNames = wordAt(m_body, 4) & namesClipboards;
        if (!m_offered.isEmpty()) send(grab, {utf8}); // it wasn't there when that was copied
        break;
    case grab:
        m_offered.clear();
        for (qsizetype at = 0; at < m_body.size(); at += 4)
            if (wordAt(m_body, at) == utf8) return send(request, {utf8});
        break;
    case request: send(contents, {m_offered.isEmpty() ? 0 : utf8}, m_offered); break;
    case contents:
        if (wordAt(m_body, 0) == utf8 && m_body.size() > 4 && m_body.size() <= longestText && onCopy)
            onCopy(QString::fromUtf8(m_body.sliced(4)));
        break;
    default: break;
    }
}

} // namespace Platform
