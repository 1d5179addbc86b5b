#include "VexoVMCore/Guests/GuestFiles.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/OwnFiles.h"
#include <QRegularExpression>

QString renderGuestFile(const QString& name, const QHash<QString, QString>& values) {
    static const QRegularExpression key = [] {
        Q_INIT_RESOURCE(GuestFiles);
        return QRegularExpression(QStringLiteral(R"(\{\{(\w+)\}\})"));
    }();
    const QString text = QString::fromUtf8(OwnFiles::read(QStringLiteral(":/guests/") + name));
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : key.globalMatch(text)) {
        Q_ASSERT(values.contains(match.captured(1)));
        result += text.mid(done, match.capturedStart() - done) + values.value(match.captured(1));
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}
