#pragma once
#include <QImage>
#include <QStringList>

struct VexoOCRLine {
    QString text;
    QRectF boundingBox; // in shares of the picture's sides, from its lower left corner
    float confidence = 0;
    bool operator==(const VexoOCRLine&) const = default;
};

struct VexoOCRResult {
    QList<VexoOCRLine> lines;
    bool operator==(const VexoOCRResult&) const = default;
    QString fullText() const;
};

// What a picture looks like from afar, whatever its size.
struct VexoFeaturePrint {
    QList<float> values;
    double distance(const VexoFeaturePrint& other) const; // 0 for the same, 1 for black against white
};

// Reads and compares pictures. It takes its time: not for the main thread. Failures are Platform::Error.
namespace VexoVisionServices {

// `languages` are tags such as "tr-TR"; without any that is installed it reads with all that are. Where the accurate
// way fails, the fast one is tried.
VexoOCRResult recognizeText(const QImage& image, const QStringList& languages, bool accurate);
VexoFeaturePrint featurePrint(const QImage& image);
// What moves `target` onto `source`, in pixels, with y upwards. Nothing where they have no features to go by.
QPointF translationalOffset(const QImage& source, const QImage& target);

} // namespace VexoVisionServices
