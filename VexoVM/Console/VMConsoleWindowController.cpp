#include "VexoVM/Console/VMConsoleWindowController.h"

struct VMConsoleWindowController::Private {};

VMConsoleWindowController::VMConsoleWindowController(VMStudioViewModel&, const VexoAppMenuController&)
    : m(std::make_unique<Private>()) {}
VMConsoleWindowController::~VMConsoleWindowController() = default;
void VMConsoleWindowController::showConsole(const QUuid&) {}
void VMConsoleWindowController::closeConsole(const QUuid&) {}
void VMConsoleWindowController::updateWindowTitle(const VMMachineSpec&) {}
