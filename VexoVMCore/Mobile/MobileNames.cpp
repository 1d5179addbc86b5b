#include "VexoVMCore/Mobile/MobileNames.h"
#include "Platform/Foundation/Characters.h"
#include <QUrl>
#include <climits>

using namespace Qt::StringLiterals;

static QString printable(QString text) {
    return text.removeIf([](QChar c) { return c.unicode() < 32 || c.unicode() == 127; }).trimmed();
}

QString sanitizeDisplayName(const QString& name, const QString& fallback) {
    const QString shown = Platform::firstCharacters(printable(name), 64, 4096);
    return shown.isEmpty() ? fallback : shown;
}

QString sanitizeUploadedFilename(const QString& requested) {
    static const QRegularExpression strayPercent(u"%(?![0-9A-Fa-f]{2})"_s), saysNothing(u"^[_.]*$"_s);
    QString path = requested.contains(strayPercent) ? requested : QUrl::fromPercentEncoding(requested.toUtf8());
    QString name = path.replace(u'\\', u'/').section(u'/', -1, -1, QString::SectionSkipEmpty);
    name = Platform::firstCharacters(printable(name.replace(u".."_s, u"_"_s)), 180, NAME_MAX);
    return name.contains(saysNothing) ? u"mobile-drop.bin"_s : name;
}
