#pragma once
#include "Platform/Foundation/Files.h"
#include "Tests/Support/Eventually.h"
#include "Tests/Support/Unpacked.h"
#include <QRandomGenerator>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTemporaryDir>

// Somebody else's server, on a loopback address of its own.
class WebServer {
public:
    ~WebServer() {
        m_process.kill();
        m_process.waitForFinished();
    }
    QString host() const { return m_address.toString() + u':' + QString::number(m_port); }
    QUrl url(const QString& path) const { return QUrl("http://" + host() + u'/' + path); }

protected:
    WebServer() {
        QTcpServer probe;
        probe.listen(m_address);
        m_port = probe.serverPort();
    }
    void start(const QString& package, const QString& program, const QString& option, const QString& configuration) {
        const CommandResult folder = unpacked(package);
        if (!folder.ok) qFatal("%s", qPrintable(folder.error));
        Platform::Files::replace(m_folder.filePath("configuration"), configuration.toUtf8());
        m_process.setProcessChannelMode(QProcess::MergedChannels);
        m_process.setStandardOutputFile(m_folder.filePath("output"));
        m_process.start(folder.output + program, option.split(u' ') << m_folder.filePath("configuration"));
        const auto listens = [&] {
            QTcpSocket client;
            client.connectToHost(m_address, m_port);
            return client.waitForConnected();
        };
        if (!eventually(listens)) qFatal("%s", Platform::Files::read(m_folder.filePath("output")).constData());
    }

    QTemporaryDir m_folder;

private:
    QHostAddress m_address{0x7f010001 + QRandomGenerator::global()->bounded(0xfd0000u)};
    quint16 m_port = 0;
    QProcess m_process;
};

// Serves what is put into it. In `directives`, HOST stands for its own address.
class Nginx : public WebServer {
public:
    explicit Nginx(QString directives = {}) {
        const QString configuration = R"(daemon off; master_process off; pid %1/pid; events {}
            http { client_body_temp_path %1/t; proxy_temp_path %1/t; fastcgi_temp_path %1/t; uwsgi_temp_path %1/t;
                   scgi_temp_path %1/t; log_format short '$status $uri $http_authorization'; access_log %1/log short;
                   server { listen %2; root %1/www; %3 } })";
        start("nginx", "/usr/sbin/nginx", "-e stderr -c",
              configuration.arg(m_folder.path(), host(), directives.replace("HOST", host())));
    }
    void put(const QString& path, const QByteArray& bytes) const {
        const QString file = m_folder.filePath("www/" + path);
        Platform::Files::makeFolder(QFileInfo(file).path());
        Platform::Files::replace(file, bytes);
    }
    // A line for each request that has ended: its status, its path, and its authorization or "-".
    QString log() const { return QString::fromUtf8(Platform::Files::read(m_folder.filePath("log"))); }
};

class DockerRegistry : public WebServer {
public:
    DockerRegistry() {
        start("docker-registry", "/usr/bin/docker-registry", "serve",
              QString("{version: 0.1, storage: {filesystem: {rootdirectory: '%1'}}, http: {addr: '%2'}}")
                  .arg(m_folder.filePath("store"), host()));
    }
};

inline QByteArray randomFileContents(qsizetype size) {
    QByteArray bytes(size, 0);
    QRandomGenerator::global()->fillRange(reinterpret_cast<quint32*>(bytes.data()), size / 4);
    return bytes;
}
