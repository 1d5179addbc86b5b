#pragma once
#include "Platform/Foundation/Json.h"
#include "VexoKit/Texts/VexoLanguage.h"

// One step from a released version to the next.
struct VexoReleaseLogRecord {
    QString timestamp;
    QString app;
    QString fromVersion = QStringLiteral("0.0.0");
    QString toVersion = QStringLiteral("1.0.0");
    qint64 fromBuild = 0;
    qint64 toBuild = 100;
    QString bumpKind = QStringLiteral("patch");
    QString section = QStringLiteral("Changed");
    QString summary;
    QStringList details;
    QMap<QString, QString> summaryI18n; // by language code
    QMap<QString, QStringList> detailsI18n;
    QString gitCommit;
    bool operator==(const VexoReleaseLogRecord&) const = default;
    static void fields(auto& f) {
        using R = VexoReleaseLogRecord;
        f.field("timestamp", &R::timestamp);
        f.field("app", &R::app);
        f.field("fromVersion", &R::fromVersion);
        f.field("toVersion", &R::toVersion);
        f.field("fromBuild", &R::fromBuild);
        f.field("toBuild", &R::toBuild);
        f.field("bumpKind", &R::bumpKind);
        f.field("section", &R::section);
        f.field("summary", &R::summary);
        f.field("details", &R::details);
        f.field("gitCommit", &R::gitCommit);
        f.field("summary_i18n", &R::summaryI18n);
        f.field("details_i18n", &R::detailsI18n);
    }

    QString id() const {
        return QStringLiteral("%1-%2-%3-%4").arg(timestamp, app, toVersion, QString::number(toBuild));
    }
    QString shortDate() const { return timestamp.left(10); }
    QString localizedSummary(VexoLanguage language) const;
    QStringList localizedDetails(VexoLanguage language) const;
};

// The history of releases, newest first: one record a line, those that can't be read left out.
namespace VexoReleaseLogReader {

QList<VexoReleaseLogRecord> loadBundled(const QString& app = {}); // what the running program brings along
QList<VexoReleaseLogRecord> load(const QString& path, const QString& app = {});

} // namespace VexoReleaseLogReader
