/*
 * Finds out whether the user of this process has a password, and checks one that was typed. Both
 * run in the background and give a future. The first reads the status that passwd prints, and
 * assumes a password where it learns nothing; the second has PAM authenticate the user, with
 * answer() handing over the typed text.
 */
#include "Platform/Security/UserPassword.h"
#include "Platform/Foundation/ChildProcess.h"
#include "Platform/Foundation/Tasks.h"
#include <QFile>
#include <cstring>
#include <pwd.h>
#include <security/pam_appl.h>
#include <unistd.h>

namespace Platform::Security {
namespace {

QByteArray userName() {
    passwd entry{}, *found = nullptr;
    QByteArray buffer(16 * 1024, '\0');
    ::getpwuid_r(::getuid(), &entry, buffer.data(), size_t(buffer.size()), &found);
    // Copied, because pw_name points into the buffer, which ends with this function.
    return found ? QByteArray(found->pw_name) : QByteArray();
}

// The rules for asking a password and nothing else (no session, no mail, no message of the day).
const char* service() {
    // The first that exists wins: with no vexovm file but a common-auth, the answer is
    // common-auth.
    for (const char* name : {"vexovm", "common-auth", "system-auth"})
        if (QFile::exists(QStringLiteral("/etc/pam.d/") + QString::fromLatin1(name))) return name;
    return "login";
}

// PAM's callback for its questions. Only prompts with hidden input get the password; calloc leaves
// the other answers null. The array and the strings come from the malloc family because PAM's side
// frees them.
int answer(int count, const pam_message** messages, pam_response** responses, void* password) {
    auto* made = static_cast<pam_response*>(std::calloc(size_t(count), sizeof(pam_response)));
    if (!made) return PAM_BUF_ERR;
    for (int i = 0; i < count; ++i)
        if (messages[i]->msg_style == PAM_PROMPT_ECHO_OFF)
            made[i].resp = ::strdup(static_cast<const QByteArray*>(password)->constData());
    *responses = made;
    return PAM_SUCCESS;
}

} // namespace

QFuture<bool> userHasPassword() {
    return inBackground([] {
        QByteArray status;
        try {
            const ChildProcess child({.program = QStringLiteral("/usr/bin/passwd"),
                                      .arguments = {QStringLiteral("--status"), QString::fromLocal8Bit(userName())},
                                      .output = {.handler = [&](const QByteArray& bytes) { status += bytes; }}});
            // An account from elsewhere, such as a directory service, is unknown to passwd, and has its password.
            if (!child.exit().result().ok()) return true;
        } catch (const ChildProcess::Error&) {
            return true;
        }
        const auto fields = status.split(' '); // NAME P|L|NP …
        // "P" gives true, "L" and "NP" give false, and output with fewer than two fields counts as
        // having a password.
        return fields.size() < 2 || fields[1] == "P";
    });
}

QFuture<bool> checkUserPassword(const QString& password) {
    return inBackground([password = password.toUtf8()]() mutable {
        // PAM gets a pointer to the lambda's own copy of the password, which lasts until pam_end.
        const pam_conv conversation{.conv = answer, .appdata_ptr = &password};
        pam_handle_t* handle = nullptr;
        if (::pam_start(service(), userName().constData(), &conversation, &handle) != PAM_SUCCESS) return false;
        // The flag refuses an account with an empty password, even where the service's rules would
        // let it in.
        const int result = ::pam_authenticate(handle, PAM_DISALLOW_NULL_AUTHTOK);
        ::pam_end(handle, result);
        return result == PAM_SUCCESS;
    });
}

} // namespace Platform::Security
