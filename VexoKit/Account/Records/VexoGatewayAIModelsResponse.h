/*
 * Describes the AI providers behind the gateway, each with its models and prices, together with
 * the credit unit that applies to the whole list. Both types declare all their members as
 * required.
 */
#pragma once
#include <QStringList>

// One provider of AI models behind the gateway.
struct VexoGatewayAIProvider {
    QString id, name, description, status;
    double priceMultiplier = 1, holdUSD = 0;
    QStringList models;
    bool operator==(const VexoGatewayAIProvider&) const = default;

    static void fields(auto& f) {
        using Self = VexoGatewayAIProvider;
        f.required("id", &Self::id);
        f.required("name", &Self::name);
        f.required("description", &Self::description);
        f.required("status", &Self::status);
        f.required("price_multiplier", &Self::priceMultiplier);
        f.required("hold_usd", &Self::holdUSD);
        f.required("models", &Self::models);
    }
};

// A provider's hold is in dollars, so showing it in credits takes the unit from here: 0.05 dollars
// are 50,000 micros, which at 1000 micros a credit make 50 credits.
struct VexoGatewayAIModelsResponse {
    qint64 creditUnitMicros = 1000;
    QList<VexoGatewayAIProvider> providers;
    QStringList aliases;
    bool operator==(const VexoGatewayAIModelsResponse&) const = default;

    static void fields(auto& f) {
        using Self = VexoGatewayAIModelsResponse;
        f.required("credit_unit_micros", &Self::creditUnitMicros);
        f.required("providers", &Self::providers);
        f.required("aliases", &Self::aliases);
    }
};
