/*
 * Guesses the web scheme of a forwarded port, lists the ready-made rules and reads typed port
 * numbers.
 */
#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include <QRegularExpression>
#include <QSet>

QString VMPortForwardRule::webScheme() const {
    static const QSet<quint16> secure{443, 8443}, others{22, 3306, 3389, 5432, 5555, 5900, 6379};
    static const QRegularExpression web(QStringLiteral("\\b(web|http)\\b"), QRegularExpression::CaseInsensitiveOption);
    // Asked first, so a label with "https" wins even on a port listed as something else, such as
    // 22.
    if (secure.contains(guestPort) || label.contains(QStringLiteral("https"), Qt::CaseInsensitive))
        return QStringLiteral("https");
    // Port 5432 labelled "Web admin" gives http; labelled "Webmin" it gives nothing, as the
    // pattern wants a whole word.
    return others.contains(guestPort) && !web.match(label).hasMatch() ? QString() : QStringLiteral("http");
}

const QList<VMPortForwardRule::Preset>& VMPortForwardRule::quickPresets() {
    static const QList<Preset> presets{
        {QStringLiteral("SSH"), 2222, 22},           {QStringLiteral("HTTP Web"), 8080, 80},
        {QStringLiteral("HTTPS"), 8443, 443},        {QStringLiteral("Dev Server"), 3000, 3000},
        {QStringLiteral("PostgreSQL"), 5433, 5432},  {QStringLiteral("MySQL"), 3307, 3306},
        {QStringLiteral("Redis"), 6380, 6379},       {QStringLiteral("Windows RDP"), 3390, 3389},
        {QStringLiteral("Android ADB"), 5555, 5555}, {QStringLiteral("Home Assistant"), 8123, 8123},
    };
    return presets;
}

std::optional<quint16> VMPortForwardRule::parsePort(const QString& typed) {
    bool isNumber = false;
    const int port = typed.toInt(&isNumber);
    // toInt() passes over blanks around a number, hence the comparison: "80 " is refused. 0
    // passes.
    if (!isNumber || typed != typed.trimmed() || port < 0 || port > 65535) return {};
    return quint16(port);
}
