#pragma once
#include <QImage>
#include <QPainter>

// What is transparent would count as black.
inline QImage onWhite(QImage image, QImage::Format format) {
    image.setDevicePixelRatio(1);
    QImage flat(image.size(), QImage::Format_RGB32);
    flat.fill(Qt::white);
    if (!flat.isNull()) QPainter(&flat).drawImage(0, 0, image);
    return flat.convertToFormat(format);
}
