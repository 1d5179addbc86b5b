#include "Fuzzers/Support/Packed.h"
#include "VexoVMCore/Disks/Gzip.h"
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"

// Only the shell: what is in a genuine vault is the archive's fuzzer's.

static QByteArray archiveOfAMachine() {
    QByteArray bytes;
    const QByteArray tar = Fuzzer::packed("ustar", {{"a.vexovm/disk.img", "disk"}});
    GzipWriter writer([&](char* more, qsizetype size) { bytes.append(more, size); });
    writer.write(tar.constData(), tar.size());
    writer.finish();
    return bytes;
}

QList<QByteArray> Fuzzer::seeds() { return {VMSecurityVaultEngine::encryptData(archiveOfAMachine(), "password")}; }

void Fuzzer::feed(const QByteArray& input) {
    const QTemporaryDir folder;
    VMSecurityVaultEngine::importEncryptedBundle(written(folder, "vault", input), folder.filePath("machines"),
                                                 "password");
    demand(VMSecurityVaultEngine::decryptData(input, "password") == archiveOfAMachine(), "a changed vault is refused");
}
