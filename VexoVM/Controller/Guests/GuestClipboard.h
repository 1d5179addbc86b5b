#pragma once
#include "Platform/Desktop/Desktop.h"

// What passes between the host's clipboard and those of guests: each text once, and nothing that is marked as secret.
class GuestClipboard {
public:
    explicit GuestClipboard(Platform::Desktop& desktop) : m_desktop(desktop) {}

    // The text that guests haven't been given yet. It counts as given from now on, also where it isn't for them.
    std::optional<QString> takeNewText() {
        const int latest = m_desktop.clipboardChangeCount();
        if (std::exchange(m_given, latest) == latest || m_desktop.clipboardIsConcealed()) return {};
        const QString text = m_desktop.clipboardText();
        if (text.isEmpty() || text.toUtf8().size() > longestText) return {};
        return text;
    }
    // A guest's text doesn't go back to the guests.
    void putFromGuest(const QString& text) {
        m_desktop.setClipboardText(text);
        m_given = m_desktop.clipboardChangeCount();
    }

private:
    static constexpr qsizetype longestText = 256 * 1024; // in UTF-8

    Platform::Desktop& m_desktop;
    int m_given = -1;
};
