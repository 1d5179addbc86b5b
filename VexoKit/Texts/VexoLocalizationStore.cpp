/*
 * Picks the text for a language: the user's own texts first, then the given English or Turkish,
 * then the catalog of the language, that of its fallback parent, and at last the English. What a
 * lookup reads sits in a State that stays as it is once published: change() copies, edits and
 * swaps it under the mutex, and state() gives each thread the latest. Catalogs are built from the
 * folders when first needed and kept until they are forgotten.
 */
#include "VexoKit/Texts/VexoLocalizationStore.h"
#include "Platform/Foundation/Files.h"
#include "VexoKit/Texts/VexoLocalizationPack.h"
#include <QDir>

// Counts across all stores, because they share the thread_local in state(): after store A with
// number 5, store B with number 6 is seen to differ and is fetched.
static std::atomic<quint64> lastNumber = 0;

VexoLocalizationStore::VexoLocalizationStore(const QStringList& searchDirectories, QString lastResort)
    : m_lastResort(std::move(lastResort))
    , m_state(std::make_shared<State>()) {
    change([&](State& state) { state.extraDirectories = searchDirectories; });
}

VexoLocalizationStore& VexoLocalizationStore::shared() {
    static auto* store = new VexoLocalizationStore; // texts are asked for until the very end
    return *store;
}

// The mutex is taken only when the number has changed since this thread last looked. The reference
// lives as long as `seen` holds that state, so a later call, on whichever store, may end it.
const VexoLocalizationStore::State& VexoLocalizationStore::state() const {
    thread_local std::shared_ptr<const State> seen;
    if (!seen || seen->number != m_number.load(std::memory_order_acquire)) {
        const std::lock_guard lock(m_mutex);
        seen = m_state;
    }
    return *seen;
}

// The edit works on a copy, so if it throws, the current state stays. It runs with the mutex held
// and must not call state() or change(), which could lock it again.
template<class F> void VexoLocalizationStore::change(F&& edit) {
    const std::lock_guard lock(m_mutex);
    auto next = std::make_shared<State>(*m_state);
    edit(*next);
    next->number = ++lastNumber;
    m_state = next;
    m_number.store(next->number, std::memory_order_release);
}

template<class F>
QString VexoLocalizationStore::resolveBy(const QString& key, const QString& en, const QString& tr,
                                         VexoLanguage language, F&& lookup) {
    if (const auto& overrides = state().overrides; !overrides.isEmpty()) {
        // The key goes before the English. An empty key is skipped, and an empty text counts as
        // none.
        for (const QString& name : {key, en})
            if (const QString text = name.isEmpty() ? name : overrides.value(name); !text.isEmpty()) return text;
    }
    if (language == VexoLanguage::en) return en;
    if (language == VexoLanguage::tr) return tr.isEmpty() ? en : tr;
    if (const std::optional<QString> text = lookup(catalog(language))) return *text;
    if (const auto parent = language.fallbackParent())
        if (const std::optional<QString> text = lookup(catalog(*parent))) return *text;
    return en;
}

QString VexoLocalizationStore::resolve(const QString& key, const QString& en, const QString& tr, VexoLanguage language,
                                       const QStringList& values) {
    if (values.isEmpty())
        return resolveBy(key, en, tr, language,
                         [&](const LoadedLanguageCatalog& texts) { return texts.lookup(key, en); });
    // The template is looked up with its placeholders and filled afterwards, so "Start '{0}'?"
    // needs one entry whatever the name is.
    const QString text = resolveBy(key, en, tr, language,
                                   [&](const LoadedLanguageCatalog& texts) { return texts.lookupWhole(key, en); });
    return withValues(text, {values.begin(), values.end()});
}

QString VexoLocalizationStore::resolveForeign(const QString& en, const QString& tr, VexoLanguage language) {
    return resolveBy({}, en, tr, language,
                     [&](const LoadedLanguageCatalog& texts) { return texts.lookupWhole({}, en); });
}

const LoadedLanguageCatalog& VexoLocalizationStore::catalog(VexoLanguage language) {
    for (;;) {
        const State& current = state();
        if (const auto& known = current.catalogs[language]) return *known;

        QMap<QString, QString> strings, templates;
        const QStringList folders = candidateDirectories(current);
        // Belongs to the same state as the folders: if it goes from 3 to 4 while they are read,
        // the result is dropped and the loop starts again.
        const quint64 reloads = current.reloads;
        // Runs from the lowest rank to the highest, so a later insert replaces an earlier text.
        // Merging goes text by text: a custom pack with one entry changes that one and leaves the
        // rest.
        for (auto folder = folders.rbegin(); folder != folders.rend(); ++folder) {
            const auto pack = VexoLocalizationPack::inFolder(*folder, language.rawValue());
            if (!pack) continue;
            const auto merge = [](const QMap<QString, QString>& from, QMap<QString, QString>& into) {
                for (auto it = from.begin(); it != from.end(); ++it)
                    if (!it->isEmpty()) into.insert(it.key(), *it);
            };
            merge(pack->strings, strings);
            merge(pack->templates, templates);
        }
        auto built = std::make_shared<const LoadedLanguageCatalog>(strings, templates);
        change([&](State& state) {
            if (state.reloads == reloads) state.catalogs[language] = std::move(built); // else from folders of yesterday
        });
    }
}

void VexoLocalizationStore::preloadIfNeeded(VexoLanguage language) {
    // English and Turkish come with each call and need no catalog. For others the parent is read
    // too, as resolveBy may turn to it.
    if (language == VexoLanguage::en || language == VexoLanguage::tr) return;
    catalog(language);
    if (const auto parent = language.fallbackParent()) catalog(*parent);
}

QStringList VexoLocalizationStore::candidateDirectories(const State& state) const {
    return state.extraDirectories + QStringList{customLanguagePacksDirectory(),
                                                Platform::Files::resources() + QStringLiteral("/Localizations"),
                                                sharedSuiteLocalizationsDirectory(), m_lastResort};
}

void VexoLocalizationStore::reloadCatalogs() {
    change([](State& state) { state.forgetCatalogs(); });
}

void VexoLocalizationStore::registerSearchDirectory(const QString& folder) {
    const QString path = QDir::cleanPath(folder);
    change([&](State& state) {
        // A folder already listed keeps its place; the catalogs are read anew all the same.
        if (!state.extraDirectories.contains(path)) state.extraDirectories.prepend(path);
        state.forgetCatalogs();
    });
}

void VexoLocalizationStore::loadJSONPack(const QString& path) {
    const QJsonValue json = Json::parse(VexoLocalizationPack::readFile(path));
    QMap<QString, QString> texts;
    // The plain map is tried first here. Of a full pack only the strings are taken, not the
    // templates.
    try {
        texts = Json::decode<QMap<QString, QString>>(json);
    } catch (const Json::Error&) {
        texts = Json::decode<VexoLocalizationPack>(json).strings;
    }
    change([&](State& state) {
        state.overrides = QHash<QString, QString>(texts.constKeyValueBegin(), texts.constKeyValueEnd());
    });
}

void VexoLocalizationStore::clearCustomPack() {
    change([](State& state) { state.overrides.clear(); });
}

QString VexoLocalizationStore::sharedSuiteLocalizationsDirectory() {
    return Platform::Files::applicationSupport() + QStringLiteral("/PellandOn/Localizations");
}

QString VexoLocalizationStore::customLanguagePacksDirectory() {
    return sharedSuiteLocalizationsDirectory() + QStringLiteral("/Custom");
}

QString VexoLocalizationStore::developmentDirectory() { return QStringLiteral(VEXO_SOURCE_PACKS); }
