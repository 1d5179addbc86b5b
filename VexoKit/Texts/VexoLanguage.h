#pragma once
#include "Platform/Foundation/Json.h"
#include "Platform/Foundation/Notifications.h"
#include <QLocale>
#include <QString>
#include <QStringList>
#include <functional>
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

    // The language in force: the one that the user chose, else the desktop's. Cheap enough to ask for every text.
    static VexoLanguage current();
    static VexoLanguage systemResolved(); // the first of the desktop's preferred languages that is one of ours

    // Stores the choice, reads the language's texts, and then posts vexoLanguageDidChange.
    static void setCurrent(VexoLanguage language);
    static void setFollowSystem(); // chooses the desktop's, likewise stored and posted
    // Follows the desktop and runs `body`, in which setCurrent announces a language without storing it.
    static void applyFollowSystem(const std::function<void()>& body);

    static QString defaultsKey(); // of the stored choice: a language code, or:
    static QString systemPreferenceCode() { return QStringLiteral("system"); }
    static QString storedPreferenceCode();
    static bool isFollowingSystem();

    static const QList<VexoLanguage>& allCases();
    static const QList<VexoLanguage>& sortedCases(); // by their English names
    static std::optional<VexoLanguage> fromRawValue(QStringView code);
    static std::optional<VexoLanguage> match(const QString& tag); // "de_AT", "zh-TW": the nearest of ours
    static VexoLanguage resolve(const QStringList& tags);         // the first that matches, else English

    QString rawValue() const;
    QString nativeName() const;
    QString englishName() const;
    QString displayName() const; // Deutsch (German)
    QString shortCode() const;   // DE, ZH-TW
    bool isRTL() const;
    Qt::LayoutDirection layoutDirection() const { return isRTL() ? Qt::RightToLeft : Qt::LeftToRight; }
    QLocale locale() const;
    std::optional<VexoLanguage> fallbackParent() const; // whose texts fill the gaps of this one's

private:
    Case m_case;
};

// Posted on the thread that changed the language, with the one now in force.
inline Platform::Notification<VexoLanguage> vexoLanguageDidChange;

// What the user chose: a language, or nothing to follow the desktop.
struct VexoLanguageSelection {
    std::optional<VexoLanguage> language;
    bool operator==(const VexoLanguageSelection&) const = default;

    static VexoLanguageSelection current();
    VexoLanguage resolvedLanguage() const { return language ? *language : VexoLanguage::systemResolved(); }
};

// Reading never rejects a stored language: what names none means the desktop's.
template<> struct Json::Coder<VexoLanguage> {
    static QJsonValue write(VexoLanguage language) { return language.rawValue(); }
    static VexoLanguage read(const QJsonValue& json);
};
