/*
 * Asks xdg-mime which program is the default for a type, in the background, as the answer comes
 * from a child process that has to be waited for.
 */
#include "Platform/Desktop/Handlers.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Tasks.h"
#include <QMimeDatabase>
#include <QStandardPaths>

namespace Platform {

using namespace Qt::StringLiterals;

static bool isRegistered(const QUrl& url) {
    // An https address becomes x-scheme-handler/https, a file the type that Qt finds for it.
    const QString type = url.isLocalFile() ? QMimeDatabase().mimeTypeForFile(url.toLocalFile()).name()
                                           : u"x-scheme-handler/"_s + url.scheme();
    const QString tool = QStandardPaths::findExecutable(u"xdg-mime"_s);
    if (type == u"text/plain" || tool.isEmpty()) return false;
    QByteArray program;
    const ChildProcess query({.program = tool,
                              .arguments = {u"query"_s, u"default"_s, type},
                              .output = {.handler = [&](const QByteArray& piece) { program += piece; }}});
    // Success alone isn't enough: without a default, xdg-mime may print nothing.
    return query.exit().result().ok() && !program.trimmed().isEmpty();
}

QCoro::Task<bool> hasHandler(QUrl url) { co_return url.isValid() && co_await inBackground(isRegistered, url); }

} // namespace Platform
