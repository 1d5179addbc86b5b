/*
 * Describes a guest's first boot: its names, its ways to log in, what to install and what to run.
 * The switches are off and the lists are empty until someone sets them, and two configurations are
 * equal only if every field is, the password included. The type does no work itself; it hands its
 * members to whichever visitor reads or writes them.
 */
#pragma once
#include <QStringList>

// What a Linux guest is set up with at its first boot.
struct VMCloudInitConfig {
    QString hostname, username;
    QString password; // needed only to build the seed image: a stored configuration carries none
    QString sshAuthorizedKey;
    bool autoMountVirtioFS = false;
    bool autoConfigureRosettaBinfmt = false;
    bool installOpenSSH = false;
    bool installSpiceAgent = false;
    bool installDocker = false;
    QStringList extraPackages, customRunCommands;
    bool operator==(const VMCloudInitConfig&) const = default;

    // Pairs each stored key with its member, so that one list can serve both reading and writing.
    static void fields(auto& f) {
        f.required("hostname", &VMCloudInitConfig::hostname);
        f.required("username", &VMCloudInitConfig::username);
        f.required("password", &VMCloudInitConfig::password);
        f.required("sshAuthorizedKey", &VMCloudInitConfig::sshAuthorizedKey);
        f.required("autoMountVirtioFS", &VMCloudInitConfig::autoMountVirtioFS);
        f.required("autoConfigureRosettaBinfmt", &VMCloudInitConfig::autoConfigureRosettaBinfmt);
        f.required("installOpenSSH", &VMCloudInitConfig::installOpenSSH);
        f.required("installSpiceAgent", &VMCloudInitConfig::installSpiceAgent);
        f.required("installDocker", &VMCloudInitConfig::installDocker);
        f.required("extraPackages", &VMCloudInitConfig::extraPackages);
        f.required("customRunCommands", &VMCloudInitConfig::customRunCommands);
    }
};
