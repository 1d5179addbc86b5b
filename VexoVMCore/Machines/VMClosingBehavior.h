#pragma once
#include <QString>

// What becomes of running machines when their console window is closed, and when the application quits.
enum class VMConsoleCloseBehavior { ask, hibernate, keepRunning, shutdown };
enum class VMAppQuitBehavior { ask, hibernateAndQuit, powerOffAndQuit };

struct VMClosingFacts {
    QString labelEN, labelTR;
};
const VMClosingFacts& facts(VMConsoleCloseBehavior);
const VMClosingFacts& facts(VMAppQuitBehavior);
