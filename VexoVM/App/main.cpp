#include <QApplication>

int main(int argc, char** argv) {
    const QStringList arguments(argv + 1, argv + argc);
    const bool headless = arguments.contains(QStringLiteral("--headless"));
    if (!headless && !qEnvironmentVariableIsSet("DISPLAY") && !qEnvironmentVariableIsSet("WAYLAND_DISPLAY") &&
        !qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) {
        qCritical("VexoVM needs a display. Start it in a desktop session, or without a window: --headless");
        return 1;
    }
    if (headless) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    QApplication::setApplicationName(QStringLiteral("VexoVM"));
    return application.exec();
}
