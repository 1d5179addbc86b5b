/*
 * Decides whether and how the application ends, and carries that out. begin() asks through
 * askHow(): first whether work in progress is to be finished, then whether machines are hibernated
 * or shut down; after waiting for the work it may ask again about what has changed. The coroutines
 * share m_phase, which can change while they are suspended, so they test it again when they
 * resume: a quit that nobody can be asked about overtakes one that is still asking. An empty
 * optional means that the quit is called off.
 */
#include "VexoVM/Shell/Quitting.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Shared/VMStudioWork.h"
#include <QCoreApplication>

// What never keeps its memory. The question about quitting says so of all such machines, and its answer may be
// remembered; but "Hibernate & Restart" promises it.
QStringList Quitting::lossesOfRestart() const {
    // A burner session is tested for first, so it yields one line whatever its abilities are.
    // Machines that can hibernate yield none.
    QStringList losses;
    for (const VMMachineSpec& machine : m_studio.activeRunningMachines())
        if (m_studio.status(machine.id).isBurnerSession)
            losses << vexoText("The burner copy of '{0}' is thrown away.",
                               "'{0}' makinesinin tek kullanımlık kopyası silinir.", {machine.name});
        else if (!m_studio.abilities(machine).hibernate)
            losses << vexoText(
                "'{0}' can't be hibernated, and is shut down: what isn't saved in its programs is lost.",
                "'{0}' hazırda bekletilemez ve kapatılır: programlarında kaydedilmemiş olanlar kaybolur.",
                {machine.name});
    return losses;
}

QCoro::Task<QString> Quitting::whyNotHibernate() {
    QStringList losses;
    if (!m_successor.isEmpty()) losses = lossesOfRestart();
    constexpr auto later = VMRuntimeController::RoomWhen::afterQuitting; // what that cuts off leaves its room to them
    for (const auto reasons = co_await m_studio.runtimeController.whyNotHibernated(later);
         const auto& [id, reason] : reasons.asKeyValueRange())
        if (const auto machine = m_studio.machine(id))
            losses << vexoText("'{0}' can't be hibernated now, and is shut down instead. {1}",
                               "'{0}' şu anda hazırda bekletilemiyor, onun yerine kapatılır. {1}",
                               {machine->name, reason});
    // Open shared files count as a reason too, so atStake() then leaves the decision open even if
    // hibernating is the chosen behaviour.
    losses += m_studio.runtimeController.openSharedFiles();
    co_return losses.join(u'\n');
}

// A request that can't wait overtakes the question.
QCoro::Task<Platform::AlertAnswer> Quitting::ask(Platform::Alert alert) {
    alert.isForAllWindows = true;
    // The question holds only during Phase::asking, so begin() overtakes it simply by setting
    // another phase.
    return m_studio.ask(alert, {.holds = [this] { return *m_phase == Phase::asking; }});
}

// Yields true to finish the work first, false to quit without waiting for it (also when there is
// no work), and none to stay.
QCoro::Task<std::optional<bool>> Quitting::askWhetherToFinishWork() {
    const QStringList work = m_studio.work().inProgress();
    if (work.isEmpty()) co_return false;
    const bool canFinish = m_studio.work().getsOn();
    Platform::Alert alert{
        .message = vexoText("Quit before this is finished?", "Bu bitmeden çıkılsın mı?"),
        .information = work.join(u'\n'),
        .style = Platform::Alert::Style::warning,
        .buttons = {{.title = vexoText("Quit Now", "Şimdi Çık"), .destructive = true},
                    {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = !canFinish}}};
    if (canFinish)
        alert.buttons.prepend({.title = vexoText("Finish, Then Quit", "Bitir, Sonra Çık"), .isDefault = true});
    // Counts buttons as if all three were there. With three, 0 finishes, 1 quits now and 2
    // cancels. With two, 3 - 2 adds 1, so Quit Now (0) becomes 1 and Cancel (1) becomes 2.
    const qsizetype chosen = (co_await ask(alert)).button + 3 - alert.buttons.size();
    if (chosen == 2) co_return std::nullopt;
    co_return chosen == 0;
}

