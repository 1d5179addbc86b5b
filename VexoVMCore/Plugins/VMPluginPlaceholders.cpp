#include "VexoVMCore/Plugins/VMPluginPlaceholders.h"
#include "VexoKit/Host/ShellQuoted.h"
#include "VexoKit/Texts/VexoText.h"

namespace VMPluginPlaceholders {

static QString replaced(const QString& text,
                        const std::function<QString(const QString& name, qsizetype at)>& replacement) {
    static const QRegularExpression placeholder(QStringLiteral(R"(\{\{((?:vm|config)\.\w+)\}\})"));
    QString result;
    qsizetype done = 0;
    for (const QRegularExpressionMatch& match : placeholder.globalMatch(text)) {
        result += text.mid(done, match.capturedStart() - done) + replacement(match.captured(1), match.capturedStart());
        done = match.capturedEnd();
    }
    return result + text.mid(done);
}

QStringList namesIn(const QString& text) {
    QStringList names;
    replaced(text, [&](const QString& name, qsizetype) { return (names << name).last(); });
    names.removeDuplicates();
    return names;
}

QStringList namesIn(const VMPluginHostCommand& command) {
    return namesIn((command.arguments + command.environment.values()).join(u'\n'));
}

VMPluginHostCommand filled(VMPluginHostCommand command, const Values& values) {
    const auto value = [&](const QString& name, qsizetype) { return values.value(name); };
    for (const QString& argument : std::exchange(command.arguments, {}))
        if (argument == u"{{vm.login}}")
            command.arguments << values.value("vm.login").split(u'\n');
        else
            command.arguments << replaced(argument, value);
    for (QString& text : command.environment) text = replaced(text, value);
    return command;
}

// What every script can call.
//
// vexo_install: What is there needs no network: a second Install may be meant to mend the guest's tunnel. apt refuses
// to wait for its lists, which a new machine updates by itself in its first minutes; a source that is gone matters only
// if a package is missing in the end. Installs that are pressed together take turns at a lock of ours. Nobody is there
// to be asked, so a conflict fails the Install and removes nothing.
//
// The others tell whether a service is of use: its unit is active long before that, or without ever being.
constexpr auto guestFunctions = R"sh(vexo_install() {
command -v apt-get >/dev/null || { echo 'This plugin needs a guest with apt.' >&2; exit 1; }
dpkg-query -Wf '${db:Status-Status}\n' -- "$@" 2>&1 | grep -qvx installed || return 0
export DEBIAN_FRONTEND=noninteractive
flock -n /run/vexovm-apt.lock true || echo 'Another plugin is being installed: this one waits for it.'
while said=$(flock /run/vexovm-apt.lock apt-get update -q 2>&1) || :; echo "$said"; echo "$said" | grep -q lists/lock
do sleep 3; done
flock /run/vexovm-apt.lock apt-get install -qy --no-remove --no-install-recommends -o DPkg::Lock::Timeout=300 -- "$@"
}
vexo_answers() { # PORT [REQUEST]
timeout 20 bash -c 'exec 3<>"/dev/tcp/127.0.0.1/$0" && printf "$1" >&3 && head -c 1 <&3 | grep -q ""' \
"$1" "${2-GET / HTTP/1.0\r\n\r\n}" 2>/dev/null || { echo "Nothing answers at the guest's port $1." >&2; return 1; }
}
vexo_container() { # ENGINE...: runs one that borrows the guest's own programs, so that no image need be fetched
tar -C / -c $(cd / && echo bin lib*) | "$@" import - vexovm-check >/dev/null &&
"$@" run --rm -v /usr:/usr:ro vexovm-check true && "$@" rmi vexovm-check >/dev/null
}
vexo_await() { # COMMAND...: tries it for two minutes
latest=$(($(date +%s) + 120))
until said=$("$@" 2>&1); do
[ "$(date +%s)" -lt $latest ] || { echo "$said" >&2; exit 1; }
sleep 2
done
})sh";

// What a shell takes as it stands there, variables included: a text between single quotes, or a here-document whose end
// word is quoted. Empty where it expands them. Its grammar would be needed to tell everywhere.
static QString literalAt(const QString& script, qsizetype place) {
    static const QRegularExpression part(
        QStringLiteral(R"re(\\[\s\S]|"(?:\\[\s\S]|[^"\\])*+"|(?<![^\s;&|(])#[^\n]*|('[^']*'?)|)re"
                       R"re((<<-?[ \t]*[\\'"](\w+)['"]?[^\n]*\n(?:[^\n]*\n)*?\t*\3(?![^\n])))re"));
    for (const QRegularExpressionMatch& match : part.globalMatch(script)) {
        if (match.capturedEnd() <= place) continue;
        if (match.capturedStart() > place) break;
        const QString before = script.mid(match.capturedStart(), place - match.capturedStart());
        const qsizetype command = qMax(before.lastIndexOf(u"$("), before.lastIndexOf(u'`'));
        const bool isLiteral = before.startsWith(u'"') ? command >= 0 && before.mid(command).count(u'\'') % 2 == 1
                                                       : match.lastCapturedIndex() > 0;
        return isLiteral ? match.captured() : QString();
    }
    return {};
}

// Values go into variables, which the shell expands and never runs.
QByteArray script(const VMPluginGuestAction& action, const Values& values, const FileContents& files) {
    const QString body = action.commands.join(u'\n');
    const QStringList names = namesIn(body);
    const auto variable = [&](const QString& name) { return "vexo_" + QString::number(names.indexOf(name)); };
    // One word, both bare and between double quotes.
    const auto expansion = [&](const QString& name) { return QStringLiteral(R"(${%1+"$%1"})").arg(variable(name)); };
    const auto inBody = [&](const QString& name, qsizetype place) {
        const QString literal = literalAt(body, place);
        if (literal.isEmpty()) return expansion(name);
        // A word of its own means what it does between double quotes. A longer text is often code for another program.
        const bool isWord = place < 2 || body[place - 2].isSpace() || body[place - 2] == u'=';
        if (isWord && literal == "'{{" + name + "}}'") return u'\'' + expansion(name) + u'\'';
        throw Platform::Error(vexoText("{{{0}}} must stand bare or between double quotes.",
                                       "{{{0}}} tırnaksız ya da çift tırnak içinde durmalı.", {name}));
    };
    QStringList lines{"set -e"};
    if (!files.isEmpty()) lines << R"(vexo_files=$(mktemp -d); trap 'rm -rf "$vexo_files"' EXIT)";
    for (const QString& name : names)
        if (files.contains(name))
            lines << variable(name) + "=$vexo_files/" + name
                  << "printf %s '" + QString::fromLatin1(files[name].toBase64()) + "' | base64 -d >" + expansion(name);
        else
            lines << variable(name) + u'=' + shellQuoted(values.value(name));
    lines << "{ :" << guestFunctions; // read to its end before it runs, so that no command eats the rest
    if (!action.aptPackages.isEmpty()) {
        QString call = "vexo_install";
        for (const QString& package : action.aptPackages) call += u' ' + shellQuoted(package);
        lines << call;
    }
    lines << replaced(body, inBody) << "} </dev/null\n";
    return lines.join(u'\n').toUtf8();
}

} // namespace VMPluginPlaceholders
