/*
 * Holds the choices for a Tor connection: the kind of bridge and the country of its exit.
 */
#pragma once
#include <QList>
#include <QString>

enum class VMTorBridgeMode { none, obfs4, snowflake, custom };

struct VMTorBridgeFacts {
    QString labelEN, labelTR;
};
const VMTorBridgeFacts& facts(VMTorBridgeMode);

struct VMTorExitCountry {
    QString code; // two lower-case letters; empty: the fastest circuit
    QString labelEN, labelTR;
    bool operator==(const VMTorExitCountry&) const = default;

    // An empty code becomes "auto", so the identifier isn't empty either.
    QString id() const { return code.isEmpty() ? QStringLiteral("auto") : code; }
    static const QList<VMTorExitCountry>& presets();
};
