#pragma once
#include "VexoVMCore/Machines/VMArchitecture.h"
#include <QList>
#include <optional>

struct VMMachineSpec;

// Which machines can start from an image, by the boot loaders that are in it.
struct BootLoaders {
    QList<VMArchitecture> byUEFI;
    bool byBIOS = false; // has a boot sector with code, which only a PC runs
    QString needsEntry;  // the path of the only one, where no firmware looks unless its variables say so
    bool operator==(const BootLoaders&) const = default;

    // Gives the machine a firmware that finds one of them, and another processor only where its own has none. One that
    // can start from the image as it is stays as it is.
    void suit(VMMachineSpec& machine) const;

    // Blocks. Nothing is found in an image that can't be read, or in a disc of which the end is missing.
    static BootLoaders of(const QString& image, const std::optional<QString>& qemuImg);
};
