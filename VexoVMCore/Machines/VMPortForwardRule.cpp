#include "VexoVMCore/Machines/VMPortForwardRule.h"
#include <QRegularExpression>
#include <QSet>

QString VMPortForwardRule::webScheme() const {
    static const QSet<quint16> secure{443, 8443}, plain{80, 3000, 4200, 5000, 5173, 8000, 8080, 8081, 8123, 8888};
    static const QRegularExpression web(QStringLiteral("\\b(web|http)\\b"), QRegularExpression::CaseInsensitiveOption);
    if (secure.contains(guestPort) || label.contains(QStringLiteral("https"), Qt::CaseInsensitive))
        return QStringLiteral("https");
    return plain.contains(guestPort) || web.match(label).hasMatch() ? QStringLiteral("http") : QString();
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
    if (!isNumber || typed != typed.trimmed() || port < 0 || port > 65535) return {};
    return quint16(port);
}
