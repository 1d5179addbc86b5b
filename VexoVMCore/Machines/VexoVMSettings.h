#pragma once
#include "VexoKit/AI/VexoAIConfig.h"
#include "VexoVMCore/Machines/VMClosingBehavior.h"
#include "VexoVMCore/Machines/VMTorBridgeMode.h"

// The application's settings. A fresh record holds the defaults.
struct VexoVMSettings {
    QString vmStorageRootPath = defaultStorageRoot();
    QString storageMountPoint; // of its drive, which may be away
    QString imagesCacheDirectory = defaultImagesCacheRoot();
    bool autoPauseOnHostSleep = true;
    bool autoHibernateOnQuit = false;
    VMConsoleCloseBehavior consoleCloseBehavior = VMConsoleCloseBehavior::ask;
    VMAppQuitBehavior appQuitBehavior = VMAppQuitBehavior::ask;
    bool captureSystemKeysByDefault = true;
    bool hideDockIcon = false;
    bool showMenuBarItem = true;
    bool autoSnapshotBeforeBoot = false;
    bool autoSyncSSHConfig = true;
    bool enableLocalDomainGateway = true;
    quint16 localDomainGatewayPort = 8880;
    bool autoReclaimRAMUnderPressure = true;
    bool travelModeEnabled = false;
    bool autoTravelModeOnBattery = true;
    qint64 autoTravelModeBatteryThreshold = 25; // per cent
    QString torExitCountry;
    bool torKillSwitchEnabled = true;
    VMTorBridgeMode torBridgeMode = VMTorBridgeMode::none;
    QString torBridgeLines;
    quint16 torSocksPort = 9150, torHTTPPort = 8118, torDNSPort = 5353, torControlPort = 9151;
    bool enableMobileBridge = false;
    quint16 mobileBridgePort = 49290;
    QString mobileBridgeExternalHost;
    VexoAIConfig aiConfig = VexoAIConfig::forProvider(VexoAIProvider::ollamaLocal);
    bool operator==(const VexoVMSettings&) const = default;

    static QString defaultStorageRoot();
    static QString defaultImagesCacheRoot();

    static void fields(auto& f) {
        using S = VexoVMSettings;
        f.field("vmStorageRootPath", &S::vmStorageRootPath);
        f.field("storageMountPoint", &S::storageMountPoint);
        f.field("imagesCacheDirectory", &S::imagesCacheDirectory);
        f.field("autoPauseOnHostSleep", &S::autoPauseOnHostSleep);
        f.field("autoHibernateOnQuit", &S::autoHibernateOnQuit);
        f.field("consoleCloseBehavior", &S::consoleCloseBehavior);
        f.field("appQuitBehavior", &S::appQuitBehavior);
        f.field("captureSystemKeysByDefault", &S::captureSystemKeysByDefault);
        f.field("hideDockIcon", &S::hideDockIcon);
        f.field("showMenuBarItem", &S::showMenuBarItem);
        f.field("autoSnapshotBeforeBoot", &S::autoSnapshotBeforeBoot);
        f.field("autoSyncSSHConfig", &S::autoSyncSSHConfig);
        f.field("enableLocalDomainGateway", &S::enableLocalDomainGateway);
        f.field("localDomainGatewayPort", &S::localDomainGatewayPort);
        f.field("autoReclaimRAMUnderPressure", &S::autoReclaimRAMUnderPressure);
        f.field("travelModeEnabled", &S::travelModeEnabled);
        f.field("autoTravelModeOnBattery", &S::autoTravelModeOnBattery);
        f.field("autoTravelModeBatteryThreshold", &S::autoTravelModeBatteryThreshold);
        f.field("torExitCountry", &S::torExitCountry);
        f.field("torKillSwitchEnabled", &S::torKillSwitchEnabled);
        f.field("torBridgeMode", &S::torBridgeMode);
        f.field("torBridgeLines", &S::torBridgeLines);
        f.field("torSocksPort", &S::torSocksPort);
        f.field("torHTTPPort", &S::torHTTPPort);
        f.field("torDNSPort", &S::torDNSPort);
        f.field("torControlPort", &S::torControlPort);
        f.field("enableMobileBridge", &S::enableMobileBridge);
        f.field("mobileBridgePort", &S::mobileBridgePort);
        f.field("mobileBridgeExternalHost", &S::mobileBridgeExternalHost);
        f.field("aiConfig", &S::aiConfig);
    }
};
