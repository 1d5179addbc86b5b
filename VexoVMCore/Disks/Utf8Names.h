#pragma once
#include <clocale>

// libarchive takes names to be in the locale's encoding, and not every desktop has set one. Ours are UTF-8.
class Utf8Names {
public:
    Utf8Names() : m_locale(::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)), m_before(::uselocale(m_locale)) {}
    Utf8Names(const Utf8Names&) = delete;
    ~Utf8Names() {
        ::uselocale(m_before);
        if (m_locale) ::freelocale(m_locale);
    }

private:
    locale_t m_locale, m_before;
};
