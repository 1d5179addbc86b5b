/*
 * Declares the session that ties one QEMU process to the common life of a VMSession. The base
 * class drives the private overrides, while pause, resume and copyDisk can be called from outside.
 */
#pragma once
#include "Platform/Virtualization/QemuProcess.h"
#include "VexoVMCore/Runtime/VMSession.h"
#include <QTemporaryDir>

// A run of a PC with a legacy BIOS.
class QEMUSession final : public VMSession {
public:
    QEMUSession(const VMMachineSpec& machine, VMStartOptions options, QString program);

    QCoro::Task<> pause() override;
    QCoro::Task<> resume() override;
    QCoro::Task<> copyDisk(QString target) override { return m_process.copyDisk(specSnapshot.diskImagePath(), target); }
    std::optional<Platform::NetworkCard> networkCard() const override;

private:
    QCoro::Task<> boot() override;
    QCoro::Task<> untilGuestEnds() override;
    QCoro::Task<> pressPowerButton() override;
    QCoro::Task<> answer() override;
    QCoro::Task<> pullPlug() override;
    VMRunState state() const override;
    QString runningMessage() const override;
    VMRuntimeStatus lastStatus(bool workspaceRemoved) const override;

    QCoro::Task<> launch(QStringList arguments);
    void setPaused(bool paused);

    const QString m_program, m_socketPath;
    Platform::QemuProcess m_process;
    // Set by untilGuestEnds and read by lastStatus, so it means nothing before the process has
    // ended.
    Platform::ChildProcess::Exit m_exit;
    // Changed by setPaused alone, on QEMU's word, and not by pause() or resume() themselves.
    bool m_isPaused = false;
    std::shared_ptr<QTemporaryDir> m_sharedFolder; // the copy that the guest sees
};
