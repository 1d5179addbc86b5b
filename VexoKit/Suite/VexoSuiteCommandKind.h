#pragma once
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Identity/Products.h"

// How a command is carried out.
enum class VexoSuiteCommandExecutionStyle {
    headlessFeature, // without showing the application
    overlayOrMiniUI, // in a small panel of it
    openUI           // in its main window
};

// Every command of the suite, by the application that carries it out.
#define VEXO_COMMANDS(name, symbol, ...) __VA_ARGS__
enum class VexoSuiteCommandKind : quint8 { VEXO_SUITE(VEXO_NOTHING, VEXO_COMMANDS, VEXO_NAME) };
template<> inline constexpr int Platform::caseLimit<VexoSuiteCommandKind> = 139;

constexpr VexoSuiteCommandExecutionStyle executionStyle(VexoSuiteCommandKind kind) {
    using enum VexoSuiteCommandExecutionStyle;
#define VEXO_STYLE(name, style) style,
    constexpr VexoSuiteCommandExecutionStyle styles[]{VEXO_SUITE(VEXO_NOTHING, VEXO_COMMANDS, VEXO_STYLE)};
#undef VEXO_STYLE
    return styles[size_t(kind)];
}
#undef VEXO_COMMANDS

constexpr bool isHeadlessFeature(VexoSuiteCommandKind kind) {
    return executionStyle(kind) == VexoSuiteCommandExecutionStyle::headlessFeature;
}
