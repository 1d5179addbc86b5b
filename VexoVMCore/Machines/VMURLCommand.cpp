/*
 * Turns a vexovm address into a command. The host part is a word that words() maps to an action
 * and its permitted arguments; the query and the path then supply the machine and the rest. An
 * action that lacks something it needs becomes a harmless one that opens a window or page, so
 * parse() returns nothing only for another scheme. isUnderstood() parses again and compares the
 * actions to tell such a fallback from what was asked.
 */
#include "VexoVMCore/Machines/VMURLCommand.h"
#include <QHash>
#include <QUrlQuery>

namespace {

using enum VMURLCommand::Action;

// The defaults serve unknown words: looking one up gives open, with no arguments permitted.
struct Word {
    VMURLCommand::Action action = open;
    QStringList arguments; // others are passed over
};
const QHash<QString, Word>& words() {
    static const QHash<QString, Word> words = [] {
        QHash<QString, Word> words;
        // Words and argument names must be lower-case here, since parse() lowers those of the
        // address before it compares them. An argument that isn't listed for its word ends up in
        // passedOver.
        const auto add = [&](VMURLCommand::Action action, const char* names, const char* arguments) {
            for (const QString& name : QString::fromLatin1(names).split(u' '))
                words.insert(name, {action, QString::fromLatin1(arguments).split(u' ')});
        };
        add(openTemplates, "templates catalog new", "");
        add(openHostInspector, "host hardware inspector", "");
        add(openPlugins, "plugins extensions store", "");
        add(installPlugin, "plugin-install", "id name");
        add(startPlugin, "plugin-start", "id name");
        add(stopPlugin, "plugin-stop", "id name");
        add(start, "start boot", "id name headless");
        add(hibernate, "hibernate suspend save", "id name");
        add(stop, "stop shutdown", "id name");
        add(launchBurner, "burner sandbox disposable", "id name");
        add(createSnapshot, "snapshot", "id name label");
        add(branchSnapshot, "branch fork", "id name snapshot new");
        add(bootStack, "stack", "id name");
        add(syncSSHConfig, "ssh-sync sshsync", "");
        add(compactDisk, "compact reclaim", "id name");
        add(optimizeMachine, "optimize tune", "id name");
        add(pullOCI, "pull oci-pull", "ref image name");
        add(importImage, "import iso disk", "path");
        add(dropFile, "drop send", "id name path");
        add(installGuestTools, "tools vexotools guest-tools", "id name");
        add(renameMachine, "rename", "id name to new");
        add(torAction, "tor", "action vm name id");
        return words;
    }();
    return words;
}

// The words are only checked, not unified: "on" stays "on" in the command.
bool isTorAction(const QString& word) {
    static const QSet<QString> known{"start",  "on",     "stop",  "off",     "newip",
                                     "newnym", "rotate", "route", "restore", "direct"};
    return known.contains(word);
}

QString withoutOuterSlashes(QString path) {
    while (path.startsWith(u'/')) path.remove(0, 1);
    while (path.endsWith(u'/')) path.chop(1);
    return path;
}

} // namespace