// People may think better of it meanwhile, or lose patience: who quits again is asked anew.
QCoro::Task<> Quitting::workIsFinished(std::chrono::steady_clock::time_point since) {
    const auto isWaiting = [this] { return *m_phase == Phase::finishingWork; };
    m_phase = Phase::finishingWork;
    m_studio.news.add({.kind = VMNews::notice,
                       .text = vexoText("VexoVM quits once this is finished.", "Bu bitince VexoVM'den çıkılacak."),
                       .holds = isWaiting,
                       .action = VMNews::Action{vexoText("Cancel", "Vazgeç"), [this] { m_phase = Phase::running; }}});
    // The wait ends when the work no longer gets on or the phase has changed. Each time `patience`
    // runs out before that, open questions are given up: nobody may be there to answer them, and
    // work could wait on them for good.
    const auto isOver = [&] { return !isWaiting() || !m_studio.work().getsOn(); };
    while (!co_await Platform::until(*this, patience, isOver)) m_studio.giveUpQuestions();
    // Another phase means that Cancel was clicked or that another begin() took over. The begin()
    // that waits here catches this and leaves the phase as it is.
    if (!isWaiting()) throw Declined();
    // Whoever left it to that has gone, and the news are about to go too.
    for (const VMNews& news : QList(m_studio.news.all()))
        if (news.kind == VMNews::problem && news.toldAt > since && !news.holds) m_studio.work().lose(news.text);
    // askHow() may put one more question, which holds only in this phase, and begin() goes on only
    // if it finds this phase.
    m_phase = Phase::asking;
}

QCoro::Task<std::optional<bool>> Quitting::askWhetherToHibernate(AtStake machines) {
    // A restart offers no shutdown: button 0 hibernates and anything else calls the restart off,
    // so false never comes from this branch.
    if (!m_successor.isEmpty()) {
        const Platform::AlertAnswer answer = co_await ask(confirmation(
            vexoText("Restart VexoVM all the same?", "VexoVM yine de yeniden başlatılsın mı?"),
            machines.whyNotHibernate, vexoText("Hibernate & Restart", "Hazırda Beklet ve Yeniden Başlat")));
        co_return answer.button == 0 ? std::optional(true) : std::nullopt;
    }
    QStringList names;
    for (const auto& machine : machines.running) names << machine.name;
    const QString count = QString::number(names.size()), list = names.join(", ");
    Platform::Alert alert{
        .message = vexoText("{0} VM(s) running — Hibernate before quitting?",
                            "{0} VM çalışıyor — Çıkmadan önce hazırda bekletilsin mi?", {count}),
        .information =
            vexoText("Active VMs: {0}.\n\nHibernating saves full RAM state to disk so you can resume where you were "
                     "next time (Burner, NVMe & legacy BIOS VMs are shut down).",
                     "Etkin VM'ler: {0}.\n\nHazırda bekletme tüm RAM durumunu diske kaydeder; bir sonraki açılışta "
                     "kaldığınız yerden devam edersiniz (tek kullanımlık, NVMe ve eski BIOS'lu VM'ler kapatılır).",
                     {list}),
        .buttons = {{.title = vexoText("Hibernate & Quit", "Hazırda Beklet ve Çık"), .isDefault = true},
                    {.title = vexoText("Shut Down & Quit", "Kapat ve Çık")},
                    {.title = vexoText("Cancel", "Vazgeç"), .cancels = true}},
        .suppression =
            vexoText("Remember my choice (changeable in Settings)", "Seçimimi hatırla (Ayarlar'dan değiştirilebilir)")};
    if (!machines.whyNotHibernate.isEmpty()) {
        alert.style = Platform::Alert::Style::warning;
        alert.information += "\n\n" + machines.whyNotHibernate;
        // With something to lose, Cancel (2) takes the default from Hibernate & Quit (0). The
        // indexes follow the order of the list above.
        alert.buttons[0].isDefault = false;
        alert.buttons[2].isDefault = true;
    }
    const Platform::AlertAnswer answer = co_await ask(alert);
    // Cancel is button 2. It returns before the choice is stored, so a ticked box is remembered
    // only with an answer that quits.
    if (answer.button > 1) co_return std::nullopt;
    const bool hibernate = answer.button == 0;
    if (answer.suppressed)
        m_studio.updateSettings([hibernate](VexoVMSettings& settings) {
            settings.appQuitBehavior =
                hibernate ? VMAppQuitBehavior::hibernateAndQuit : VMAppQuitBehavior::powerOffAndQuit;
            settings.autoHibernateOnQuit = hibernate;
        });
    co_return hibernate;
}

// Who has just had all machines hibernated, and quits before the last one's turn, doesn't want that one shut down.
VMAppQuitBehavior Quitting::chosenBehavior() const {
    const VMAppQuitBehavior chosen = m_studio.settings->appQuitBehavior;
    const bool hibernates = chosen == VMAppQuitBehavior::powerOffAndQuit && m_studio.work().hibernatesSeveral();
    return hibernates ? VMAppQuitBehavior::hibernateAndQuit : chosen;
}

