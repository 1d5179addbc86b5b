#include "VexoVMCore/Mobile/MobilePairingPayload.h"
#include <QUrl>

using namespace Qt::StringLiterals;

QString MobilePairingPayload::pairingURI() const {
    const auto escaped = [](const QString& value) {
        return QString::fromLatin1(QUrl::toPercentEncoding(value, ":@/?"));
    };
    return u"vexovm-pair://v%1?host=%2&port=%3&pin=%4&name=%5"_s.arg(
        QString::number(protocolVersion), escaped(hostAddress), QString::number(port), escaped(pin), escaped(hostName));
}

std::optional<MobilePairingPayload> MobilePairingPayload::parse(const QString& uri) {
    const QUrl url(uri.trimmed(), QUrl::StrictMode);
    if (!url.isValid() || url.scheme() != u"vexovm-pair") return {};
    QHash<QString, QString> items;
    for (const QByteArray& item : url.query(QUrl::FullyEncoded).toLatin1().split('&'))
        if (const qsizetype sign = item.indexOf('='); sign >= 0)
            items[QUrl::fromPercentEncoding(item.left(sign)).toLower()] = QUrl::fromPercentEncoding(item.mid(sign + 1));

    const QString host = items[u"host"_s].trimmed(), name = items[u"name"_s].trimmed();
    const QString pin = items[u"pin"_s].trimmed(), port = items[u"port"_s];
    const QList<uint> digits = pin.toUcs4();
    if (host.isEmpty() || port != port.trimmed() || port.toUShort() == 0) return {};
    if (digits.size() != 6 || !std::ranges::all_of(digits, [](uint digit) { return QChar::isNumber(digit); }))
        return {};
    bool hasVersion = false;
    const qint64 version = url.host().remove(u'v').toLongLong(&hasVersion);
    return MobilePairingPayload{hasVersion ? version : 1, name.isEmpty() ? host : name, host, port.toUShort(), pin};
}
