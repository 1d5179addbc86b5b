#pragma once
#include "Platform/Foundation/Json.h"
#include <QLocale>
#include <QString>
#include <QStringList>
#include <optional>

// One of the languages that the interface can speak. Its raw value, also in JSON, is its code: "tr", "pt-BR".
class VexoLanguage {
public:
    // clang-format off
    enum Case : quint8 {
        ar, az, bg, ca, cs, da, de, el, en, es, fa, fi, fr, he, hi, hr, hu, id, it, ja, ko, ms, nb, nl, pl, ptBR, ptPT,
        ro, ru, sk, sv, th, tr, uk, vi, zhHans, zhHant
    };
    // clang-format on
    constexpr VexoLanguage(Case value) : m_case(value) {}
    constexpr operator Case() const { return m_case; }

    // The language in force. Cheap enough to ask for every text.
    static VexoLanguage current();
    static VexoLanguage systemResolved(); // the first of the desktop's preferred languages that is one of ours

    static const QList<VexoLanguage>& allCases();
    static const QList<VexoLanguage>& sortedCases(); // by English name
    static std::optional<VexoLanguage> fromRawValue(QStringView code);
    static std::optional<VexoLanguage> match(const QString& tag); // "de_AT", "zh-TW": the nearest of ours
    static VexoLanguage resolve(const QStringList& tags);         // the first that matches, else English

    QString rawValue() const;
    QString nativeName() const;
    QString englishName() const;
    QString displayName() const; // Deutsch (German)
    QString shortCode() const;   // DE, ZH-TW
    bool isRTL() const;
    QLocale locale() const;
    std::optional<VexoLanguage> fallbackParent() const; // whose texts fill the gaps of this one's

private:
    Case m_case;
};

// Reading never rejects a stored language: what names none means the desktop's.
template<> struct Json::Coder<VexoLanguage> {
    static QJsonValue write(VexoLanguage language) { return language.rawValue(); }
    static VexoLanguage read(const QJsonValue& json);
};
