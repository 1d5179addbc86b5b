#pragma once
#include "Platform/Foundation/Error.h"
#include <memory>
#include <optional>
#include <stop_token>

// The right to open a machine's files. One holder has it at a time, and whatever reads or changes the files of a
// machine at rest asks for the claim as proof. Copies are the same claim; the machine is free when the last is gone.
// None is given while a guest of another studio runs from them: where machines lie on a drive in the network, a second
// computer may list them too.
//
// Whoever passes a claim on keeps it until the machine's record says what was done:
//
//   const auto claim = VMMachineClaim::take(machine.bundlePath, VMMachineClaim::Use::snapshot);
//   const auto work = [=] { return createSnapshot(claim, machine, name, notes); };
//   const VMSnapshot made = co_await Platform::inBackground(work);
class VMMachineClaim {
public:
    enum class Use { running, compacting, importing, growing, cloning, exporting, snapshot, deleting };

    // Throws VMMachineBusy if the machine is taken, and Files::Error if its drive doesn't answer, which this waits for.
    static VMMachineClaim take(const QString& bundlePath, Use use);
    // Takes a machine for something that a person waits for. A compaction gives way at its next chunk, which this waits
    // for too.
    static VMMachineClaim takeFromCompaction(const QString& bundlePath, Use use);
    static VMMachineClaim takeForStart(const QString& bundlePath) {
        return takeFromCompaction(bundlePath, Use::running);
    }
    static std::optional<Use> holder(const QString& bundlePath); // who has the machine now

    // Throws std::logic_error unless the path is the claimed bundle or something in it.
    void mustCover(const QString& path) const;
    // Throws VMMachineBusy once a guest of another studio runs: nothing keeps that from starting one meanwhile.
    void mustStillBeAlone() const;
    std::stop_token giveWay() const;          // somebody waits for this machine
    static void keepOtherGuestsOut(int disk); // for as long as that descriptor is open

private:
    VMMachineClaim() = default;
    struct Holder;
    std::shared_ptr<Holder> m_holder;
};

class VMMachineBusy : public Platform::Error {
public:
    explicit VMMachineBusy(VMMachineClaim::Use holder);
    explicit VMMachineBusy(const QString& disk); // which runs elsewhere
    VMMachineClaim::Use holder = VMMachineClaim::Use::running;
};
