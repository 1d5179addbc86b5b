/*
 * Tests vaults from two sides. An input that starts like a vault must either be refused by
 * decryption and import alike, or hold exactly the known archive. Any other input is sealed first,
 * then opened, cut short and imported, so that the unpacking behind the encryption also meets
 * arbitrary bytes.
 */
#include "Fuzzers/Support/Packed.h"
#include "VexoVMCore/Disks/Gzip.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include <dlfcn.h>

// The tag turns every changed vault away. So an input that is no vault is what somebody who knows the password has
// sealed.

// Takes the place of OpenSSL's in this program, with one round: all of them would leave time for an input a second.
extern "C" int PKCS5_PBKDF2_HMAC(const char* password, int passwordSize, const uchar* salt, int saltSize,
                                 int /*rounds*/, const void* digest, int keySize, uchar* key) {
    // Looks up the next definition after this one, which is OpenSSL's. A plain call by name would
    // end up here again.
    static const auto derive = reinterpret_cast<decltype(&PKCS5_PBKDF2_HMAC)>(::dlsym(RTLD_NEXT, "PKCS5_PBKDF2_HMAC"));
    return derive(password, passwordSize, salt, saltSize, 1, digest, keySize, key);
}

using namespace VMSecurityVaultEngine;

static QByteArray archiveOfAMachine() {
    QByteArray bytes;
    const QByteArray tar = Fuzzer::packed("ustar", {{"a.vexovm/disk.img", "disk"}});
    GzipWriter writer([&](char* more, qsizetype size) { bytes.append(more, size); });
    writer.write(tar.constData(), tar.size());
    writer.finish();
    return bytes;
}

// Imports into an empty folder, which must still be empty when the import fails. The error then
// goes on to the caller.
static void importVault(const QByteArray& vault) {
    const QTemporaryDir folder, root;
    try {
        importEncryptedBundle(Fuzzer::written(folder, "vault", vault), root.path(), "password");
    } catch (const Platform::Error&) {
        Fuzzer::demand(Fuzzer::namesIn(root.path()).isEmpty(), "nothing stays of a vault that is refused");
        throw;
    }
}

// Only a vault error counts as a refusal. Others pass through to the caller.
static bool isRefused(const std::function<void()>& opening) {
    try {
        opening();
        return false;
    } catch (const VMProVaultError&) {
        return true;
    }
}

QList<QByteArray> Fuzzer::seeds() { return {encryptData(archiveOfAMachine(), "password"), archiveOfAMachine()}; }

void Fuzzer::feed(const QByteArray& input) {
    if (input.startsWith("VVM")) {
        // Compared with what the sealed seed contains, so archiveOfAMachine() has to give the same
        // bytes at every call.
        static const QByteArray genuine = archiveOfAMachine();
        QByteArray plain;
        // Decryption and import must agree: what the one refuses, the other may not unpack.
        if (isRefused([&] { plain = decryptData(input, "password"); }))
            return demand(isRefused([&] { importVault(input); }), "nothing of a changed vault is unpacked");
        demand(plain == genuine, "a changed vault is refused");
        return importVault(input);
    }
    const QByteArray vault = encryptData(input, "password");
    demand(decryptData(vault, "password") == input, "what is sealed comes out as it was");
    demand(isRefused([&] { importVault(vault.chopped(1)); }), "a vault that is cut off is refused");
    // Comes last, since it throws when the sealed bytes are no proper archive.
    importVault(vault);
}
