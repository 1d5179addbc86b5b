/*
 * Bundles the store, the desktop, the accent colour and the language for the account views. Copies
 * share one store and desktop by reference, so both must outlive every view that captured a copy.
 */
#pragma once
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Account/VexoCreditsAccountStore.h"
#include "VexoKit/Texts/VexoText.h"
#include <QColor>

// What every view of the credits account is given.
struct VexoCreditsContext {
    VexoCreditsAccountStore& store;
    Platform::Desktop& desktop;
    QColor accentColor;
    std::optional<VexoLanguage> languageOverride = {};

    // Without an override, the current language is asked anew at each call.
    VexoLanguage language() const { return languageOverride.value_or(VexoLanguage::current()); }
    QString t(const QString& en, const QString& tr, const VexoTextValues& values = {}) const {
        return vexoText(en, tr, values, languageOverride);
    }
};
