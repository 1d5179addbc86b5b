/*
 * Reads the text in a picture with Tesseract and returns its lines with their places and
 * confidence. `recognizeText` flattens the picture to grey, has `modelsFor` turn the language tags
 * into model names, and passes both to `performRecognition`. The accurate way tries an enlarged
 * copy first, and only that attempt's errors are caught.
 */
#include "Platform/Foundation/Error.h"
#include "VexoKit/Vision/OnWhite.h"
#include "VexoKit/Vision/VexoVisionServices.h"
#include <QLocale>
#include <tesseract/baseapi.h>
#include <tesseract/resultiterator.h>

extern "C" void omp_set_max_active_levels(int levels);

QString VexoOCRResult::fullText() const {
    QStringList texts;
    for (const VexoOCRLine& line : lines) texts << line.text;
    return texts.join(u'\n');
}

// Never empty: Tesseract crashes without a language.
static QByteArray modelsFor(const QStringList& languages) {
    // Looked up once per process, so a model installed later is seen only after a restart.
    static const QStringList installed = [] {
        tesseract::TessBaseAPI engine;
        engine.Init(nullptr, "eng"); // finds the folder of models even where this one is missing
        std::vector<std::string> names;
        engine.GetAvailableLanguagesAsVector(&names);
        QStringList models;
        for (const std::string& name : names)
            if (name != "osd") models << QString::fromStdString(name);
        return models;
    }();
    if (installed.isEmpty())
        throw Platform::Error("No language for text recognition is installed (tesseract-ocr-eng).");
    QStringList models;
    for (const QString& tag : languages) {
        const QString code = QLocale::languageToCode(QLocale(tag).language(), QLocale::ISO639Part2T);
        // "tr-TR" becomes "tur", matched at the start of the models' names. An empty code has to
        // be kept out, as its pattern would match every model.
        if (!code.isEmpty()) models += installed.filter(QRegularExpression("^" + code));
    }
    return (models.isEmpty() ? installed : models).join(u'+').toUtf8();
}

static VexoOCRResult performRecognition(const QImage& grey, const QByteArray& models) {
    omp_set_max_active_levels(0); // its threads wait for each other, which takes ten times as long on a busy host
    tesseract::TessBaseAPI engine;
    if (grey.isNull() || engine.Init(nullptr, models.constData()) != 0)
        throw Platform::Error("Text recognition couldn't be started.");
    engine.SetPageSegMode(tesseract::PSM_AUTO);
    // Lines of a `QImage` are padded to four bytes: 101 grey pixels take 104, so the line length
    // is passed beside the width.
    engine.SetImage(grey.constBits(), grey.width(), grey.height(), 1, int(grey.bytesPerLine()));
    engine.SetSourceResolution(200);
    if (engine.Recognize(nullptr) != 0) throw Platform::Error("Text recognition failed.");

    VexoOCRResult result;
    constexpr auto level = tesseract::RIL_TEXTLINE;
    const double width = grey.width(), height = grey.height();
    // Declared after `engine`, whose results it points into, so that it is destroyed first.
    const std::unique_ptr<tesseract::ResultIterator> line(engine.GetIterator());
    for (bool hasLine = bool(line); hasLine; hasLine = line->Next(level)) {
        const QString text = QString::fromUtf8(std::unique_ptr<char[]>(line->GetUTF8Text(level)).get()).trimmed();
        int left = 0, top = 0, right = 0, bottom = 0;
        if (text.isEmpty() || !line->BoundingBox(level, &left, &top, &right, &bottom)) continue;
        // Tesseract counts from the top: in a picture 1000 high, a line from 100 to 150 gets y
        // 0.85 and height 0.05. As these are shares, an enlarged copy gives the same places.
        result.lines << VexoOCRLine{
            text,
            {left / width, 1 - bottom / height, (right - left) / width, (bottom - top) / height},
            line->Confidence(level) / 100};
    }
    return result;
}

VexoOCRResult VexoVisionServices::recognizeText(const QImage& image, const QStringList& languages, bool accurate) {
    const QImage grey = onWhite(image, QImage::Format_Grayscale8);
    const QByteArray models = modelsFor(languages);
    // A screen's letters are smaller than those that the models learnt from.
    const int factor = std::clamp(6000 / std::max({grey.width(), grey.height(), 1}), 1, 3);
    // A longest side of 1920 gives factor 3, 2560 gives 2 and 4000 gives 1, which leaves nothing
    // to enlarge, so the plain attempt below is the only one.
    if (accurate && factor > 1 && !grey.isNull()) {
        try {
            const QImage enlarged = grey.scaled(grey.size() * factor, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
            return performRecognition(enlarged.convertToFormat(QImage::Format_Grayscale8), models);
        } catch (const std::exception&) {
            // The last attempt's failure is the one to tell.
        }
    }
    return performRecognition(grey, models);
}
