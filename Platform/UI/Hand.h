#pragma once
#include <functional>
class QObject;

namespace UI {

// A person's hand is slower than the program. So in all of its windows
// - a key that is held goes on moving, scrolling and typing, but acts only once;
// - a press means what stood there when the hand began to move. It is lost where the click before it has brought
//   something else, as the first half of a double click does, and where a window has just come or gone by itself;
// - what is typed reaches the question or sheet in front, also after a click beside it;
// - a click acts on what stands in the fields, the word that is still being composed included.
QObject* rulesForHands(); // an event filter for the application

// For a window that comes to the front. By itself it waits while somebody types: they mean the one before, and "cd
// Doc", Tab, Return would choose what a question warns of. What a click, a shortcut or Return has led to comes at once.
// Asked for again, it comes only once.
void onceNobodyTypes(QObject* window, const std::function<void()>& come);

// A widget whose keys act elsewhere, as in a guest. It gets all of them: one that is let go and pressed anew, as X
// servers tell of a key that is held, would stay up there.
struct HandsKeysOn {
    virtual ~HandsKeysOn() = default;
};

} // namespace UI
