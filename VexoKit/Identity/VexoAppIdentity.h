#pragma once
#include "Platform/Foundation/Json.h"
#include "VexoKit/Identity/Products.h"
#include <QString>
#include <optional>

// A product of the product line. Its raw value, also in JSON, is its slug: "vexovm".
class VexoAppIdentity {
public:
    // Productivity, then media, then system and network.
    enum Case : quint8 { VEXO_PRODUCTS(VEXO_NAME, VEXO_NAME, VEXO_NOTHING) };
    static constexpr Case vexoTasks = vexoPlanner;

    constexpr VexoAppIdentity(Case value) : m_case(value) {}
    constexpr operator Case() const { return m_case; }

    static const QList<VexoAppIdentity>& allCases();
    static std::optional<VexoAppIdentity> fromRawValue(QStringView slug);
    // Takes an identifier or a name as people and systems write them: "org.example.vexovm", "Vexo VM".
    static std::optional<VexoAppIdentity> resolve(const QString& name);
    static std::optional<VexoAppIdentity> current(); // the running program, if it is one of them

    QString rawValue() const;

private:
    Case m_case;
};

template<> struct Json::Coder<VexoAppIdentity> {
    static QJsonValue write(VexoAppIdentity identity) { return identity.rawValue(); }
    static VexoAppIdentity read(const QJsonValue& json);
};
