#pragma once
#include "Platform/Foundation/Error.h"
#include <QUuid>
#include <functional>

// Who wants something of the studio. Only a person at its windows can be asked back: what would be a question for them
// is a refusal, in its own words, for everyone else. So whatever may ask takes this along.
enum class Asker {
    person,
    link,          // or another program
    confirmedLink, // with --yes, which nobody but the user can add: it also does what needs a yes and loses nothing
    phone,
    launch, // and whatever else happens by itself
    logout, // the session or the program ends, and waits for no answer
};

// What a question is about, and whose it is.
struct QuestionAbout {
    QUuid machine = {}; // one question at a time about it: the latest takes the place of the one before
    Asker by = Asker::person;
    bool isBeforeStart = false;       // it closes when the machine is forced off meanwhile
    QString refusal = {};             // for who can't be asked, where the question's own words wouldn't do
    std::function<bool()> holds = {}; // given: the question closes when this is no longer so, as declined. It may read
                                      // any Published value
};

// What a question says to who can't answer it, or has only taken note of it. As news it goes with what it is about.
struct Refused : Platform::Error {
    Refused(const QString& question, QuestionAbout about)
        : Error(about.refusal.isEmpty() ? question : about.refusal)
        , about(std::move(about)) {}
    QuestionAbout about;
};
