/*
 * Loads, renews and stores the model catalogue, and asks servers on this computer for their
 * models. The first load takes the cached file, or the bundled one if that has no models, and
 * keeps it in m_current. A sync starts from there, asks the server unless the last check is
 * recent, and replaces m_current only after the whole download has succeeded. File work and
 * parsing of the download run in the background through functions that touch no members. Discovery
 * uses the same catalogue to recognise what the local servers report.
 */
#include "VexoKit/AI/Catalog/VexoAIModelRegistry.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Foundation/LenientJson.h"
#include "Platform/Network/Http.h"
#include "Platform/Network/ListeningProgram.h"
#include "VexoKit/AI/AIResources.h"
#include "VexoKit/Identity/ServiceAddress.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include <QRegularExpression>

namespace {

namespace Files = Platform::Files;
using Current = VexoAIModelRegistry::Current;
constexpr auto modelsFile = "models.json", metaFile = "sync-meta.json";

// A file that is absent and one that can't be parsed look alike to the caller: both give nothing.
template<class T> std::optional<T> readCached(const QString& folder, const QString& name) {
    try {
        return Json::read<T>(Files::read(Files::child(folder, name)));
    } catch (const Platform::Error&) {
        return {};
    }
}

// Failure is reported and not thrown, because a catalogue that can't be stored can still be used
// from memory.
bool writeCached(const QString& folder, const QString& name, const QByteArray& bytes) {
    try {
        Files::makeFolder(folder);
        Files::replace(Files::child(folder, name), bytes);
        return true;
    } catch (const Files::Error&) {
        return false;
    }
}

Current readCatalog(const QString& folder, const QString& address) {
    const auto cached = readCached<VexoAIModelCatalogDocument>(folder, modelsFile);
    const bool isUsable = cached && !cached->models.isEmpty();
    const auto document = isUsable ? *cached : VexoAIModelRegistry::loadBundledFallback();
    // The metadata counts only beside a usable catalogue. Its etag with the bundled document could
    // earn a 304, and the bundled one would then stay in force.
    const auto meta = isUsable ? readCached<VexoAIModelSyncMeta>(folder, metaFile) : std::nullopt;
    return {document, meta.value_or(VexoAIModelSyncMeta{.sourceUrl = address,
                                                        .catalogVersion = document.catalogVersion,
                                                        .origin = isUsable ? VexoAICatalogOrigin::localCache
                                                                           : VexoAICatalogOrigin::bundled})};
}

bool isFresh(const Current& current) {
    const auto checked = Json::dateFromText(current.meta.lastCheckedAt.value_or(QString()));
    if (!checked) return false;
    const qint64 age = checked->secsTo(QDateTime::currentDateTimeUtc());
    // A negative age means that the clock was set back, and forces a new check. With a ttl of 60,
    // a check 200 seconds old is still fresh, since 300 is the least; one 400 seconds old isn't.
    return age >= 0 && age < qMax<qint64>(current.document.ttlSeconds, 300);
}

struct LocalServer {
    QString providerId, name, listURL, listKey, nameKey;
};

// The parameters are taken by value, so they live in the coroutine's frame across the wait. A
// failed request leaves the answer empty, and the list with it.
QCoro::Task<QList<VexoAIDiscoveredLocalModel>> modelsOf(LocalServer server, VexoAIModelCatalogDocument catalog) {
    const Platform::Http::Request request{.url = QUrl(server.listURL), .timeout = std::chrono::milliseconds(1400)};
    QJsonObject answer;
    try {
        const auto response = co_await Platform::Http::send(request);
        if (response.ok()) answer = LenientJson::object(response.body);
    } catch (const Platform::Http::Error&) { // most computers run no such server
    }
    QList<VexoAIDiscoveredLocalModel> found;
    for (const QJsonObject& entry : LenientJson::objects(answer.value(server.listKey))) {
        const QString name = entry[server.nameKey].toString(), id = server.providerId + "/" + name;
        if (name.isEmpty() || entry.contains("remote_host")) continue; // Ollama sends those to a cloud of its own
        // The full id goes first, so that this provider's own entry is preferred: "ollama/abc",
        // then "abc" under whichever provider comes first.
        auto match = catalog.model(id);
        if (!match) match = catalog.model(name);
        VexoAIDiscoveredLocalModel model{id,   server.providerId,
                                         name, match ? match->displayName : QString(name + " (" + server.name + ")"),
                                         {},   match};
        // The bounds keep the conversion within qint64: a negative size becomes 0, a huge one
        // 2^62.
        if (entry["size"].isDouble()) model.sizeBytes = qint64(std::clamp(entry["size"].toDouble(), 0.0, 0x1p62));
        found.append(model);
    }
    co_return found;
}

} // namespace

VexoAIModelRegistry::VexoAIModelRegistry(const std::optional<QString>& cacheDirectory,
                                         std::optional<QString> remoteURLOverride)
    : m_cacheDirectory(cacheDirectory.value_or(Files::applicationSupport() + "/PellandOn/AI"))
    , m_remoteURLOverride(std::move(remoteURLOverride)) {}

VexoAIModelRegistry& VexoAIModelRegistry::shared() {
    // Never deleted, so it can still be used while other static objects are being destroyed at
    // exit.
    static auto* registry = new VexoAIModelRegistry;
    return *registry;
}

