/*
 * Turns Tor's log into progress percentages and problems worth showing: read() cuts the stream
 * into whole lines, and newsIn() keeps the few that matter.
 */
#include "VexoVMCore/Tor/TorLogReader.h"
#include "Platform/Foundation/SystemError.h"
#include "VexoKit/Texts/VexoText.h"
#include <QRegularExpression>

QString TorLogReader::takenPort(const QString& port, const QString& reason) {
    return vexoText("Tor can't listen on port {0}: ", "Tor {0} portunu dinleyemiyor: ", {port}) + reason;
}

static std::optional<TorLogReader::News> newsIn(const QString& line) {
    static const QRegularExpression progress(R"(Bootstrapped (\d+)%)");
    // From "Could not bind to localhost:9150: Address already in use." this takes 9150 and the
    // reason up to the full stop.
    static const QRegularExpression portRefused(R"(Could not bind to \S+:(\d+): ([^.]+))");
    // Tor gives the reasons for refusing to start or for getting nowhere as mere warnings.
    static const QRegularExpression problem(
        R"(\[err\]|\[warn\].*(Problem bootstrapping|no configured transport|another Tor process|Bridge line|Managed proxy))");
    if (const auto match = progress.match(line); match.hasMatch()) return {{.percent = match.captured(1).toInt()}};
    if (const auto match = portRefused.match(line); match.hasMatch())
        return {{.problem = TorLogReader::takenPort(match.captured(1), Platform::systemError(match.captured(2)))}};
    if (line.contains(problem)) return {{.problem = line.trimmed()}};
    return {};
}

QList<TorLogReader::News> TorLogReader::read(const QByteArray& piece) {
    QByteArrayList lines = (m_unfinishedLine + piece).split('\n');
    // The last part has no line end yet, so it waits for the next piece. Decoding whole lines only
    // keeps a UTF-8 character intact that was cut between two pieces.
    m_unfinishedLine = lines.takeLast();
    QList<News> found;
    for (const QByteArray& line : lines)
        if (const auto news = newsIn(QString::fromUtf8(line))) found << *news;
    return found;
}
