/*
 * Needs VEXO_VERSION and VEXO_BUILD to be string literals when compiled.
 */
#include "VexoKit/Log/VexoAppVersion.h"

VexoAppVersion VexoAppVersion::current() { return {QStringLiteral(VEXO_VERSION), QStringLiteral(VEXO_BUILD)}; }
