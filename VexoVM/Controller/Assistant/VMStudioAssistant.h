#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"

// How the AI advisor is reached: the person's own keys, one for each provider, and the suite's local gateway.
class VMStudioAssistant : public VMStudioCapability {
public:
    explicit VMStudioAssistant(VMStudioViewModel& studio) : VMStudioCapability(studio) {}

    // As last seen in the keyring, which only operations ask.
    bool hasSavedAPIKey() const { return m_providersWithKey.contains(provider()); }

    QCoro::Task<bool> findsOwnKey() { return findsKey(VexoAIProvider::openAI); }
    // They concern the provider that is chosen when they are called.
    QCoro::Task<> lookForAPIKey();
    Operation saveAPIKey(QString key);
    Operation clearAPIKey();

    // Changes the settings only if the gateway answers.
    Operation connectLocalGateway(quint16 port = 11439);

private:
    VexoAIProvider provider() const { return studio.settings->aiConfig.provider; }
    QCoro::Task<bool> findsKey(VexoAIProvider provider);

    Platform::PublishedSet<VexoAIProvider> m_providersWithKey;
};
