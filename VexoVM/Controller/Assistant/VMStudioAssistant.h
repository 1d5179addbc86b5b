#pragma once
#include "VexoVM/Controller/Shared/VMStudioCapability.h"
#include "VexoVMCore/Machines/VMStore.h"

// How the AI advisor is reached: the person's own keys, one for each server, and the suite's local gateway.
class VMStudioAssistant : public VMStudioCapability {
public:
    explicit VMStudioAssistant(VMStudioViewModel& studio) : VMStudioCapability(studio) {}

    // As last seen in the keyring, which only operations ask.
    bool hasSavedAPIKey() const { return m_accountsWithKey.contains(VMStore::keychainAccount(chosen())); }

    QCoro::Task<bool> findsKey(VexoAIConfig config);
    // They concern the server that is chosen when they are called.
    QCoro::Task<> lookForAPIKey();
    Operation saveAPIKey(QString key);
    Operation clearAPIKey();

    // Changes the settings only if the gateway answers.
    Operation connectLocalGateway(quint16 port = 11439);

private:
    const VexoAIConfig& chosen() const { return studio.settings->aiConfig; }

    Platform::PublishedSet<QString> m_accountsWithKey;
};
