#pragma once
#include "Platform/Network/Http.h"
#include "VexoVMCore/Images/OCIManifestSummary.h"

struct RegistryIsBusy : OCIError { // or restarts: another try may succeed
    using OCIError::OCIError;
};

// Reads one image of a registry, without an account: a challenge is answered with the token that anybody gets, and that
// goes to the registry alone. Throws OCIError and Platform::Http::Error.
class OCIRegistryPullEngine : public Platform::TaskOwner {
public:
    explicit OCIRegistryPullEngine(OCIImageReference image, std::stop_token stop = {});

    static QCoro::Task<OCIManifestSummary> inspectRemoteManifest(QString reference);

    QCoro::Task<OCIManifestSummary> manifest();
    QCoro::Task<QByteArray> smallBlob(OCILayerDescriptor layer);                             // checked
    QCoro::Task<std::shared_ptr<Platform::Http::Stream>> openBlob(OCILayerDescriptor layer); // the reader checks it

private:
    QCoro::Task<std::shared_ptr<Platform::Http::Stream>> open(QString resource, QByteArray accepted);
    QCoro::Task<> fetchToken(QString challenge);

    OCIImageReference m_image;
    std::stop_token m_stop;
    QByteArray m_token;
};
