#include "Tests/Support/Await.h"
#include "Tests/VexoKit/AI/CannedServer.h"
#include "VexoKit/AI/Catalog/VexoAIModelCatalogStore.h"
#include "VexoKit/AI/Choice/VexoUnifiedCatalogBuilder.h"
#include <QTcpServer>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace {

struct Catalog : testing::Test {
    CannedServer server;
    QTemporaryDir folder;
    VexoAIModelCatalogDocument document = VexoAIModelRegistry::loadBundledFallback();

    void offer(const QString& version) {
        document.catalogVersion = version;
        server.replies["/models.json"] = {
            {200, "application/json", Json::write(document), {{"ETag", version.toUtf8()}}}};
    }
    VexoAIModelRegistry::Current syncAfterRestart(bool force) {
        VexoAIModelRegistry registry(folder.path(), server.url("/models.json"));
        return await(registry.syncIfNeeded(force));
    }
    void store(const VexoAIModelSyncMeta& meta) {
        QFile file(folder.filePath("sync-meta.json"));
        ASSERT_TRUE(file.open(QFile::WriteOnly));
        file.write(Json::write(meta));
    }
};

} // namespace

TEST_F(Catalog, IsDownloadedWhenDueAndKeptWhenTheAnswerIsOfNoUse) {
    EXPECT_EQ(syncAfterRestart(false).meta.origin, VexoAICatalogOrigin::bundled);
    offer("v1");
    auto meta = syncAfterRestart(false).meta;
    EXPECT_EQ(syncAfterRestart(false).document, document);
    EXPECT_EQ(server.asked.size(), 2);

    meta.lastCheckedAt = "2999-01-01T00:00:00Z";
    store(meta);
    server.replies["/models.json"] = {{.status = 304}};
    EXPECT_NE(syncAfterRestart(false).meta.lastCheckedAt, meta.lastCheckedAt);
    EXPECT_EQ(server.asked.last().headers["if-none-match"], "v1");

    document.models.clear();
    offer("empty");
    EXPECT_EQ(syncAfterRestart(true).document.catalogVersion, "v1");
    EXPECT_FALSE(server.asked.last().headers.contains("if-none-match"));
    server.says("/models.json", "{}");
    EXPECT_EQ(syncAfterRestart(true).meta.etag, "v1");
}

TEST_F(Catalog, ItsAddressKeepsAClosingSlash) {
    server.says("/models/", Json::write(document));
    VexoAIModelRegistry registry(folder.path(), " " + server.url("/models/") + "\n");
    EXPECT_TRUE(await(registry.syncIfNeeded(false)).updated);
}

TEST_F(Catalog, NoTagIsStoredForACatalogThatIsNot) {
    QDir(folder.path()).mkpath("models.json/in the way");
    offer("v1");
    EXPECT_EQ(syncAfterRestart(false).document.catalogVersion, "v1");
    EXPECT_FALSE(QFile::exists(folder.filePath("sync-meta.json")));
}

TEST_F(Catalog, EveryModelIsReachedWhereItIs) {
    using enum VexoAIProvider;
    document.providers[1].apiFormat = "its own";
    offer("v1");
    server.says("/api/tags", R"({"models":[{"name":"llama3.2:latest","size":2e9},{"name":"mine"},{"name":"MINE"},
                                  {"name":"cloud","remote_host":"https://ollama.com"}]})");
    server.says("/v1/models", R"({"data":[{"id":"qwen3:8b"},{"id":"gpt-6.1-sol"}]})");
    VexoAIModelRegistry registry(folder.path(), server.url("/models.json"));
    VexoAIModelCatalogStore store(registry, {server.url("/"), server.url("/v1")});
    auto first = store.refresh({});
    await(store.refresh({.force = true}));
    await(std::move(first));
    EXPECT_EQ(server.asked.size(), 3);

    const auto rows =
        VexoUnifiedCatalogBuilder::buildRows(*store.document, *store.discoveredLocalModels, VexoLanguage::en);
    QStringList installed;
    for (const auto& row : rows)
        if (row.matches(VexoAIModelFilterCategory::installed, " ")) installed.append(row.id);
    EXPECT_EQ(installed, (QStringList{"ollama/mine", "lmstudio/qwen3:8b", "lmstudio/gpt-6.1-sol", "ollama/llama3.2"}));

    const auto chosen = [&](const QString& id, VexoAIProvider current) {
        return std::ranges::find(rows, id, &VexoUnifiedModelRowItem::id)->configuration(current, document);
    };
    EXPECT_EQ(chosen("ollama/llama3.2", openAI), VexoAIConfig::forProvider(ollamaLocal, {}, "llama3.2:latest"));
    EXPECT_EQ(chosen("lmstudio/qwen3:8b", ollamaLocal),
              (VexoAIConfig{openAI, "http://127.0.0.1:1234/v1/chat/completions", "qwen3:8b"}));
    EXPECT_EQ(chosen("openai/gpt-5", ollamaLocal), VexoAIConfig::forProvider(openAI, {}, "gpt-6.1-sol"));
    EXPECT_EQ(chosen("openai/gpt-5", pellandOnCredits),
              VexoAIConfig::forProvider(pellandOnCredits, {}, "openai/gpt-5"));
    EXPECT_EQ(chosen("anthropic/claude-sonnet-4-5", openAI).endpointURL, defaultEndpoint(pellandOnCredits));
}

TEST_F(Catalog, ADebuggerIsNotAskedForModels) {
    server.says("/v1/models", R"({"data":[{"id":"qwen3:8b"}]})");
    VexoAIModelRegistry registry(folder.path(), server.url("/models.json"));
    QTcpServer debugger; // it would stop its guest for whoever connects
    ASSERT_TRUE(debugger.listen(QHostAddress::LocalHost));
    const QString address = "http://127.0.0.1:" + QString::number(debugger.serverPort()) + "/v1";
    EXPECT_TRUE(await(registry.discoverLocalModels({server.url(), address, "Tests_"})).isEmpty());
    EXPECT_FALSE(debugger.waitForNewConnection(100));
    EXPECT_EQ(await(registry.discoverLocalModels({server.url(), server.url("/v1")})).size(), 1);
}

TEST(RamFit, FollowsTheMinimumAndWhatIsRecommended) {
    using enum VexoAIRamFit;
    VexoAIModelSpec model{.deployment = "Local"};
    EXPECT_EQ(model.ramFit(64), cloud);
    model.localSpecs = VexoAILocalModelSpecs();
    for (const auto& [host, fit] : {std::pair{12.0, comfortable}, {8.0, tight}, {7.9, exceeds}})
        EXPECT_EQ(model.ramFit(host), fit);
}
