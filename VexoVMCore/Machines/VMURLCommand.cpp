#include "VexoVMCore/Machines/VMURLCommand.h"
#include <QHash>
#include <QUrlQuery>

namespace {

using enum VMURLCommand::Action;

const QHash<QString, VMURLCommand::Action>& words() {
    static const QHash<QString, VMURLCommand::Action> words = [] {
        QHash<QString, VMURLCommand::Action> words;
        const auto add = [&](VMURLCommand::Action action, const char* names) {
            for (const QString& name : QString::fromLatin1(names).split(u' ')) words.insert(name, action);
        };
        add(openTemplates, "templates catalog new");
        add(openHostInspector, "host hardware inspector");
        add(openPlugins, "plugins extensions store");
        add(installPlugin, "plugin-install");
        add(startPlugin, "plugin-start");
        add(stopPlugin, "plugin-stop");
        add(start, "start boot");
        add(hibernate, "hibernate suspend save");
        add(stop, "stop shutdown");
        add(launchBurner, "burner sandbox disposable");
        add(createSnapshot, "snapshot");
        add(branchSnapshot, "branch fork");
        add(bootStack, "stack");
        add(syncSSHConfig, "ssh-sync sshsync");
        add(compactDisk, "compact reclaim");
        add(optimizeMachine, "optimize tune");
        add(pullOCI, "pull oci-pull");
        add(importImage, "import iso disk");
        add(dropFile, "drop send");
        add(installGuestTools, "tools vexotools guest-tools");
        add(renameMachine, "rename");
        add(torAction, "tor");
        return words;
    }();
    return words;
}

// A misspelt one must not be passed over: a guest that was to be behind Tor would go out directly.
bool isArgument(const QString& name) {
    static const QSet<QString> known{"id",  "name",  "headless", "label", "snapshot", "new",
                                     "ref", "image", "path",     "to",    "action",   "vm"};
    return known.contains(name);
}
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

std::optional<VMURLCommand> VMURLCommand::parse(const QUrl& url) {
    if (url.scheme().toLower() != QStringLiteral("vexovm")) return {};

    QHash<QString, QString> arguments; // of a repeated name, the first
    for (const auto& [name, value] : QUrlQuery(url).queryItems(QUrl::FullyDecoded)) {
        if (!isArgument(name.toLower())) return VMURLCommand();
        if (!value.isEmpty() && !arguments.contains(name.toLower())) arguments.insert(name.toLower(), value);
    }
    const auto argument = [&](std::initializer_list<const char*> names) -> std::optional<QString> {
        for (const char* name : names)
            if (const auto found = arguments.constFind(QString::fromLatin1(name)); found != arguments.cend())
                return *found;
        return {};
    };
    const QString path = withoutOuterSlashes(url.path(QUrl::FullyDecoded));
    const QString target = argument({"id", "name"}).value_or(path);

    VMURLCommand command{.action = words().value(url.host().toLower(), Action::open)};
    const auto needs = [&](const QString& value, Action otherwise = Action::open) {
        if (value.isEmpty()) command = {.action = otherwise};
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
        const QString word = given.value_or(path.section(u'/', 0, 0)).toLower();
        command.torAction = word.isEmpty() ? QStringLiteral("start") : word;
        command.nameOrID = argument({"vm", "name"}).value_or(given ? path : path.section(u'/', 1));
        if (!isTorAction(command.torAction)) command = {};
        break;
    }
    }
    return command;
}

bool VMURLCommand::isUnderstood(const QUrl& url) {
    const auto command = parse(url);
    const QString word = url.host().toLower();
    if (!command || word.isEmpty() || word == QStringLiteral("open") || word == QStringLiteral("dashboard"))
        return command.has_value();
    const auto meant = words().constFind(word);
    return meant != words().cend() && (command->action == *meant || command->action == startHeadless);
}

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
