#pragma once
#include "VexoVMCore/Runtime/VMRuntimeController.h"
#include "VexoVMCore/Runtime/VMSession.h"
#include <QTemporaryDir>

// A run on a Platform::VirtualMachine.
class VMRuntimeController::ActiveSession final : public VMSession {
public:
    using VMSession::VMSession;
    ~ActiveSession() override;

    const std::shared_ptr<Platform::VirtualMachine>& virtualMachine() const { return m_machine; }
    std::optional<Platform::NetworkCard> networkCard() const override { return m_machine->configuration().network; }

    QCoro::Task<> pause() override;
    QCoro::Task<> resume() override;
    QCoro::Task<> copyDisk(QString target) override {
        return m_machine->copyDisk(specSnapshot.diskImagePath(), target);
    }
    QCoro::Task<> hibernate(); // or waits for the one under way
    bool canBeSaved() const;
    bool hasSharedFilesOpen() const override { return canBeSaved() && m_machine->hasSharedFilesOpen(); }
    // For its memory. Throws when there is none, or when its drive says nothing for so long.
    QCoro::Task<> promiseRoom(std::chrono::seconds patience, RoomWhen when = RoomWhen::now);
    void giveRoomBack() { m_room.reset(); }

    // What changes while it runs: LiveChanges.cpp.
    QCoro::Task<> attachImage(QString path, Disc kind);
    QCoro::Task<> detachImage();
    QCoro::Task<int> share(QList<VMSharedFolder> folders);
    QCoro::Task<qint64> setMemoryTarget(qint64 targetMB);
    std::optional<qint64> lowerMemoryTarget(double fraction) const; // none where it is that low, or yet to answer
    QCoro::Task<QString> resizeDisplay(qint64 width, qint64 height, bool retinaHiDPI);

private:
    using State = Platform::VirtualMachine::State;

    QCoro::Task<> boot() override;
    QCoro::Task<> guestIsUp() override;
    QCoro::Task<> untilGuestEnds() override;
    QCoro::Task<> pressPowerButton() override;
    QCoro::Task<> answer() override;
    QCoro::Task<> pullPlug() override;
    QCoro::Task<> keepMemory(bool hibernates) override;
    VMRunState state() const override;
    VMRuntimeStatus status(const QString& message) const override;
    QString runningMessage() const override;
    VMRuntimeStatus lastStatus(bool workspaceRemoved) const override;

    QCoro::Task<> makeMachine();
    QCoro::Task<> launch();
    QCoro::Task<> restore();
    QCoro::Task<> goOn();
    QCoro::Task<> startAfresh();
    void mustStillRun() const;
    QCoro::Task<> saveMemory();
    static QCoro::Task<> showFirstFolder(std::shared_ptr<ActiveSession> self);
    QCoro::Task<int> showFolderAsDisk(); // the first that fits; returns their number
    QCoro::Task<> takeFolderDiskOut();
    QCoro::Task<bool> takesChanges() const;
    void machineChanged();

    std::shared_ptr<Platform::VirtualMachine> m_machine;
    Platform::Wakeup m_changed;       // the virtual machine's state
    std::optional<QString> m_failure; // why it ended by itself
    bool m_restores = false, m_hasBooted = false, m_isHibernated = false;
    bool m_isMemoryAway = false;                // from its file, and the guest not up yet
    std::optional<QFuture<void>> m_hibernation; // while one is under way, and once it has succeeded
    std::optional<Platform::PromisedRoom> m_room;

    struct HotPlugged {
        QString image, path; // as the virtual machine names it, and of the file
        Disc kind;
    };
    QList<HotPlugged> m_hotPlugged;
    qint64 m_memoryTargetMB = 0;
    bool m_isMemoryAsked = false; // for another target, which QEMU hasn't answered yet

    // The folders that the guest is to see. Where it sees them as a disk, one change at a time is made.
    QList<VMSharedFolder> m_folders = specSnapshot.sharedFolders;
    int m_folderChange = 0, m_shownFolderChange = -1;
    struct FolderDisk {
        std::shared_ptr<QTemporaryDir> copy; // what it is made of
        QString image;                       // as the virtual machine names it
        QStringList way;                     // the shared folders up to the one that it shows
    };
    std::optional<FolderDisk> m_folderDisk;
    Platform::Turns m_folderTurns;
    std::stop_source m_folderCopying;
};
