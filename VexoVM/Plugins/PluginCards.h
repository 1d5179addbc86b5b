/*
 * Declares the catalogue and installed plug-in cards, with the category title they share with
 * other views.
 */
#pragma once
#include "Platform/UI/View.h"
#include "VexoVMCore/Plugins/VMInstalledPlugin.h"

class VMStudioViewModel;

QString title(VMPluginCategory category);
UI::View CatalogPluginCard(VMStudioViewModel& studio, const VMPluginManifest& manifest);
UI::View InstalledPluginCard(VMStudioViewModel& studio, const VMInstalledPlugin& plugin);
