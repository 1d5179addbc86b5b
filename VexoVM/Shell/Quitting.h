#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"

// Ends the application without hurting a guest. All that it has to ask is asked before anything is waited for.
class Quitting : public Platform::TaskOwner {
public:
    explicit Quitting(VMStudioViewModel& studio) : m_studio(studio) {}

    // Only a person is asked anything. `successor` is a program that takes over: machines keep their memory for it.
    QCoro::Task<> begin(Asker by, QString successor = {});
    std::function<void()> onPointOfNoReturn; // nothing holds it back any more
    bool isOver() const { return *m_phase == Phase::finished; }
    bool isLogout() const { return m_isLogout; }
    std::chrono::milliseconds patience = std::chrono::minutes(2); // with answers, once somebody may have left
    QString successor() const { return m_isLogout ? QString() : m_successor; }

private:
    VMAppQuitBehavior chosenBehavior() const;
    QCoro::Task<std::optional<bool>> askHow(); // whether machines are hibernated; none: not at all
    QCoro::Task<std::optional<bool>> askWhetherToFinishWork();
    // Tells of problems `since` then. Throws when somebody has decided otherwise meanwhile.
    QCoro::Task<> workIsFinished(std::chrono::steady_clock::time_point since);
    struct AtStake {
        QList<VMMachineSpec> running = {};
        QString whyNotHibernate = {};
        std::optional<bool> hibernate = {}; // none: that is for the person to say
    };
    QCoro::Task<AtStake> atStake();
    QCoro::Task<std::optional<bool>> askWhetherToHibernate(AtStake machines);
    QStringList lossesOfRestart() const;
    QCoro::Task<QString> whyNotHibernate(); // empty when nothing speaks against it
    QCoro::Task<Platform::AlertAnswer> ask(Platform::Alert alert);

    enum class Phase { running, asking, finishingWork, ending, finished };
    VMStudioViewModel& m_studio;
    Platform::Published<Phase> m_phase{Phase::running};
    QString m_successor;
    bool m_isLogout = false; // desktops wait for a program only while they see a window of it
};
