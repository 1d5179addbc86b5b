#pragma once
#include "Platform/Foundation/Json.h"
#include <QUrl>

enum class VMPluginCategory { vpnAndPrivacy, networking, databases, devOps, aiAndTools, filesAndDesktop, custom };
enum class VMPluginExecutionMode { guestSSH, hostDaemon, hybrid };

// Where the service answers on the host's loopback. With a guest port, attaching a machine adds that forward.
struct VMPluginPortSpec {
    QString label;
    quint16 hostPort = 0, guestPort = 0;
    bool operator==(const VMPluginPortSpec&) const = default;

    static void fields(auto& f) {
        f.field("label", &VMPluginPortSpec::label);
        f.required("hostPort", &VMPluginPortSpec::hostPort);
        f.field("guestPort", &VMPluginPortSpec::guestPort);
    }
};

// A program of the host, started without a shell.
struct VMPluginHostCommand {
    QString program; // a name or a path
    QStringList arguments;
    QMap<QString, QString> environment; // the only place for a secret
    bool operator==(const VMPluginHostCommand&) const = default;

    static void fields(auto& f) {
        f.required("program", &VMPluginHostCommand::program);
        f.field("arguments", &VMPluginHostCommand::arguments);
        f.field("environment", &VMPluginHostCommand::environment);
    }
};

// Lines for a guest's shell; the first that fails ends it.
struct VMPluginGuestAction {
    QString titleEN, titleTR;
    bool asRoot = false;
    QStringList aptPackages; // installed before the commands run, which may ask for more with vexo_install
    QStringList commands;
    bool operator==(const VMPluginGuestAction&) const = default;

    static void fields(auto& f) {
        using A = VMPluginGuestAction;
        f.required("titleEN", &A::titleEN);
        f.field("titleTR", &A::titleTR);
        f.field("asRoot", &A::asRoot);
        f.field("aptPackages", &A::aptPackages);
        f.field("commands", &A::commands);
    }
};

// What a person fills in; commands read it as {{config.<key>}}.
struct VMPluginConfigField {
    enum class Kind { text, secret, file };
    QString key, labelEN, labelTR;
    Kind kind = Kind::text;
    QString defaultValue;
    bool isGenerated = false; // a secret that is made at random while none was given
    bool operator==(const VMPluginConfigField&) const = default;

    QString label() const; // in the interface's language

    static void fields(auto& f) {
        using C = VMPluginConfigField;
        f.required("key", &C::key);
        f.field("labelEN", &C::labelEN);
        f.field("labelTR", &C::labelTR);
        f.field("kind", &C::kind);
        f.field("defaultValue", &C::defaultValue);
        f.field("isGenerated", &C::isGenerated);
    }
};

// A plug-in's plugin.json.
struct VMPluginManifest {
    QString id, name;
    QString symbolName = QStringLiteral("puzzlepiece.extension.fill");
    VMPluginCategory category = VMPluginCategory::custom;
    VMPluginExecutionMode executionMode = VMPluginExecutionMode::guestSSH;
    QString summaryEN, summaryTR;
    std::optional<QString> webUIURL;
    std::optional<VMPluginHostCommand> hostCommand;
    QList<VMPluginPortSpec> portForwards;
    QList<VMPluginGuestAction> guestActions;
    QList<VMPluginConfigField> configFields;
    bool operator==(const VMPluginManifest&) const = default;

    void check() const;                             // throws what makes it unfit to be installed
    QString digest() const;                         // changes with anything in it
    QString summary() const;                        // in the interface's language
    QString commandsText() const;                   // all that it can run, for whoever has to trust it
    QList<VMPluginPortSpec> forwardedPorts() const; // those that lead into a guest

    static void fields(auto& f) {
        using M = VMPluginManifest;
        f.required("id", &M::id);
        f.required("name", &M::name);
        f.field("symbolName", &M::symbolName);
        f.field("category", &M::category);
        f.field("executionMode", &M::executionMode);
        f.field("summaryEN", &M::summaryEN);
        f.field("summaryTR", &M::summaryTR);
        f.field("webUIURL", &M::webUIURL);
        f.field("hostCommand", &M::hostCommand);
        f.field("portForwards", &M::portForwards);
        f.field("guestActions", &M::guestActions);
        f.field("configFields", &M::configFields);
    }
};

// A manifest's text in the interface's language; English stands in for a missing Turkish one.
QString pluginText(const QString& en, const QString& tr);
