#include "VexoKit/Log/VexoAppVersion.h"

#ifndef VEXO_BUILD
#define VEXO_BUILD "100" // built from sources without their history
#endif

VexoAppVersion VexoAppVersion::current() { return {QStringLiteral(VEXO_VERSION), QStringLiteral(VEXO_BUILD)}; }
