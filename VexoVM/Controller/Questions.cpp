// The one place where somebody is asked something.
#include "VexoVM/Controller/Shared/Patience.h"
#include "VexoVM/Controller/Studio.h"

bool VMStudioViewModel::canBeAsked(Asker by) const {
    return by == Asker::person && desktop.isSeen() && (!*isEnding || *m->isQuittingAttended);
}

QCoro::Task<Platform::AlertAnswer> VMStudioViewModel::ask(Platform::Alert question, QuestionAbout about) {
    // Refused means that nobody could be asked at all; Declined, further down, means that the
    // question fell away or was turned down. Callers can tell the two apart by type.
    if (!canBeAsked(about.by)) throw Refused(question.message, about);
    // A newer question about the same machine displaces the older one, whatever either of them
    // says. Without a machine, only a question with the same text does.
    const QString subject = about.machine.isNull() ? question.message + question.information : about.machine.toString();
    const int turn = ++m->questionsAsked;
    m->questions.set(subject, turn);
    const auto answered = atExit([&] {
        // If question 4 has taken the subject over from question 3, the entry holds 4 when 3
        // unwinds, and has to stay.
        if (m->questions.value(subject) == turn) m->questions.remove(subject);
    });
    // The lifetime is looked at first, as everything after it reads members. A question asked
    // before quitting began falls once isEnding changes.
    question.stands = [this, alive = lifetime(), turn, subject, about, wasEnding = *isEnding] {
        return alive && m->questions.value(subject) == turn && *isEnding == wasEnding &&
               (about.machine.isNull() || machine(about.machine)) &&
               (!about.isBeforeStart || runStates.isStartAsked(about.machine)) && (!about.holds || about.holds());
    };
    if (!question.stands()) throw Declined();
    const Platform::AlertAnswer answer = co_await work().attended(desktop.ask(question));
    if (!question.stands()) throw Declined(); // it may have been answered in the same instant
    co_return answer;
}

// Without its entry a question's turn no longer matches, so stands() turns false and ask throws
// Declined.
void VMStudioViewModel::giveUpQuestions() { m->questions.setAll({}); }

Platform::Alert confirmation(const QString& question, const QString& consequence, const QString& action) {
    // The order of the buttons counts: confirmLoss takes button 0 for consent and anything else
    // for a refusal.
    return {.message = question,
            .information = consequence,
            .style = Platform::Alert::Style::warning,
            .buttons = {{.title = action, .destructive = true},
                        {.title = vexoText("Cancel", "Vazgeç"), .cancels = true, .isDefault = true}}};
}

QCoro::Task<> VMStudioViewModel::confirmLoss(QString question, QString consequence, QString action,
                                             QuestionAbout about) {
    const Platform::AlertAnswer answer = co_await ask(confirmation(question, consequence, action), about);
    if (answer.button != 0) throw Declined();
}

QString linkAsks() {
    return vexoText("A link or another program asks for this. Cancel if it wasn't you.",
                    "Bunu bir bağlantı veya başka bir program istiyor. Siz istemediyseniz vazgeçin.");
}

QCoro::Task<Platform::AlertAnswer> askWhoClicked(VMStudioViewModel& studio, Platform::Alert question,
                                                 QuestionAbout about) {
    const bool isLink = about.by == Asker::link || about.by == Asker::confirmedLink;
    // When no person can be asked either, ask is given the link as it is and throws Refused.
    if (!isLink || !studio.canBeAsked(Asker::person)) co_return co_await studio.ask(question, about);
    if (about.by == Asker::link) question.information += "\n\n" + linkAsks();
    const Patience patience;
    QuestionAbout here = about;
    // ask admits only Asker::person, so the copy goes in as one. The caller's own about stays as
    // it was, for the Refused below.
    here.by = Asker::person;
    here.holds = [holds = about.holds, lasts = patience.lasts()] { return lasts() && (!holds || holds()); };
    try {
        co_return co_await studio.ask(question, here);
    } catch (const Declined&) {
        // ask throws the same Declined for a question that ran out of time and for one that was
        // withdrawn. Only the first becomes Refused.
        if (patience.isOver()) throw Refused(question.message, about);
        throw;
    }
}
