#pragma once
#include <QList>
#include <QString>
#include <optional>

// Finds what matters in Tor's output, however that is cut into pieces.
class TorLogReader {
public:
    struct News {
        std::optional<int> percent = {}; // of the bootstrap
        std::optional<QString> problem = {};
        bool operator==(const News&) const = default;
    };
    QList<News> read(const QByteArray& piece);
    static QString takenPort(const QString& port, const QString& reason); // as a problem for people

private:
    QByteArray m_unfinishedLine;
};