QString VexoAIModelRegistry::defaultCatalogURL() { return "https://www.pellandon.example/api/v1/ai/models.json"; }
QString VexoAIModelRegistry::catalogURLDefaultsKey() { return vexoIdentifier("aiModelsURL"); }

QString VexoAIModelRegistry::resolvedCatalogURL(const std::optional<QString>& override) {
    return ServiceAddress{"PELLANDON_AI_MODELS_URL", catalogURLDefaultsKey(), defaultCatalogURL()}.resolved(override);
}

VexoAIModelCatalogDocument VexoAIModelRegistry::loadBundledFallback() {
    try {
        return Json::read<VexoAIModelCatalogDocument>(aiResource("Catalog/ai-models-default.json"));
    } catch (const Platform::Error&) {
        // Even without the bundled file there is a valid document, with no providers or models.
        // Its ttl of 21600 seconds is six hours.
        return {1, "fallback", Json::dateText(QDateTime::currentDateTimeUtc()), 21600, defaultCatalogURL(), {}, {}};
    }
}

QCoro::Task<Current> VexoAIModelRegistry::loadCurrent() {
    if (!m_current) {
        const Current read =
            co_await Platform::inBackground(readCatalog, m_cacheDirectory, resolvedCatalogURL(m_remoteURLOverride));
        // Tested again because another call may have filled it during the wait, perhaps with a
        // newer download that this older reading would replace.
        if (!m_current) m_current = read;
    }
    co_return *m_current;
}

QCoro::Task<Current> VexoAIModelRegistry::syncIfNeeded(bool force) {
    // Loaded even when forced, so that a failed download has a catalogue to fall back on.
    Current current = co_await loadCurrent();
    if (!force && isFresh(current)) co_return current;
    try {
        const Current synced = co_await download(current, force);
        // Kept without the updated flag, which belongs to this one call; later callers would
        // otherwise see it as their own.
        m_current = {synced.document, synced.meta};
        co_return synced;
    } catch (const Platform::Error&) { // not noted as a check, so the next call tries again
        current.failed = true;
        co_return current;
    }
}

// Works on a copy, so an exception halfway leaves m_current untouched, its time of the last check
// included.
QCoro::Task<Current> VexoAIModelRegistry::download(Current current, bool force) {
    VexoAIModelSyncMeta& meta = current.meta;
    meta.sourceUrl = resolvedCatalogURL(m_remoteURLOverride);
    meta.lastCheckedAt = Json::dateText(QDateTime::currentDateTimeUtc());
    Platform::Http::Request request{
        .url = QUrl(meta.sourceUrl),
        .headers = {{"Accept", "application/json"}, {"User-Agent", "VexoKit-AICatalog/1.0"}},
        .timeout = std::chrono::seconds(8)};
    // A forced sync leaves the tag out and so asks for the whole catalogue, even if it is
    // unchanged.
    if (!force && meta.etag && !meta.etag->isEmpty()) request.headers.insert("If-None-Match", meta.etag->toLatin1());
    const auto response = co_await Platform::Http::send(request);

    // On a 304 the document stays, and only the address and the time of the check are new.
    if (response.status != 304) {
        if (!response.ok()) throw Platform::Error("The catalogue was refused.");
        current.document = co_await Platform::inBackground(Json::read<VexoAIModelCatalogDocument>, response.body);
        if (current.document.models.isEmpty()) throw Platform::Error("The catalogue is empty.");
        current.updated = true;
        if (response.headers.contains("etag")) meta.etag = QString::fromLatin1(response.headers["etag"]);
        meta.lastSyncedAt = meta.lastCheckedAt;
        meta.catalogVersion = current.document.catalogVersion;
        meta.origin = VexoAICatalogOrigin::remote;
        // The catalogue is written before its metadata. If the program stops in between, the old
        // tag merely causes another download.
        m_cacheIsBehind = !co_await Platform::inBackground(writeCached, m_cacheDirectory, modelsFile, response.body);
    }
    // Beside an older catalogue the new tag would keep that one in force for good.
    if (!m_cacheIsBehind) co_await Platform::inBackground(writeCached, m_cacheDirectory, metaFile, Json::write(meta));
    co_return current;
}

QCoro::Task<QList<VexoAIDiscoveredLocalModel>> VexoAIModelRegistry::discoverLocalModels(VexoAILocalServers servers) {
    const Current current = co_await loadCurrent();
    const auto base = ServiceAddress::withoutOuterSlashes;
    const LocalServer ollama{"ollama", "Ollama", base(servers.ollamaBaseURL) + "/api/tags", "models", "name"};
    const LocalServer lmStudio{"lmstudio", "LM Studio", base(servers.lmStudioBaseURL) + "/models", "data", "id"};
    auto found = co_await modelsOf(ollama, current.document);
    // An address that names no port means 80, the default of HTTP.
    const quint16 port = quint16(QUrl(servers.lmStudioBaseURL).port(80));
    // Looked up before the request is sent, because connecting is itself what would disturb a
    // debugger's guest.
    const QString program = co_await Platform::inBackground(Platform::programListeningOn, port);
    const QRegularExpression debugger(servers.debuggers, QRegularExpression::CaseInsensitiveOption);
    if (!program.isEmpty() && !program.contains(debugger)) // another user's has no name here, and may be one
        found += co_await modelsOf(lmStudio, current.document);
    co_return found;
}
