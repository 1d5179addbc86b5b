#pragma once
#include "Platform/Foundation/Tasks.h"
#include "VexoKit/AI/Catalog/VexoAIModelCatalogSnapshot.h"

struct VexoAILocalServers {
    QString ollamaBaseURL = "http://127.0.0.1:11434";
    QString lmStudioBaseURL = "http://127.0.0.1:1234/v1";
    // Programs that aren't asked there, by their files: a guest of "qemu -s" stands still as soon as anybody connects.
    QString debuggers = "qemu|gdb|lldb|openocd|renode";
};

// Keeps the catalogue: the one downloaded last, else the one that is built in. Nothing here throws: whatever fails
// leaves the catalogue in force as it is.
class VexoAIModelRegistry : public Platform::TaskOwner {
public:
    explicit VexoAIModelRegistry(const std::optional<QString>& cacheDirectory = {},
                                 std::optional<QString> remoteURLOverride = {}); // touches no file
    static VexoAIModelRegistry& shared();

    static QString defaultCatalogURL();
    static QString catalogURLDefaultsKey();
    // The one given, else that of the environment (PELLANDON_AI_MODELS_URL), of the preferences, or the built-in one.
    static QString resolvedCatalogURL(const std::optional<QString>& override = {});
    static VexoAIModelCatalogDocument loadBundledFallback();

    struct Current {
        VexoAIModelCatalogDocument document;
        VexoAIModelSyncMeta meta;
        bool updated = false, failed = false; // by the call that returns it
    };
    QCoro::Task<Current> loadCurrent();
    QCoro::Task<Current> syncIfNeeded(bool force);
    QCoro::Task<QList<VexoAIDiscoveredLocalModel>> discoverLocalModels(VexoAILocalServers servers);

private:
    QCoro::Task<Current> download(Current current, bool force);

    const QString m_cacheDirectory;
    const std::optional<QString> m_remoteURLOverride;
    std::optional<Current> m_current;
    bool m_cacheIsBehind = false; // the catalogue in memory could not be stored
};
