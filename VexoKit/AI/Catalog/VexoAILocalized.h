#pragma once
#include "Platform/Foundation/Json.h"
#include "VexoKit/Texts/VexoLanguage.h"

// Words of the catalogue in its two languages; each stands in for the other where that is empty.
template<class T> struct VexoAILocalized {
    T tr, en;
    bool operator==(const VexoAILocalized&) const = default;

    T resolved(VexoLanguage language) const {
        return (language == VexoLanguage::tr && !tr.isEmpty()) || en.isEmpty() ? tr : en;
    }

    static void fields(auto& f) {
        f.required("tr", &VexoAILocalized::tr);
        f.required("en", &VexoAILocalized::en);
    }
};

using VexoAILocalizedText = VexoAILocalized<QString>;
using VexoAILocalizedList = VexoAILocalized<QStringList>;
