#pragma once
#include <QString>

// The English of what vexoText has lately said in another language, also where that is a part of the text: for a peer
// that is told in English what people here read in theirs.
QString vexoTextInEnglish(const QString& text);

// Has it found there though it looks like a label: "no answer" is a reason, which stands at the end of others.
void vexoTextIsAReason(const QString& text);
