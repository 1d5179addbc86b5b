#include "Platform/Foundation/Files.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/FindNamed.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVM/Controller/Shared/Whereabouts.h"
#include "VexoVM/Controller/Stacks/VMStudioStacks.h"
#include "VexoVMCore/Blueprints/VMBlueprintCodec.h"
#include "VexoVMCore/Disks/VMManagerService.h"
#include "VexoVMCore/Machines/VMHostFit.h"

static VMBlueprintCodec::BlueprintDocument readBlueprint(const QString& path, VMArchitecture ownArchitecture) {
    const QByteArray yaml = Platform::GuestGround::openFile(path)->read(VMBlueprintCodec::largestFile + 1);
    return VMBlueprintCodec::decodeYAML(yaml, ownArchitecture);
}

static QString unknownKeysRemark(const QStringList& keys) {
    if (keys.isEmpty()) return {};
    const QString list = keys.join(", ");
    return u' ' + vexoText("Keys that mean nothing here: {0}", "Burada anlamı olmayan anahtarlar: {0}", {list});
}

Operation VMStudioStacks::importBlueprintYAML() {
    co_return co_await importBlueprintYAML(co_await studio.work().chooseFile({.extensions = {"yaml", "yml"}}));
}

// Each machine is stored as soon as it is made: those before a failure stay.
Operation VMStudioStacks::importBlueprintYAML(QString path, bool byLink) {
    const Whereabouts asked(studio);
    const auto busy = studio.work().beBusy();
    co_await studio.hostIsKnown();
    const auto document =
        co_await Platform::inBackground(readBlueprint, path, VMHostFit::ownArchitecture(*studio.hostCapabilities));
    if (document.vms.isEmpty())
        throw Platform::Error(vexoText("Blueprint YAML contained no VMs.", "YAML dosyasında VM tanımı bulunamadı.") +
                              unknownKeysRemark(document.unknownKeys));
    QList<QUuid> made;
    QList<VMPortForwardRule> forwards;
    for (const auto& request : document.vms) {
        if (studio.work().quitting().stop_requested()) throw Declined();
        VMMachineSpec machine = co_await Platform::inBackground(
            VMManagerService::createMachine, request, co_await studio.work().storageRoot(), *studio.hostCapabilities);
        machine.cameByLink = byLink;
        forwards << machine.portForwards;
        co_await studio.work().addMachine(machine);
        made << machine.id;
    }
    if (made.size() > 1)
        co_await createStack(freeNameAmong(*studio.stacks, plainName(document.stackName)),
                             "Imported from " + QFileInfo(path).fileName(), made, document.staggerSeconds);
    asked.leadTo(made.first());
    co_return {vexoText("Provisioned {0} VM(s) from blueprint '{1}'!", "'{1}' YAML şablonundan {0} VM oluşturuldu!",
                        {made.size(), document.stackName}) +
               unknownKeysRemark(document.unknownKeys) + forwardsRemark(forwards)};
}

Operation VMStudioStacks::exportBlueprintYAML(QString stackName, qint64 staggerSeconds, QList<VMMachineSpec> targets) {
    if (targets.isEmpty()) throw Declined();
    const QString path =
        co_await studio.work().chooseTarget({.name = VMManagerService::sanitizeBundleSlug(stackName) + "-vexovm.yaml"});
    co_await Platform::inBackground([=] {
        Platform::GuestGround::newFile(path).becomes(VMBlueprintCodec::encodeYAML(stackName, staggerSeconds, targets),
                                                     Platform::Files::sharedFile);
    });
    const QString file = QFileInfo(path).fileName();
    co_return {vexoText("Exported declarative blueprint: {0}", "YAML şablonu dışa aktarıldı: {0}", {file})};
}
