#pragma once
#include <QStringList>
#include <QUrl>
#include <optional>

// What a link of the scheme "vexovm" asks for, as in vexovm://start/Ubuntu?headless=1. Parsing it does nothing yet.
struct VMURLCommand {
    enum class Action {
        open,
        openTemplates,
        openHostInspector,
        openPlugins,
        syncSSHConfig,
        installPlugin,
        startPlugin,
        stopPlugin,
        start,
        startHeadless,
        hibernate,
        stop,
        launchBurner,
        createSnapshot,
        branchSnapshot,
        bootStack,
        compactDisk,
        optimizeMachine,
        pullOCI,
        importImage,
        dropFile,
        installGuestTools,
        renameMachine,
        torAction,
    };
    Action action = Action::open;
    QString nameOrID;               // the machine, stack or plug-in; for torAction perhaps none
    QString snapshot;               // branchSnapshot: what to branch from
    QString reference;              // pullOCI: the image
    QString path;                   // importImage, dropFile: the file
    QString torAction;              // torAction, in lower case
    std::optional<QString> label;   // createSnapshot
    std::optional<QString> newName; // branchSnapshot, pullOCI, renameMachine (always there)
    QStringList passedOver;         // arguments that mean nothing here: callers add their own
    bool isConfirmed = false;       // by who gave it at a terminal; no link can say so itself
    bool operator==(const VMURLCommand&) const = default;

    bool requiresStudioWindow() const;

    // Nothing for another scheme; a link that isn't understood opens the studio.
    static std::optional<VMURLCommand> parse(const QUrl& url);
    // False when it opens the studio only because it is misspelt or incomplete.
    static bool isUnderstood(const QUrl& url);
};
