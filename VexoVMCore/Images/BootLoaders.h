#pragma once
#include "VexoVMCore/Machines/VMArchitecture.h"
#include <QList>
#include <optional>

// Which machines can start from an image, by the boot loaders that are in it.
struct BootLoaders {
    QList<VMArchitecture> byUEFI;
    bool byBIOS = false; // has a boot sector with code, which only a PC runs
    bool operator==(const BootLoaders&) const = default;

    // Blocks. Nothing is found in an image that can't be read.
    static BootLoaders of(const QString& image, const std::optional<QString>& qemuImg);
};
