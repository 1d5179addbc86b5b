#include "VexoVMCore/Machines/VMSharedFolder.h"
#include <QDir>

QString VMSharedFolder::folderName() const { return QDir(hostPath).dirName(); }
