#include "VexoVMCore/Plugins/VMPluginPlaceholders.h"
#include "VexoKit/Host/ShellQuoted.h"

namespace VMPluginPlaceholders {

static QString replaced(const QString& text, const std::function<QString(const QString& name)>& replacement) {
    static const QRegularExpression placeholder(QStringLiteral(R"(\{\{((?:vm|config)\.\w+)\}\})"));
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : placeholder.globalMatch(text)) {
        result += text.mid(done, match.capturedStart() - done) + replacement(match.captured(1));
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

QStringList namesIn(const QString& text) {
    QStringList names;
    replaced(text, [&](const QString& name) { return (names << name).last(); });
    names.removeDuplicates();
    return names;
}

QStringList namesIn(const VMPluginHostCommand& command) {
    return namesIn((command.arguments + command.environment.values()).join(u'\n'));
}

VMPluginHostCommand filled(VMPluginHostCommand command, const Values& values) {
    const auto value = [&](const QString& name) { return values.value(name); };
    for (QString& argument : command.arguments) argument = replaced(argument, value);
    for (QString& text : command.environment) text = replaced(text, value);
    return command;
}

// Values go into variables, which the shell expands and never runs, whatever quotes a placeholder stands between.
QByteArray script(const VMPluginGuestAction& action, const Values& values) {
    const QString body = action.commands.join(u'\n');
    const QStringList names = namesIn(body);
    const auto variable = [&](const QString& name) { return "vexo_" + QString::number(names.indexOf(name)); };
    QStringList lines{"set -e"};
    for (const QString& name : names) lines << variable(name) + u'=' + shellQuoted(values.value(name));
    lines << "{ :"; // read to its end before it runs, so that no command eats the rest
    if (!action.aptPackages.isEmpty()) {
        QStringList packages;
        for (const QString& package : action.aptPackages) packages << shellQuoted(package);
        lines << "command -v apt-get >/dev/null || { echo 'This plugin needs a guest with apt.' >&2; exit 1; }"
              << "export DEBIAN_FRONTEND=noninteractive"
              << "apt-get update -q"
              << "apt-get install -qy --no-install-recommends -o DPkg::Lock::Timeout=300 -- " + packages.join(u' ');
    }
    lines << replaced(body, [&](const QString& name) { return "\"${" + variable(name) + "}\""; }) << "} </dev/null\n";
    return lines.join(u'\n').toUtf8();
}

} // namespace VMPluginPlaceholders
