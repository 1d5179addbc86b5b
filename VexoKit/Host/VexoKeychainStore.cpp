/*
 * Saves, finds and clears secrets through libsecret, addressing them by the pair of service and
 * account. The public functions build an Attributes table and pass their libsecret call to ask(),
 * which tries a second time after a failure that isn't final and hands back value and error
 * together. A missing secret and a locked one can look alike to a plain lookup, so read() and
 * remove() follow up with holds(), which sees locked items too.
 */
#include "VexoKit/Host/VexoKeychainStore.h"
#include "VexoKit/Identity/VexoIdentifier.h"
#include "VexoKit/Texts/VexoText.h"
#include <libsecret/secret.h>

namespace VexoKeychainStore {
namespace {

// Stands before the schema, which keeps a pointer into these bytes: globals of one file are built
// in the order they are written.
const QByteArray schemaName = vexoIdentifier(QStringLiteral("Secret")).toUtf8();
const SecretSchema schema{schemaName.constData(),
                          SECRET_SCHEMA_DONT_MATCH_NAME,
                          {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}}};

class Attributes {
public:
    // The keys are literals, so the table gets no function to free them; the values are copies
    // that g_free releases with the table.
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

using Problem = std::unique_ptr<GError, decltype(&g_error_free)>;

// A false or null value alone doesn't tell "no" from "no answer": problem is set when the last
// attempt failed.
template<class T> struct Answer {
    T value;
    Problem problem;
};

// libsecret keeps one session for the whole process, which a keyring service that has started anew doesn't know: after
// a failure it is asked once more in a new one. A person who has refused to unlock the keyring isn't asked again.
template<class F> auto ask(F request) {
    GError* error = nullptr;
    auto value = request(&error);
    const bool isFinal = g_error_matches(error, SECRET_ERROR, SECRET_ERROR_IS_LOCKED) ||
                         g_error_matches(error, G_IO_ERROR, G_IO_ERROR_CANCELLED);
    if (error && !isFinal) {
        // GLib wants the error pointer to be null again before it is handed to another call.
        g_clear_error(&error);
        secret_service_disconnect();
        value = request(&error);
    }
    return Answer<decltype(value)>{value, Problem(error, g_error_free)};
}

// Neither the desktop nor D-Bus can provide one.
bool meansNoKeyring(const GError& problem) {
    const auto is = [&](GQuark domain, int code) { return g_error_matches(&problem, domain, code); };
    return is(G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) || is(G_DBUS_ERROR, G_DBUS_ERROR_NAME_HAS_NO_OWNER) ||
           is(G_IO_ERROR, G_IO_ERROR_NOT_FOUND) || is(G_IO_ERROR, G_IO_ERROR_CONNECTION_REFUSED) ||
           is(G_IO_ERROR, G_IO_ERROR_INVALID_ARGUMENT);
}

// Neither unlocks nor reads: a locked keyring tells what it holds.
Answer<bool> holds(const Attributes& attributes) {
    return ask([&](GError** error) {
        // One match is enough, so SECRET_SEARCH_ALL isn't asked for. The list is null on failure
        // as well, which leaves false beside the error.
        GList* found = secret_password_searchv_sync(&schema, attributes, SECRET_SEARCH_NONE, nullptr, error);
        const bool any = found != nullptr;
        g_list_free_full(found, g_object_unref);
        return any;
    });
}

VexoKeychainError failure(const QString& en, const QString& tr, const Problem& problem) {
    return VexoKeychainError(vexoText(en, tr), problem ? QString::fromUtf8(problem->message) : QString());
}

} // namespace

void save(const QString& secret, const QString& service, const QString& account) {
    const QByteArray label = (service + QStringLiteral(": ") + account).toUtf8(), bytes = secret.toUtf8();
    const Attributes attributes(service, account);
    const auto saved = ask([&](GError** error) {
        return secret_password_storev_sync(&schema, attributes, SECRET_COLLECTION_DEFAULT, label.constData(),
                                           bytes.constData(), nullptr, error);
    });
    if (!saved.value)
        throw failure(QStringLiteral("The desktop's keyring did not save the secret."),
                      QStringLiteral("Masaüstü anahtarlığı gizli veriyi kaydetmedi."), saved.problem);
}

std::optional<QString> read(const QString& service, const QString& account) {
    const Attributes attributes(service, account);
    const auto found =
        ask([&](GError** error) { return secret_password_lookupv_sync(&schema, attributes, nullptr, error); });
    if (found.value) {
        // Copied first, since the next call wipes and frees libsecret's buffer.
        const QString secret = QString::fromUtf8(found.value);
        secret_password_free(found.value);
        return secret;
    }
    const auto held = holds(attributes);
    // Four outcomes: no keyring at all gives nothing, another error throws, a search that finds no
    // match gives nothing, and a match that the lookup couldn't read throws.
    if (held.problem ? meansNoKeyring(*held.problem) : !held.value) return {};
    throw failure(QStringLiteral("The desktop's keyring is locked, or doesn't answer."),
                  QStringLiteral("Masaüstü anahtarlığı kilitli ya da yanıt vermiyor."),
                  held.problem ? held.problem : found.problem);
}

std::optional<QString> load(const QString& service, const QString& account) {
    try {
        return read(service, account);
    } catch (const VexoKeychainError&) {
        return {};
    }
}

// False when the keyring answered with an error, too, so it is no proof that a new secret may be
// made.
bool exists(const QString& service, const QString& account) { return holds(Attributes(service, account)).value; }

bool remove(const QString& service, const QString& account) {
    const Attributes attributes(service, account);
    ask([&](GError** error) { return secret_password_clearv_sync(&schema, attributes, nullptr, error); });
    const auto held = holds(attributes); // clearing passes over what is locked without a word
    // Without any keyring the search ends in an error, so this is false there as well.
    return !held.problem && !held.value;
}

} // namespace VexoKeychainStore
