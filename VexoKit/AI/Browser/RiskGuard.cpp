#include "VexoKit/AI/Browser/VexoWebPageAgentBridge.h"
#include <QStringList>

// Turkish has four letters i, and which belong together depends on the language: here they are all one.
static QString foldedForGuard(const QString& text) {
    return text.normalized(QString::NormalizationForm_C).simplified().replace(u'İ', u'i').toLower().replace(u'ı', u'i');
}

bool VexoWebPageAgentBridge::isRiskyAction(const QString& target, const QString& label,
                                           const QString& resolvedElementText) {
    static const QStringList markers{R"(data-testid="send")",  R"(data-icon="send")", R"(aria-label="send")",
                                     R"(aria-label="gönder")", "send-button",         "message-send"};
    static const QStringList riskyButtonPatterns{
        "send",    "gönder",   "gonder",  "reply",    "yanıtla",         "pay",          "öde",
        "ode",     "checkout", "buy",     "satın al", "satin al",        "purchase",     "order",
        "sipariş", "delete",   "sil",     "remove",   "kaldır",          "kaldir",       "block",
        "engelle", "report",   "şikayet", "transfer", "confirm payment", "onayla ve öde"};
    const QString haystack = " " + foldedForGuard(target + " " + label + " " + resolvedElementText) + " ";
    return std::ranges::any_of(markers, [&](const QString& marker) { return haystack.contains(marker); }) ||
           std::ranges::any_of(riskyButtonPatterns, [&](const QString& pattern) {
               const QString word = foldedForGuard(pattern);
               return haystack.contains(" " + word + " ") || haystack.contains("=" + word) ||
                      haystack.contains("\"" + word + "\"");
           });
}
