#include "VexoVMCore/Disks/ExportTarget.h"
#include "Platform/Foundation/NewFile.h"
#include "VexoKit/Texts/VexoText.h"
#include <QFileInfo>
#include <QSet>
#include <mutex>

static std::mutex targetsLock;
static QSet<QString> targets;

static QString placeBehindLinks(const QString& path) {
    const QFileInfo file(Platform::NewFile::placeOf(path));
    return QFileInfo(file.path()).canonicalFilePath() + u'/' + file.fileName();
}

ExportTarget::ExportTarget(const QString& path) : m_place(placeBehindLinks(path)) {
    const std::lock_guard lock(targetsLock);
    if (targets.contains(m_place))
        throw Platform::Error(vexoText("Another machine is being exported to " + path + ". Choose another name.",
                                       "Başka bir makine şuraya aktarılıyor: " + path + ". Başka bir ad seçin."));
    targets.insert(m_place);
}

ExportTarget::~ExportTarget() {
    const std::lock_guard lock(targetsLock);
    targets.remove(m_place);
}