std::optional<VMURLCommand> VMURLCommand::parse(const QUrl& address) {
    if (address.scheme().toLower() != QStringLiteral("vexovm")) return {};
    // In an encoded address a bare # can only begin the fragment. As %23 it joins what follows to
    // the path or the last argument again.
    const QUrl url = QUrl::fromEncoded(address.toEncoded().replace('#', "%23")); // "Build #2" isn't "Build"
    const Word word = words().value(url.host().toLower());

    VMURLCommand command{.action = word.action};
    QHash<QString, QString> arguments; // of a repeated name, the first
    // An empty value counts as absent, so "id=&name=Ubuntu" still finds Ubuntu by its name.
    for (const auto& [name, value] : QUrlQuery(url).queryItems(QUrl::FullyDecoded)) {
        if (!word.arguments.contains(name.toLower()))
            command.passedOver.append(name);
        else if (!value.isEmpty() && !arguments.contains(name.toLower()))
            arguments.insert(name.toLower(), value);
    }
    // The order of the names is their precedence.
    const auto argument = [&](std::initializer_list<const char*> names) -> std::optional<QString> {
        for (const char* name : names)
            if (const auto found = arguments.constFind(QString::fromLatin1(name)); found != arguments.cend())
                return *found;
        return {};
    };
    const QString path = withoutOuterSlashes(url.path(QUrl::FullyDecoded));
    // "start/Ubuntu" and "start?name=Ubuntu" mean the same; an id or name wins over the path. A
    // target of blanks alone is empty after trimming.
    const QString target = argument({"id", "name"}).value_or(path).trimmed();

    // Also replaces the action when the value is missing. The caller must then leave the switch,
    // before it fills in fields for an action that no longer holds.
    const auto needs = [&](const QString& value, Action otherwise = Action::open) {
        if (value.isEmpty()) command.action = otherwise;
        return !value.isEmpty();
    };
    switch (command.action) {
    case Action::open:
    case openTemplates:
    case openHostInspector:
    case openPlugins:
    case syncSSHConfig: break;

    case installPlugin:
    case startPlugin:
    case stopPlugin:
        if (needs(target, openPlugins)) command.nameOrID = target;
        break;

    case start:
    case startHeadless:
        if (!needs(target)) break;
        command.nameOrID = target;
        // Only "1" and "true" count; with "headless=yes" it stays an ordinary start.
        if (const QString headless = argument({"headless"}).value_or(QString()).toLower();
            headless == QStringLiteral("1") || headless == QStringLiteral("true"))
            command.action = startHeadless;
        break;

    case hibernate:
    case stop:
    case launchBurner:
    case bootStack:
    case compactDisk:
    case optimizeMachine:
    case installGuestTools:
        if (needs(target)) command.nameOrID = target;
        break;

    case createSnapshot:
        if (!needs(target)) break;
        command.nameOrID = target;
        command.label = argument({"label"});
        break;

    case branchSnapshot: {
        // Required like the machine: without it the command falls back to open instead of
        // branching from a point that nobody named.
        const QString snapshot = argument({"snapshot"}).value_or(QString());
        if (!needs(target) || !needs(snapshot)) break;
        command.nameOrID = target;
        command.snapshot = snapshot;
        command.newName = argument({"new"});
        break;
    }
    case pullOCI: {
        const QString reference = argument({"ref", "image"}).value_or(QString());
        if (!needs(reference, openTemplates)) break;
        command.reference = reference;
        command.newName = argument({"name"});
        break;
    }
    case importImage:
    case dropFile: {
        // The file comes from the argument alone, as the address's own path names the machine:
        // "drop/Ubuntu?path=/tmp/a.txt".
        const QString file = argument({"path"}).value_or(QString());
        const bool drops = command.action == dropFile;
        if (!needs(file) || (drops && !needs(target))) break;
        command.path = file;
        if (drops) command.nameOrID = target;
        break;
    }
    case renameMachine: {
        const QString name = argument({"to", "new"}).value_or(QString()).trimmed();
        if (!needs(target) || !needs(name)) break;
        command.nameOrID = target;
        command.newName = name;
        break;
    }
    case Action::torAction: {
        const auto given = argument({"action"}); // else it begins the path, as in tor/route/Ubuntu
        const QString asked = given.value_or(path.section(u'/', 0, 0)).toLower();
        // A bare "tor" means start.
        command.torAction = asked.isEmpty() ? QStringLiteral("start") : asked;
        // From "route/Ubuntu" the part after the first slash is the machine. With "action=route"
        // the path holds no action, and all of it is the machine.
        command.nameOrID = argument({"vm", "name", "id"}).value_or(given ? path : path.section(u'/', 1)).trimmed();
        // A script's "tor/route/$VM" without a VM, or a misspelt "vm": that guest would go out directly.
        const bool lacksMachine = command.torAction == QStringLiteral("route") && command.nameOrID.isEmpty() &&
                                  (url.path().count(u'/') > 1 || arguments.size() < QUrlQuery(url).queryItems().size());
        // "tor/route" alone passes: one slash in its path and no arguments. "tor/route/" has two
        // slashes, and "tor/route?vm=" an argument that wasn't taken, so both are reset to the
        // default command.
        if (!isTorAction(command.torAction) || lacksMachine) command = {};
        break;
    }
    }
    return command;
}

bool VMURLCommand::isUnderstood(const QUrl& url) {
    const auto command = parse(url);
    const QString word = url.host().toLower();
    // These words aren't in the table, so only an empty path shows that nothing was lost.
    if (!command || word.isEmpty() || word == QStringLiteral("open") || word == QStringLiteral("dashboard"))
        return command && withoutOuterSlashes(url.path()).isEmpty(); // not "vexovm:stop/Ubuntu"
    const auto meant = words().constFind(word);
    // "stop" without a machine was parsed as open, which differs from the table's action, so it
    // isn't understood. startHeadless has no word of its own and is let through separately.
    return meant != words().cend() && (command->action == meant->action || command->action == startHeadless);
}

// The fallbacks open, openTemplates and openPlugins are among these. A new action counts as
// needing no window until it is listed.
bool VMURLCommand::requiresStudioWindow() const {
    switch (action) {
    case Action::open:
    case openTemplates:
    case openHostInspector:
    case openPlugins:
    case launchBurner:
    case importImage: return true;
    default: return false;
    }
}