// Leaves `hibernate` empty where the person has to decide: when the setting says `ask`, or when
// something speaks against hibernating. A chosen shutdown needs no reasons, and with no machine
// running there is nothing to ask about, so these two skip whyNotHibernate().
QCoro::Task<Quitting::AtStake> Quitting::atStake() {
    AtStake machines{.running = m_studio.activeRunningMachines()};
    const auto behavior = m_successor.isEmpty() ? chosenBehavior() : VMAppQuitBehavior::hibernateAndQuit;
    if (behavior == VMAppQuitBehavior::powerOffAndQuit)
        machines.hibernate = false;
    else if (machines.running.isEmpty())
        machines.hibernate = true;
    else {
        machines.whyNotHibernate = co_await whyNotHibernate();
        if (behavior != VMAppQuitBehavior::ask && machines.whyNotHibernate.isEmpty()) machines.hibernate = true;
    }
    co_return machines;
}

// Everything is asked before the work is waited for: by its end, the person has left.
QCoro::Task<std::optional<bool>> Quitting::askHow() {
    const std::optional<bool> finishesWork = co_await askWhetherToFinishWork();
    if (!finishesWork) co_return std::nullopt;
    // Taken before the next question, so that problems told while it stands are picked up by
    // workIsFinished() too.
    const auto since = std::chrono::steady_clock::now();
    // Active machines, not just running ones: one that was on its way up at this point isn't new
    // afterwards.
    const QList<VMMachineSpec> known = m_studio.activeMachines();
    const AtStake asked = co_await atStake();
    std::optional<bool> hibernate = asked.hibernate;
    if (!hibernate) hibernate = co_await askWhetherToHibernate(asked);
    if (!hibernate || !*finishesWork) co_return hibernate;

    co_await workIsFinished(since);
    const AtStake now = co_await atStake();
    const auto isNew = [&](const VMMachineSpec& machine) {
        return std::ranges::find(known, machine.id, &VMMachineSpec::id) == known.end();
    };
    // A second question is due if hibernating was agreed on with no reasons against it and now
    // there are some. Once reasons have been shown, they count as accepted.
    const bool losesMore = *hibernate && asked.whyNotHibernate.isEmpty() && !now.whyNotHibernate.isEmpty();
    // now.hibernate is tested for being there, not for being true: if no question would arise now,
    // the first answer stands. It also stands if nothing more is lost and each running machine was
    // known before.
    if (now.hibernate || (!losesMore && std::ranges::none_of(now.running, isNew))) co_return hibernate;
    try { // nobody could answer that before, and perhaps nobody is there now
        co_return co_await Platform::withTimeout(askWhetherToHibernate(now), patience);
    } catch (const Platform::TimedOut&) {
        // Without an answer in time, hibernating is the choice that keeps the machines' memory.
        co_return true;
    }
}

QCoro::Task<> Quitting::begin(Asker by, QString successor) {
    const bool asks = m_studio.canBeAsked(by);
    if (!asks) {
        // Set before the machines go down, so that the hook which closes their consoles already
        // finds it.
        m_isLogout = true;
        m_studio.quitUnattended();
    }
    if (*m_phase == Phase::ending || *m_phase == Phase::finished) {
        // The session and the host go on once this returns, whoever was the first to quit.
        if (!asks) co_await Platform::until(*this, Platform::withoutLimit, [this] { return isOver(); });
        co_return;
    }
    if (*m_phase == Phase::asking && asks) {
        m_studio.desktop.activate(); // the question stands already, perhaps behind other windows
        co_return;
    }
    m_successor = successor;
    // What happens if nobody can be asked: each setting but powerOffAndQuit hibernates, `ask`
    // included.
    std::optional<bool> hibernate = chosenBehavior() != VMAppQuitBehavior::powerOffAndQuit;
    if (asks) {
        m_phase = Phase::asking;
        try {
            hibernate = co_await askHow();
        } catch (const Declined&) {
            co_return; // overtaken
        }
        // An unattended quit has gone past this one while it was asking, and the phase now belongs
        // to that one.
        if (*m_phase != Phase::asking) co_return;
        if (!hibernate) {
            m_phase = Phase::running;
            co_return;
        }
    }
    m_phase = Phase::ending;
    if (onPointOfNoReturn) onPointOfNoReturn();
    // Those too that are on their way up or down: none is cut off.
    if (m_studio.activeMachines().isEmpty())
        m_studio.cleanupBackgroundServicesBeforeExit();
    else
        co_await m_studio.shutdownAllForTermination(*hibernate, asks);
    // This releases the unattended callers that wait above for isOver().
    m_phase = Phase::finished;
    QCoreApplication::exit(); // not quit(), which a window may refuse
}
