#include "VexoVMCore/Disks/ExportTarget.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include <QSet>
#include <mutex>

static std::mutex targetsLock;
static QSet<QString> targets;

ExportTarget::ExportTarget(const QString& path) : file(Platform::GuestGround::newFile(path)), m_place(file.path()) {
    const std::lock_guard lock(targetsLock);
    if (targets.contains(m_place))
        throw Platform::Error(vexoText("Another machine is being exported to {0}. Choose another name.",
                                       "Başka bir makine şuraya aktarılıyor: {0}. Başka bir ad seçin.", {path}));
    targets.insert(m_place);
}

ExportTarget::~ExportTarget() {
    const std::lock_guard lock(targetsLock);
    targets.remove(m_place);
}
