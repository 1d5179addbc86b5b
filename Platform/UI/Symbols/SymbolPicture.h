#pragma once
#include <QColor>
#include <QPainter>
#include <QPixmap>
#include <QString>

// Symbols are named pictures in one colour ("play.fill"). Symbols.qrc lists them.
namespace UI {

bool hasSymbol(const QString& name);

// A square picture, `side` logical pixels wide. An unknown name gives a dashed box, so that it is seen and mended.
QPixmap symbolPixmap(const QString& name, double side, const QColor& color, double devicePixelRatio);

// Draws the symbol in the largest square that fits, centred.
void drawSymbol(QPainter& painter, const QRectF& place, const QString& name, const QColor& color);

} // namespace UI
