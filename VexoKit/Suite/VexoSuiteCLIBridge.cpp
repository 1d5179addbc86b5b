#include "VexoKit/Suite/VexoSuiteCLIBridge.h"
#include "Platform/Foundation/DistributedNotifications.h"
#include "Platform/Foundation/LenientJson.h"
#include "VexoKit/Host/VexoProcessRunner.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <QRegularExpression>

namespace VexoSuiteCLIBridge {
namespace {

QString switchAction(const QString& payload) {
    const QString word = payload.toLower();
    if (QStringList{"on", "enable", "enabled", "true", "1"}.contains(word)) return QStringLiteral("on");
    if (QStringList{"off", "disable", "disabled", "false", "0"}.contains(word)) return QStringLiteral("off");
    return QStringLiteral("toggle");
}

using Pair = std::optional<std::pair<QString, QString>>;

// {"path":"a.db","sql":"select 1"}, a.db::select 1, or the query alone with the path as the name.
Pair pathAndQuery(const QString& payload, const QString& name) {
    const auto pair = [](const QString& path, const QString& query) {
        const QString first = path.trimmed(), second = query.trimmed();
        return first.isEmpty() || second.isEmpty() ? Pair() : Pair({first, second});
    };
    if (payload.isEmpty()) return {};
    if (payload.startsWith(u'{')) {
        const QJsonObject object = LenientJson::object(payload.toUtf8());
        const auto text = [&](const char* key, const char* other) {
            const QJsonValue value = object[QLatin1StringView(key)];
            return value.isString() ? value.toString() : object[QLatin1StringView(other)].toString();
        };
        if (const Pair found = pair(text("path", "file"), text("sql", "query"))) return found;
    }
    if (const qsizetype at = payload.indexOf(QStringLiteral("::")); at >= 0)
        if (const Pair found = pair(payload.left(at), payload.mid(at + 2))) return found;
    return pair(name, payload);
}

// The texts that a command brings, by the names that its arguments use.
class Texts {
public:
    explicit Texts(const VexoSuiteCommandEnvelope& envelope) {
        const QString payload = envelope.payload.value_or(QString()).trimmed();
        const QString name = envelope.targetName.value_or(QString()).trimmed();
        if (!payload.isEmpty()) m_texts.insert(QStringLiteral("payload"), payload);
        if (!name.isEmpty()) m_texts.insert(QStringLiteral("name"), name);
        if (envelope.targetPID.value_or(0) > 1)
            m_texts.insert(QStringLiteral("pid"), QString::number(*envelope.targetPID));
        m_texts.insert(QStringLiteral("switch"), switchAction(payload));
        if (const auto pair = pathAndQuery(payload, name)) {
            m_texts.insert(QStringLiteral("path"), pair->first);
            m_texts.insert(QStringLiteral("query"), pair->second);
        }
    }
    std::optional<QString> take(const QString& names) {
        for (const QString& name : names.split(u'|'))
            if (m_texts.contains(name)) return m_texts.take(name);
        return {};
    }

private:
    QMap<QString, QString> m_texts;
};

std::optional<QStringList> arguments(const QString& line, Texts texts) {
    QStringList arguments;
    for (const QString& word : line.split(u' ')) {
        const QString inner = word.mid(1, word.size() - 2);
        if (word.startsWith(u'{')) {
            const auto text = texts.take(inner.section(u'=', 0, 0));
            if (!text && !inner.contains(u'=')) return {};
            arguments.append(text.value_or(inner.section(u'=', 1)));
        } else if (word.startsWith(u'[')) {
            const auto text = texts.take(inner.section(u':', -1));
            if (text && inner.contains(u':')) arguments.append(inner.section(u':', 0, 0));
            if (text) arguments.append(*text);
        } else {
            arguments.append(word);
        }
    }
    return arguments;
}

VexoSuiteCommandResult runExecutable(const QString& path, const QStringList& arguments,
                                     const VexoProcessCancellation& cancellation) {
    const QString name = QFileInfo(path).fileName();
    VexoSuiteCommandResult result{.transport = {VexoSuiteCommandTransport::cli, name}};
    try {
        const auto run =
            VexoProcessRunner::run(path, arguments, {.captureFullStdout = true, .cancellation = cancellation});
        result.exitCode = run.exitCode;
        result.succeeded = run.exitCode == 0;
        result.stdout = run.stdoutString().trimmed();
        result.stderr = run.stderrString().trimmed();
        result.summary = extractSummary(result.stdout, result.stderr, name, run.exitCode);
    } catch (const Platform::Error& error) {
        result.exitCode = -1;
        result.stderr = result.summary = error.text();
    }
    return result;
}

// Looks for the tool and runs it; nothing where there is none.
QCoro::Task<std::optional<VexoSuiteCommandResult>> runTool(VexoSuiteApp app, QStringList arguments,
                                                           QStringList extraSearchDirectories, double timeoutSeconds) {
    const VexoProcessCancellation cancellation;
    QTimer watchdog;
    watchdog.setSingleShot(true);
    QObject::connect(&watchdog, &QTimer::timeout, &watchdog, [stop = cancellation]() mutable { stop.cancel(); });
    const double seconds = timeoutSeconds > 1 ? std::min(timeoutSeconds, 1e6) : 1;
    watchdog.start(std::chrono::milliseconds(qint64(seconds * 1000)));
    const auto work = [=]() -> std::optional<VexoSuiteCommandResult> {
        const auto path = app.cliExecutablePath(extraSearchDirectories);
        if (!path) return {};
        return runExecutable(*path, arguments, cancellation);
    };
    co_return co_await Platform::inBackground(work);
}

} // namespace

std::optional<VexoSuiteCLIInvocation> invocation(const VexoSuiteCommandEnvelope& envelope) {
    const QString line = commandLine(envelope.kind).toString();
    if (line.isEmpty()) return {};
    for (const QString& form : line.split(QStringLiteral(" / ")))
        if (const auto found = arguments(form, Texts(envelope)))
            return VexoSuiteCLIInvocation{target(envelope.kind), *found};
    return {};
}

QString extractSummary(const QString& stdout, const QString& stderr, const QString& binaryName, qint32 exitCode) {
    const QJsonDocument json = QJsonDocument::fromJson(stdout.toUtf8());
    for (const char* key : {"summary", "message", "error"})
        if (const QString text = json.object()[QLatin1StringView(key)].toString(); !text.isEmpty()) return text;
    if (json.isArray()) return binaryName + QStringLiteral(": %1 item(s)").arg(json.array().size());

    static const QRegularExpression lineBreaks(QStringLiteral("[\\n\\r\\x0b\\f\\x{85}\\x{2028}\\x{2029}]"));
    for (const QString& line : (exitCode != 0 && !stderr.isEmpty() ? stderr : stdout).split(lineBreaks))
        if (const QString text = line.trimmed(); !text.isEmpty()) return text;
    return binaryName +
           (exitCode != 0 ? QStringLiteral(" exited with code %1.").arg(exitCode) : QStringLiteral(" completed."));
}

QCoro::Task<std::optional<VexoSuiteCommandResult>> runCLI(VexoSuiteCommandEnvelope envelope,
                                                          QStringList extraSearchDirectories, double timeoutSeconds) {
    const auto found = invocation(envelope);
    if (!found) co_return std::nullopt;
    co_return co_await runTool(found->targetApp, found->arguments, extraSearchDirectories, timeoutSeconds);
}

QCoro::Task<VexoSuiteCommandResult> runRawCLI(VexoSuiteApp app, QStringList arguments,
                                              QStringList extraSearchDirectories, double timeoutSeconds) {
    if (const auto result = co_await runTool(app, arguments, extraSearchDirectories, timeoutSeconds)) co_return *result;
    const QString name = app.rawValue();
    co_return VexoSuiteCommandResult{.exitCode = 127,
                                     .stderr = name + QStringLiteral(" CLI binary not found."),
                                     .summary =
                                         vexoText("{0} CLI is not installed.", "{0} CLI aracı kurulu değil.", {name})};
}

QString dataChangedNotificationName(VexoSuiteApp app) {
    return vexoIdentifier(QStringLiteral("suite.datachanged.") + app.slug());
}

void postDataChanged(VexoSuiteApp app) { Platform::DistributedNotifications::post(dataChangedNotificationName(app)); }

} // namespace VexoSuiteCLIBridge
