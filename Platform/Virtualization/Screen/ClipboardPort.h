#pragma once
#include <QByteArray>
#include <QLocalSocket>
#include <QString>
#include <functional>
#include <optional>

namespace Platform {

// The host's end of the port on which a guest's SPICE agent shares the clipboard: whoever has copied a text offers it,
// and the other side asks for it. QEMU's own end hears only from agents that number their offers, and many don't.
class ClipboardPort {
public:
    explicit ClipboardPort(int socket); // a connected one, which it takes over

    std::function<void(const QString& text)> onCopy; // in the guest
    void offer(const QString& text);                 // an empty one takes back what was offered before

private:
    enum Kind : quint32 { contents = 4, abilities = 6, grab = 7, request = 8, release = 9 };
    void send(Kind kind, QList<quint32> words, const QByteArray& text = {});
    void read();
    void take(QByteArrayView part);
    void answer();

    QLocalSocket m_socket;
    QByteArray m_offered;
    std::optional<bool> m_agentNames; // the clipboard that it means; unknown until it comes
    quint32 m_chunk = 0;              // what is still to come of it
    QByteArray m_head, m_body;        // of the message that is coming in
    quint32 m_missing = 0;
};

} // namespace Platform
