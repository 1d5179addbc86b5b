/*
 * Decides by its words whether an action on a page looks risky. The target, label and element text
 * are joined and searched for markers, which may stand anywhere, and for risky words, which need a
 * boundary around or before them.
 */
#include "Platform/Foundation/Folded.h"
#include "VexoKit/AI/Browser/VexoWebPageAgentBridge.h"
#include <QStringList>

bool VexoWebPageAgentBridge::isRiskyAction(const QString& target, const QString& label,
                                           const QString& resolvedElementText) {
    static const QStringList markers{R"(data-testid="send")",  R"(data-icon="send")", R"(aria-label="send")",
                                     R"(aria-label="gönder")", "send-button",         "message-send"};
    static const QStringList riskyButtonPatterns{
        "send",    "gönder",   "gonder",  "reply",    "yanıtla",         "pay",          "öde",
        "ode",     "checkout", "buy",     "satın al", "satin al",        "purchase",     "order",
        "sipariş", "delete",   "sil",     "remove",   "kaldır",          "kaldir",       "block",
        "engelle", "report",   "şikayet", "transfer", "confirm payment", "onayla ve öde"};
    // The outer spaces let the first and last words match like the others: "pay now" contains "
    // pay ", but "payload" does not.
    const QString haystack =
        " " + Platform::folded(target + " " + label + " " + resolvedElementText).simplified() + " ";
    return std::ranges::any_of(markers,
                               [&](const QString& marker) { return haystack.contains(Platform::folded(marker)); }) ||
           std::ranges::any_of(riskyButtonPatterns, [&](const QString& pattern) {
               const QString word = Platform::folded(pattern);
               // After an equals sign the word needs no end, so =delete also matches in
               // name=delete-all.
               return haystack.contains(" " + word + " ") || haystack.contains("=" + word) ||
                      haystack.contains("\"" + word + "\"");
           });
}
