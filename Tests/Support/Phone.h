#pragma once
#include "Tests/Support/Command.h"
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>

// A phone of the mobile bridge, played by curl.
struct Phone {
    struct Answer {
        int status = 0;
        QString body;
        QJsonValue operator[](const char* key) const { return QJsonDocument::fromJson(body.toUtf8())[key]; }
        QString told() const { return QString::number(status) + u' ' + (*this)["message"].toString(); }
    };

    quint16 port = 0;
    QString token = {};

    // The route is "GET vms"; a body that begins with "@" is that file.
    Answer ask(const QString& route, const QString& body = {}, QStringList options = {}) const {
        if (!body.isNull()) options << "--data-binary" << body;
        if (!token.isEmpty())
            options << "-H"
                    << "Authorization: BEARER  " + token;
        options << "-sg"
                << "--noproxy"
                << "*"
                << "-w"
                << "%{http_code}"
                << "-X" << route.section(u' ', 0, 0)
                << QString("http://127.0.0.1:%1/api/v1/").arg(port) + route.section(u' ', 1);
        const QString output = runCommand("curl", options).output;
        return {output.right(3).toInt(), output.chopped(3)};
    }
    Answer pair(const QString& pin, const QString& name = "Ayşe's phone") {
        const QJsonObject request{{"pin", pin}, {"deviceName", name}, {"platform", "Android"}};
        const Answer answer = ask("POST pair", QString::fromUtf8(QJsonDocument(request).toJson()));
        token = answer["bearerToken"].toString();
        return answer;
    }
};
