/*
 * Describes a display size that can be offered under a label.
 */
#pragma once
#include <QList>
#include <QString>

struct VMDisplayPreset {
    QString id, label;
    qint64 width = 0, height = 0;
    bool operator==(const VMDisplayPreset&) const = default;

    static const QList<VMDisplayPreset>& allPresets();
};
