/*
 * Encodes text as a QR code with libqrencode and paints its dark modules onto a white image.
 */
#include "VexoVM/Phones/QRCode.h"
#include <memory>
#include <qrencode.h>

QImage renderQRCodeImage(const QString& text) {
    const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
        QRcode_encodeString8bit(text.toUtf8().constData(), 0, QR_ECLEVEL_M), QRcode_free);
    if (!code) return {};
    constexpr int margin = 4;
    const int modules = code->width;
    QImage image(modules + 2 * margin, modules + 2 * margin, QImage::Format_RGB32);
    image.fill(Qt::white);
    // The lowest bit of each data byte marks a dark module; the other bits are masked off.
    for (int y = 0; y < modules; ++y)
        for (int x = 0; x < modules; ++x)
            if (code->data[y * modules + x] & 1) image.setPixelColor(margin + x, margin + y, Qt::black);
    return image;
}
