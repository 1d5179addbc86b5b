#pragma once
#include "Platform/Foundation/Error.h"
#include <QCoroTask>
#include <QUuid>
#include <functional>

// What an operation that was carried out says of itself.
struct Outcome {
    QString text = {};                // for the person who asked; may be empty
    QUuid created = {};               // the machine or other record that it made, if any
    bool goesOn = false;              // it has only begun, as in "Downloading…"
    std::function<bool()> holds = {}; // given: the text is taken back when this is no longer so
    QString lacks = {};               // what is amiss with it, for a script: the news tell that apart
};

// It was not carried out, and nothing is wrong: the person cancelled, or there was nothing to do it to. The text, if
// there is one, says so calmly.
struct Declined : Platform::Error {
    explicit Declined(QString text = {}, bool isAdvice = false) : Error(std::move(text)), isAdvice(isAdvice) {}
    bool isAdvice; // what to do about it, which stays until it is closed
};

// Something that is asked of the studio. It returns only when it was carried out, else it throws: Declined, or what
// went wrong. It tells no news of itself; VMStudioViewModel::request does that for a person.
using Operation = QCoro::Task<Outcome>;
