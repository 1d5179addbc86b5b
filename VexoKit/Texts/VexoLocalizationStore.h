#pragma once
#include "VexoKit/Texts/LoadedLanguageCatalog.h"
#include "VexoKit/Texts/VexoLanguage.h"
#include <array>
#include <atomic>
#include <memory>
#include <mutex>

// Where texts in other languages come from: packs in several folders, read once a language, and texts of the user's own
// that replace any other. Looking up reads an unchanging state: threads don't wait for each other.
class VexoLocalizationStore {
public:
    explicit VexoLocalizationStore(const QStringList& searchDirectories = {},
                                   QString lastResort = developmentDirectory());
    static VexoLocalizationStore& shared();

    QString resolve(const QString& key, const QString& en, const QString& tr, VexoLanguage language,
                    const QStringList& values = {});
    // For a text that isn't ours: one that begins like a template of ours is no sentence of it.
    QString resolveForeign(const QString& en, const QString& tr, VexoLanguage language);

    void preloadIfNeeded(VexoLanguage language);
    void reloadCatalogs(); // reads the packs anew when they are next needed
    // Its packs win over those of all other folders.
    void registerSearchDirectory(const QString& folder);
    // Replaces the user's own texts by those of a file; throws, and keeps them, when it can't be read.
    void loadJSONPack(const QString& path);
    void clearCustomPack();

    static QString sharedSuiteLocalizationsDirectory();
    static QString customLanguagePacksDirectory();
    static QString developmentDirectory(); // the packs among the sources, for a program that isn't installed

private:
    struct State {
        quint64 number = 0; // no two states of any store have the same
        QHash<QString, QString> overrides;
        QStringList extraDirectories; // the one registered last comes first
        std::array<std::shared_ptr<const LoadedLanguageCatalog>, VexoLanguage::zhHant + 1> catalogs;
        quint64 reloads = 0;
        void forgetCatalogs() {
            catalogs = {};
            ++reloads;
        }
    };
    const State& state() const; // until the next call on the same thread
    template<class F> void change(F&& edit);
    template<class F>
    QString resolveBy(const QString& key, const QString& en, const QString& tr, VexoLanguage language, F&& lookup);
    const LoadedLanguageCatalog& catalog(VexoLanguage language);
    QStringList candidateDirectories(const State& state) const;

    const QString m_lastResort; // every other folder ranks above it
    mutable std::mutex m_mutex; // of m_state itself, taken for moments and never to look a text up
    std::shared_ptr<const State> m_state;
    std::atomic<quint64> m_number;
};
