/*
 * Holds one warning as the gateway words it, with an identity made from its content, as none is
 * among its fields.
 */
#pragma once
#include <QStringList>
#include <optional>

// A word of the gateway about the balance or a cap.
struct VexoBudgetWarning {
    QString kind, severity;
    std::optional<QString> app;
    QString message;
    bool operator==(const VexoBudgetWarning&) const = default;

    // Warnings alike in all four texts share an id; a missing app counts like an empty one.
    QString id() const { return QStringList{kind, severity, app.value_or(QString()), message}.join(u'|'); }
    bool isCritical() const { return severity.toLower() == u"critical"; }

    static void fields(auto& f) {
        f.required("kind", &VexoBudgetWarning::kind);
        f.required("severity", &VexoBudgetWarning::severity);
        f.field("app", &VexoBudgetWarning::app);
        f.required("message", &VexoBudgetWarning::message);
    }
};
