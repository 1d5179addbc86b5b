#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <libsecret/secret.h>

namespace VexoKeychainStore {
namespace {

SecretSchema schemaNamed(const char* name, SecretSchemaFlags flags) {
    return {name, flags, {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}}};
}

// Secrets that were saved under the former name are found all the same, and leave it when they are saved again.
const QByteArray schemaName = vexoIdentifier(QStringLiteral("Secret")).toUtf8();
const SecretSchema schema = schemaNamed(schemaName.constData(), SECRET_SCHEMA_DONT_MATCH_NAME);
const SecretSchema formerSchema = schemaNamed("com.vexovm.Secret", SECRET_SCHEMA_NONE);

class Attributes {
public:
    Attributes(const QString& service, const QString& account)
        : m_table(g_hash_table_new_full(g_str_hash, g_str_equal, nullptr, g_free)) {
        g_hash_table_insert(m_table, gpointer("service"), g_strdup(service.toUtf8().constData()));
        g_hash_table_insert(m_table, gpointer("account"), g_strdup(account.toUtf8().constData()));
    }
    ~Attributes() { g_hash_table_unref(m_table); }
    operator GHashTable*() const { return m_table; }

private:
    GHashTable* m_table;
};

// Neither unlocks nor reads: a locked keyring tells what it holds. Nothing if no keyring answers.
std::optional<bool> holds(const QString& service, const QString& account) {
    GError* error = nullptr;
    GList* found =
        secret_password_searchv_sync(&schema, Attributes(service, account), SECRET_SEARCH_NONE, nullptr, &error);
    const auto answer = error ? std::nullopt : std::optional(found != nullptr);
    g_clear_error(&error);
    g_list_free_full(found, g_object_unref);
    return answer;
}

} // namespace

void save(const QString& secret, const QString& service, const QString& account) {
    GError* error = nullptr;
    const QByteArray label = (service + QStringLiteral(": ") + account).toUtf8();
    if (secret_password_storev_sync(&schema, Attributes(service, account), SECRET_COLLECTION_DEFAULT, label.constData(),
                                    secret.toUtf8().constData(), nullptr, &error)) {
        secret_password_clearv_sync(&formerSchema, Attributes(service, account), nullptr, nullptr);
        return;
    }
    const QString reason = error ? QString::fromUtf8(error->message) : QString();
    g_clear_error(&error);
    throw VexoKeychainError(vexoText(QStringLiteral("The desktop's keyring did not save the secret. %1").arg(reason),
                                     QStringLiteral("Masaüstü anahtarlığı gizli veriyi kaydetmedi. %1").arg(reason)));
}

std::optional<QString> load(const QString& service, const QString& account) {
    gchar* secret = secret_password_lookupv_sync(&schema, Attributes(service, account), nullptr, nullptr);
    if (!secret) return {};
    const QString text = QString::fromUtf8(secret);
    secret_password_free(secret);
    return text;
}

bool exists(const QString& service, const QString& account) { return holds(service, account) == true; }

bool remove(const QString& service, const QString& account) {
    secret_password_clearv_sync(&schema, Attributes(service, account), nullptr, nullptr);
    return holds(service, account) == false; // clearing passes over what is locked without a word
}

} // namespace VexoKeychainStore
