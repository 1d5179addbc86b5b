#pragma once
#include <QDir>
#include <QStandardPaths>
#include <QTemporaryDir>

// Gives this program a home of its own: nothing that it does reaches the user's files, settings or keyring.
inline void moveHomeTo(const QTemporaryDir& home) {
    if (!home.isValid()) qFatal("no temporary folder for the tests");
    const auto under = [&](const char* variable, const char* folder) {
        const QString path = home.filePath(QString::fromLatin1(folder));
        QDir().mkpath(path);
        QFile::setPermissions(path, QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        qputenv(variable, path.toLocal8Bit());
    };
    // What takes long to make, as the guest with SSH does, outlives the test.
    if (!qEnvironmentVariableIsSet("VEXO_TEST_CACHE"))
        qputenv("VEXO_TEST_CACHE",
                QFile::encodeName(QStandardPaths::writableLocation(QStandardPaths::GenericCacheLocation)) +
                    "/VexoVM-tests");
    under("HOME", "home");
    under("XDG_CONFIG_HOME", "config");
    under("XDG_DATA_HOME", "data");
    under("XDG_CACHE_HOME", "cache");
    under("XDG_STATE_HOME", "state");
    under("XDG_RUNTIME_DIR", "run");
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + qgetenv("XDG_RUNTIME_DIR") + "/bus"); // there is none
    qputenv("LANG", "en_US.UTF-8");
    qunsetenv("LC_ALL");
    qunsetenv("LANGUAGE");
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
}
