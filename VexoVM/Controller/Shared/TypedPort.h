#pragma once
#include "Platform/Foundation/Error.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Machines/VMPortForwardRule.h"

// What a person typed into a field. Blanks around it don't matter; what is no port is refused by its name.
inline quint16 typedPort(const QString& typed) {
    if (const auto port = VMPortForwardRule::parsePort(typed.trimmed())) return *port;
    throw Platform::Error(vexoText("'{0}' isn't a port.", "'{0}' bir port değil.", {typed}));
}
