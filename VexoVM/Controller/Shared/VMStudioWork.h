#pragma once
#include "VexoVM/Controller/VMStudioViewModel.h"
#include "VexoVMCore/Disks/Unrecorded.h"
#include "VexoVMCore/Disks/VMDiskWork.h"
#include "VexoVMCore/Disks/VMMachineClaim.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include <QElapsedTimer>
#include <variant>

// What operations on machines' files share, so that a kill at any moment leaves neither files without a record nor a
// record without files. For operations, not for views.
class VMStudioWork : public Platform::TaskOwner {
public:
    explicit VMStudioWork(VMStudioViewModel& studio) : m_studio(studio) {}

    // Hand it to long work, and start nothing once it is set.
    std::stop_token quitting() const { return m_quitting.get_token(); }
    void beginQuitting(); // and tells the person what that cuts off
    // What quitting costs is told at once, and from the next launch on until somebody has closed it.
    void lose(const QString& loss);
    void recall(const QStringList& losses);
    QStringList losses() const; // with what a kill at this moment would cost
    QStringList inProgress() const;
    bool getsOn() const; // with any of that, without a guest that may never come

    // The studio shows that something long is under way while the guard lives.
    [[nodiscard]] auto beBusy() {
        ++m_busyCount;
        m_studio.isBusy = true;
        return atExit([this] { m_studio.isBusy = --m_busyCount > 0; });
    }

    // Machines are hibernated one after another, and quitting goes on with that.
    [[nodiscard]] auto hibernateSeveral() {
        ++m_hibernations;
        return atExit([this] { --m_hibernations; });
    }
    bool hibernatesSeveral() const { return m_hibernations > 0; }

    // One machine after the other. A guest can keep its QEMU from ever answering, and a question may stand for hours:
    // so the next one's turn also comes when a step is late, which goes on meanwhile. Returns what went wrong, once all
    // are over.
    struct Turns {
        std::chrono::milliseconds patience = std::chrono::milliseconds::max();
        std::chrono::seconds pause = {}; // between two
        std::stop_token givenUp = {};    // no more turns
    };
    QCoro::Task<QStringList> inTurn(QList<VMMachineSpec> machines, std::function<Operation(QUuid)> step, Turns turns);
    std::chrono::milliseconds hibernationPatience = std::chrono::minutes(1);

    // The news have a line with this text while this lives, and with the percentage of the disk work that reports to
    // it. Without a text they say nothing.
    class Progress {
    public:
        Progress(VMStudioWork& work, const QString& text, const QUuid& machine);
        Progress(const Progress&) = delete;
        ~Progress() {
            if (m_hasStudio) m_news.close(m_line);
        }
        void leaveToGuest(const QString& text) const;
        VMDiskWork diskWork() const; // stops when the studio quits, or somebody cancels it: from now on they can

    private:
        VMStudioNews& m_news;
        const Platform::Lifetime::Token m_hasStudio;
        quint64 m_line = 0;
        Platform::Lifetime m_lifetime;
        std::stop_source m_stop;
        const std::stop_callback<std::function<void()>> m_quits;
    };
    [[nodiscard]] Progress showProgress(const QString& text, const QUuid& machine = {}) {
        return {*this, text, machine};
    }

    // Work on the files of a machine at rest, off the main thread: `work` gets its claim, its current record and a
    // VMDiskWork. The machine stays claimed while the result exists: store first what was done.
    template<class T> struct Finished {
        VMMachineClaim claim;
        T result;
    };
    template<class F, class R = std::invoke_result_t<F&, VMMachineClaim, VMMachineSpec, VMDiskWork>,
             class T = std::conditional_t<std::is_void_v<R>, std::monostate, R>>
    QCoro::Task<Finished<T>> workOnFiles(QUuid id, VMMachineClaim::Use use, F work, QString progressText = {}) {
        mustBeReadyFor(use, id);
        const auto busy = beBusy();
        const auto progress = showProgress(progressText, id);
        // Also when it succeeds: a look at the disks that began earlier would bring the old state back.
        const auto measured = atExit([this] { m_studio.refreshDiskAndHibernationCache(); });
        VMMachineClaim claim = co_await Platform::inBackground(VMMachineClaim::takeFromCompaction,
                                                               m_studio.requireMachine(id).bundlePath, use);
        // Looked up anew: who held the machine until now may have changed or deleted it. The claim isn't const, so
        // that the background lets go of its copy before the result is there.
        auto run = [work, claim, machine = m_studio.requireMachine(id), report = progress.diskWork()]() mutable {
            report.mustGoOn = [claim] { claim.mustStillBeAlone(); };
            return work(claim, machine, report);
        };
        Finished<T> finished{claim, {}};
        if constexpr (std::is_void_v<R>)
            co_await Platform::inBackground(std::move(run));
        else
            finished.result = co_await Platform::inBackground(std::move(run));
        co_return finished;
    }

