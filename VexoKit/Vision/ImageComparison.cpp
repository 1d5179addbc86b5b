/*
 * Compares pictures in two ways: by a coarse print of their colours, and by the shift that lays
 * one onto the other. `featurePrint` makes what `distance` compares; `translationalOffset` leaves
 * the search to `bestMove`, which scores each candidate with `agreement`.
 */
#include "Platform/Foundation/Error.h"
#include "VexoKit/Vision/OnWhite.h"
#include "VexoKit/Vision/VexoVisionServices.h"
#include <cmath>

double VexoFeaturePrint::distance(const VexoFeaturePrint& other) const {
    Q_ASSERT(values.size() == other.values.size());
    double sum = 0;
    for (qsizetype i = 0; i < values.size(); ++i) sum += std::pow(values[i] - other.values[i], 2);
    // Dividing by the count keeps the result independent of the print's length: if half of the
    // values differ by 1, it is the root of 0.5, about 0.71.
    return std::sqrt(sum / double(values.size()));
}

VexoFeaturePrint VexoVisionServices::featurePrint(const QImage& image) {
    if (image.isNull()) throw Platform::Error("Could not compute image feature print.");
    constexpr int side = 16;
    const QImage tiny =
        onWhite(image, QImage::Format_RGB32).scaled(side, side, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    VexoFeaturePrint print;
    for (int i = 0; i < side * side; ++i) {
        const QColor color = tiny.pixelColor(i % side, i / side);
        print.values << color.redF() << color.greenF() << color.blueF();
    }
    return print;
}

// How many of their edges fall on each other once `target` is moved. Plain areas count for nothing: they would match
// anywhere.
static qint64 agreement(const QImage& source, const QImage& target, QPoint move) {
    const QRect common = source.rect() & target.rect().translated(move);
    qint64 sum = 0;
    // Starts one line in, as pixels are compared with those above and to the left. Without an
    // overlap the loops don't run and the sum is 0.
    for (int y = common.top() + 1; y <= common.bottom(); ++y) {
        const uchar *a = source.constScanLine(y), *aboveA = source.constScanLine(y - 1);
        const uchar *b = target.constScanLine(y - move.y()), *aboveB = target.constScanLine(y - move.y() - 1);
        // Steps of 50 in both pictures add 2500; a step of 50 against one of -50 takes 2500 off.
        for (int x = common.left() + 1, t = x - move.x(); x <= common.right(); ++x, ++t)
            sum += (a[x] - a[x - 1]) * (b[t] - b[t - 1]) + (a[x] - aboveA[x]) * (b[t] - aboveB[t]);
    }
    return sum;
}

// Every move is tried on small copies; each larger pair only corrects the answer.
static QPoint bestMove(const QImage& source, const QImage& target) {
    QPoint guess;
    int reach = std::max({source.width(), source.height(), target.width(), target.height()});
    // A longest side of 1000 goes through 500 and 250 to 125, where moves of up to 125 each way
    // are tried. On the way back the guess doubles, and 49 moves around it make up for the
    // rounding.
    if (reach > 128) {
        const auto halved = [](const QImage& image) {
            return image.scaled((image.size() / 2).expandedTo({1, 1}), Qt::IgnoreAspectRatio, Qt::SmoothTransformation)
                .convertToFormat(QImage::Format_Grayscale8);
        };
        guess = bestMove(halved(source), halved(target)) * 2;
        reach = 3;
    }
    QPoint best = guess;
    // Only a strictly better sum replaces the guess, so pictures without edges keep a move of 0.
    qint64 most = agreement(source, target, guess);
    for (int y = -reach; y <= reach; ++y)
        for (int x = -reach; x <= reach; ++x)
            if (const qint64 found = agreement(source, target, guess + QPoint(x, y)); found > most) {
                most = found;
                best = guess + QPoint(x, y);
            }
    return best;
}

QPointF VexoVisionServices::translationalOffset(const QImage& source, const QImage& target) {
    if (source.isNull() || target.isNull()) throw Platform::Error("Could not align the images.");
    const QPoint move =
        bestMove(onWhite(source, QImage::Format_Grayscale8), onWhite(target, QImage::Format_Grayscale8));
    // Measures from the lower edges instead of the upper ones: with heights 100 and 80 and a move
    // of 5 down, the target's bottom lies 100 - 80 - 5 = 15 above the source's.
    return QPointF(move.x(), source.height() - target.height() - move.y());
}
