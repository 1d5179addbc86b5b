#pragma once
#include "Platform/Desktop/Desktop.h"

// What passes between the host's clipboard and those of guests: each text once, and nothing that is marked as secret.
class GuestClipboard {
public:
    explicit GuestClipboard(Platform::Desktop& desktop) : m_desktop(desktop) {}

    // The text that guests haven't been given yet, and which counts as given from now on. It is empty for what isn't
    // for them: they are not to paste an older one in its place.
    std::optional<QString> takeNewText() {
        const int latest = m_desktop.clipboardChangeCount();
        if (std::exchange(m_given, latest) == latest) return {};
        const QString text = m_desktop.clipboardIsConcealed() ? QString() : m_desktop.clipboardText();
        return text.toUtf8().size() > longestText ? QString() : text;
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
