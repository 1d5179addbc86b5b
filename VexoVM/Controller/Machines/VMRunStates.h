#pragma once
#include "Platform/Foundation/Published.h"
#include "VexoVMCore/Machines/VMRuntimeStatus.h"
#include <QUuid>

// Whether each machine runs. Its engine, its files and whoever starts it each know a part of that: they tell it here,
// and everybody else asks here.
class VMRunStates {
public:
    VMRuntimeStatus of(const QUuid& id) const;
    bool hasSavedMemory(const QUuid& id) const { return m_withMemory.contains(id); } // also after a start that failed
    int savedMemories() const { return int(m_withMemory.all().size()); }
    int runningCount() const;
    VMRuntimeStatus reported(const QUuid& id) const { return m_reports.value(id); } // by its engine alone

    // Returns what it had reported before.
    VMRuntimeStatus engineReported(const QUuid& id, VMRuntimeStatus status);
    void guestHasAddress(const QUuid& id, const QString& address);
    void filesSay(const QUuid& id, bool hasMemory);
    void filesSay(const QSet<QUuid>& withMemory);       // of all machines
    void filesChanged(const QUuid& id, bool hasMemory); // while it was at rest, which ends a failure too
    // From the request until its engine has started it. Whoever forces it off meanwhile ends that.
    void startAsked(const QUuid& id, bool burner = false) { m_asked.set(id, burner); }
    void startEnded(const QUuid& id) { m_asked.remove(id); }
    bool isStartAsked(const QUuid& id) const { return m_asked.contains(id); }
    VMRuntimeStatus withoutEngine(const QUuid& id) const; // whatever its engine reports: starting, or off
    void forget(const QUuid& id) { m_reports.remove(id); }

private:
    Platform::PublishedMap<QUuid, VMRuntimeStatus> m_reports;
    Platform::PublishedSet<QUuid> m_withMemory;
    Platform::PublishedMap<QUuid, bool> m_asked; // whether it is to be a burner run
};
