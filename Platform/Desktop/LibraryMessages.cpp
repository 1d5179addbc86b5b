#include "Platform/Desktop/LibraryMessages.h"
#include <gio/gio.h>

// Only our code knows its place in a file: Qt's packages are built without.
static void keepQt() {
    static const QtMessageHandler usual =
        qInstallMessageHandler([](QtMsgType type, const QMessageLogContext& context, const QString& text) {
            if (context.file || type == QtCriticalMsg || type == QtFatalMsg) usual(type, context, text);
        });
}

// Qt asks GTK for the look of many desktops.
static void keepGTK() {
    g_log_set_writer_func(
        [](GLogLevelFlags level, const GLogField* fields, gsize count, gpointer) {
            return level & (G_LOG_FLAG_FATAL | G_LOG_LEVEL_ERROR) ? g_log_writer_default(level, fields, count, nullptr)
                                                                  : G_LOG_WRITER_HANDLED;
        },
        nullptr, nullptr);
}

void Platform::keepLibrariesFromTheTerminal() {
    if (!qEnvironmentVariableIsSet("QT_LOGGING_RULES")) keepQt(); // else somebody looks for it
    if (!qEnvironmentVariableIsSet("G_MESSAGES_DEBUG")) keepGTK();
}
