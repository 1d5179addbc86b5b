#pragma once
#include "Platform/Desktop/Desktop.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/Operation.h"
#include <QUrl>

// In the desktop's file manager. Where there is none, the failure names the folder.
inline Outcome openFolder(Platform::Desktop& desktop, const QString& folder) {
    if (desktop.open(QUrl::fromLocalFile(folder))) return {};
    throw Platform::Error(
        vexoText("No file manager could be opened for {0}", "{0} için dosya yöneticisi açılamadı", {folder}));
}
