/*
 * Mounts a resumed guest's shared folders again, and keeps a warning about absent host folders on
 * show only while it holds. A mount that fails ends as a log line and a warning. The warning about
 * absent folders reads a flag that a background loop refreshes; the loop holds that flag weakly
 * and ends when the warning has let go of it or the machine is no longer active.
 */
#include "VexoVM/Controller/Guests/SharedMounts.h"
#include "Platform/Foundation/Characters.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Guests/VMStudioGuests.h"
#include "VexoVM/Controller/Shared/MachineConditions.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include "VexoVMCore/Guests/GuestFiles.h"
#include "VexoVMCore/Runtime/VZConfigurationBuilder.h"
#include <QCoroTimer>

static QCoro::Task<> logInAndMount(VMStudioViewModel& studio, QUuid id) {
    const VMMachineSpec machine = studio.requireMachine(id);
    // Guests of other systems are turned down before the wait of up to 30 seconds for a login.
    if (machine.guestOS != VMGuestOS::linux || !co_await studio.guests().answersWithin(id, std::chrono::seconds(30)))
        throw Declined();
    const auto result = co_await studio.guests().runUnlogged(id, {renderGuestFile("mount-shares.sh")});
    if (!result.succeeded()) throw Platform::Error(Platform::lastWords(result.standardError));
}

QCoro::Task<> mountSharesAgain(VMStudioViewModel& studio, QUuid id) {
    const auto failure = co_await Platform::Failure::of(logInAndMount(studio, id));
    // Checked after the attempt, which can outlast the guest's run: once it is down, there is
    // nothing left to mount.
    if (!failure || studio.work().quitting().stop_requested() || !facts(studio.status(id).state).isActive) co_return;
    studio.logger.info("Shared folders aren't mounted again: " + failure.text(), "vm");
    const QString name = studio.requireMachine(id).name;
    studio.warn({.text = vexoText("'{0}' has resumed. Its shared folders must be mounted again inside the guest.",
                                  "'{0}' devam ediyor. Paylaşılan klasörler misafirde yeniden bağlanmalı.", {name}),
                 .machine = id,
                 .holds = whileUp(studio, id)});
}

using IsMissing = Platform::Published<bool>;

static QCoro::Task<> watchFolders(VMStudioViewModel& studio, QUuid id, std::weak_ptr<IsMissing> news) {
    while (!news.expired() && facts(studio.status(id).state).isActive) {
        co_await QCoro::sleepFor(std::chrono::seconds(3));
        // Looked up anew in each round, so that edited folders count; the machine may be gone
        // after the sleep.
        const auto folders = studio.machine(id).value_or(VMMachineSpec()).sharedFolders;
        const QStringList absent = co_await Platform::inBackground(VZConfigurationBuilder::absentFolders, folders);
        // Locked for the assignment alone: the warning may have gone during the sleep or the check
        // of the folders.
        if (const auto isMissing = news.lock()) *isMissing = !absent.isEmpty();
    }
}

void tellOfMissingFolders(VMStudioViewModel& studio, const QUuid& id, const QString& why) {
    // Starts as true, so that the warning stands before the first check, three seconds later.
    const auto isMissing = std::make_shared<IsMissing>(true);
    studio.warn({.text = why, .machine = id, .holds = [isMissing, isUp = whileUp(studio, id)] {
                     return **isMissing && isUp();
                 }});
    // Others see a folder as a disk that was made of it, and keep what they have.
    if (studio.abilities(studio.requireMachine(id)).liveShares) Platform::spawn(watchFolders(studio, id, isMissing));
}