    // A question or a panel, which somebody sits before: what fails right after it is read right away.
    template<class T> QCoro::Task<T> attended(QCoro::Task<T> question) {
        QElapsedTimer time;
        time.start();
        T answer = co_await question;
        m_attendedTime += time.elapsed();
        co_return answer;
    }
    qint64 attendedTime() const { return m_attendedTime; } // so far, in milliseconds

    // One file or folder. Declines when the person dismisses the panel.
    QCoro::Task<QString> chooseFile(Platform::OpenPanel panel);
    // Where to save something. Declines as well when a file there isn't to be replaced.
    QCoro::Task<QString> chooseTarget(Platform::SavePanel panel, QUuid machine = {});

    // Waits until the inventory names what was done, and the files that were made for it. Throws when it can't.
    QCoro::Task<> stored(QStringList newFiles = {});
    // Removes what its record no longer names; mark it as unrecorded before. Throws when something is left. What
    // another record names too stays, and is returned. What is being read goes after that.
    QCoro::Task<QStringList> discard(QStringList paths,
                                     std::function<void(const QStringList&)> remove = Unrecorded::remove);
    // While the guard lives, nobody's discarding takes these away.
    [[nodiscard]] auto reading(QStringList paths) {
        m_beingRead += paths;
        return atExit([this, paths] {
            for (const QString& path : paths) m_beingRead.removeOne(path);
            if (!m_discardedMeanwhile.isEmpty())
                Platform::spawn(discardOrWarn(std::exchange(m_discardedMeanwhile, {})));
        });
    }
    // Records a snapshot that was just taken, below the active one. `retain` then takes those that are too many out of
    // the record and returns them: their files go.
    QCoro::Task<> addSnapshot(QUuid id, VMSnapshot snapshot, std::function<QList<VMSnapshot>(VMMachineSpec&)> retain);
    // At the front of the list, and stored. Links, ssh and web addresses find a machine by its name, however
    // it is typed: a new one gets a number where that is taken.
    QCoro::Task<> addMachine(VMMachineSpec machine);
    QString freeName(const QString& wanted, const QUuid& own = {}) const; // its own name isn't taken
    // Where new machines go: into the chosen folder, or the usual one while that is away.
    QCoro::Task<QString> storageRoot();
    // A machine that `make` builds off the main thread below the storage folder, added and shown.
    QCoro::Task<VMMachineSpec> importMachine(std::function<VMMachineSpec(QString root, VMDiskWork)> make,
                                             QString progressText = {});

private:
    VMStudioViewModel& m_studio;
    std::stop_source m_quitting;
    int m_busyCount = 0, m_hibernations = 0;
    qint64 m_attendedTime = 0;
    QStringList m_beingRead, m_discardedMeanwhile;
    QStringList m_losses; // what quitting has cost
    std::optional<Platform::Observation> m_closing;
    QCoro::Task<> discardOrWarn(QStringList paths);
    void mustBeReadyFor(VMMachineClaim::Use use, const QUuid& id) const; // it may still be set up
};

// A name may come from a stranger's archive or link: on one line, and without signs that turn what follows it around.
QString plainName(QString name);
QString inventoryIsUnsaved(); // what the person is told, as in the next
QString liesElsewhere(const QString& wanted, const QString& name, const QString& folder);
Declined stillSettingUp(const QString& name);
QString forwardsRemark(const QList<VMPortForwardRule>& imported); // what follows the news of an import; may be empty
void setDiskSize(VMMachineSpec& machine, qint64 sizeGB);
