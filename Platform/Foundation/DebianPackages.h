#pragma once
#include <QString>

// How a person gets a program that is missing. Only Debian's names of packages are known.
namespace Platform::DebianPackages {

bool canBeInstalled();                    // there is an apt
QString install(const QString& packages); // the command; without apt "tor (Debian)"

} // namespace Platform::DebianPackages
