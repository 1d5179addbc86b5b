/*
 * Keeps, looks up and removes the AI key of the chosen server, and can point the advisor at a
 * gateway on this computer. The keyring is asked in the background, and its last answer is kept in
 * m_accountsWithKey by account, so that the interface can tell whether there is a key without
 * asking again. Saving ends with a fresh lookup, while removing drops the entry directly. The
 * gateway is asked for its models before the settings change, so a failed attempt leaves the
 * earlier server in place.
 */
#include "VexoVM/Controller/Assistant/VMStudioAssistant.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Network/Http.h"
#include "VexoKit/Texts/VexoText.h"

// The config is taken by value: it is read again after the wait, when the settings may already
// name another server.
QCoro::Task<bool> VMStudioAssistant::findsKey(VexoAIConfig config) {
    const bool found = co_await Platform::inBackground(VMStore::hasSavedAIAPIKey, config);
    if (found)
        m_accountsWithKey.insert(VMStore::keychainAccount(config));
    else
        m_accountsWithKey.remove(VMStore::keychainAccount(config));
    co_return found;
}

// Asking can start the desktop's keyring, so it is left alone where no key is shown.
QCoro::Task<> VMStudioAssistant::lookForAPIKey() {
    if (chosen().provider == VexoAIProvider::openAI) co_await findsKey(chosen());
}

Operation VMStudioAssistant::saveAPIKey(QString key) {
    // A copy, since chosen() refers into the settings, which can change during the waits. The save
    // and the lookup must concern the same server.
    const VexoAIConfig config = chosen();
    co_await Platform::inBackground(VMStore::saveAIAPIKey, key, config);
    co_await findsKey(config);
    co_return Outcome{vexoText("Saved AI API key securely in the desktop's keyring.",
                               "AI API anahtarı masaüstü anahtarlığına güvenle kaydedildi.")};
}

Operation VMStudioAssistant::clearAPIKey() {
    const VexoAIConfig config = chosen();
    co_await Platform::inBackground(VMStore::deleteAIAPIKey, config);
    m_accountsWithKey.remove(VMStore::keychainAccount(config));
    co_return Outcome{vexoText("Removed AI API key from the keyring.", "AI API anahtarı anahtarlıktan silindi.")};
}

// Anything may listen there, and answer.
static QCoro::Task<bool> listsModels(Platform::Http::Request question) {
    try {
        const auto answer = co_await Platform::Http::send(question);
        // Another server on that port may well answer with success, so the body must also be an
        // object whose "data" is an array.
        co_return answer.ok() && LenientJson::object(answer.body)["data"].isArray();
    } catch (const Platform::Http::Error&) {
        co_return false;
    }
}

Operation VMStudioAssistant::connectLocalGateway(quint16 port) {
    const QString place = QStringLiteral("127.0.0.1:%1").arg(port);
    const QString base = "http://" + place + "/v1";
    const Platform::Http::Request question{.url = QUrl(base + "/models"), .timeout = std::chrono::seconds(5)};
    if (!co_await listsModels(question))
        throw Platform::Error(vexoText("VexoAI does not answer at 127.0.0.1:{0}. Start it and try again.",
                                       "VexoAI 127.0.0.1:{0} adresinde yanıt vermiyor. Başlatıp yeniden deneyin.",
                                       {port}));
    studio.updateSettings([&](VexoVMSettings& settings) {
        settings.aiConfig = {VexoAIProvider::ollamaLocal, base + "/chat/completions", "qwen3:8b"};
    });
    co_return Outcome{vexoText("The AI advisor is now connected to VexoAI at 127.0.0.1:{0}.",
                               "AI danışmanı artık 127.0.0.1:{0} adresindeki VexoAI'ye bağlı.", {port})};
}
