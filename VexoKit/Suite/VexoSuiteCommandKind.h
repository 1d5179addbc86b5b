#pragma once
#include "Platform/Foundation/Enum.h"
#include "VexoKit/Suite/VexoSuiteApp.h"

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
#define VEXO_STYLE(name, style, ...) style,
    constexpr VexoSuiteCommandExecutionStyle styles[]{VEXO_SUITE(VEXO_NOTHING, VEXO_COMMANDS, VEXO_STYLE)};
#undef VEXO_STYLE
    return styles[size_t(kind)];
}

constexpr bool isHeadlessFeature(VexoSuiteCommandKind kind) {
    return executionStyle(kind) == VexoSuiteCommandExecutionStyle::headlessFeature;
}

// The application that carries the command out.
VexoSuiteApp target(VexoSuiteCommandKind kind);
// The arguments of its command-line tool, as the table of products writes them; empty where the tool can't do it.
QStringView commandLine(VexoSuiteCommandKind kind);
