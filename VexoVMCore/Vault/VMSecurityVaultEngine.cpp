/*
 * Encrypts and decrypts data and whole machine archives under a password. newVault() and
 * openVault() check their input and share vault(), which derives the key from password and salt
 * and sets up the cipher. Small data is handled in memory, while export seals the archive piece by
 * piece as it is written. Import goes through the file with VaultReader: first to find the
 * password that fits, then to verify everything, and last to unpack.
 */
#include "VexoVMCore/Vault/VMSecurityVaultEngine.h"
#include "Platform/Foundation/Files.h"
#include "Platform/Security/Cipher.h"
#include "Platform/Security/Random.h"
#include "Platform/Virtualization/GuestGround.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Disks/ExportTarget.h"
#include "VexoVMCore/Disks/VMBundleArchive.h"
#include "VexoVMCore/Machines/VMMachineSpec.h"

using Platform::Security::AesGcm;
using Kind = VMProVaultError::Kind;

namespace {

// A vault file: magic, salt, nonce, the archive in AES-256-GCM, and its tag. The first two are authenticated with it.
const QByteArray magic = QByteArrayLiteral("VVM1"), gzipMagic = QByteArrayLiteral("\x1f\x8b\x08");
// The 4 is the length of magic, so the two must change together. The header is thus 36 bytes long,
// and the nonce follows it.
constexpr qsizetype saltSize = 32, headerSize = 4 + saltSize, startSize = headerSize + AesGcm::nonceSize;

struct Vault {
    QByteArray start;
    AesGcm cipher;
};

// The start must be exactly startSize long, as everything after the header is taken for the nonce.
// The last argument of deriveKey isn't stored in the file, so changing it would shut out existing
// vaults.
Vault vault(AesGcm::Direction direction, const QByteArray& start, const QString& password) {
    QByteArray key;
    try {
        key = Platform::Security::deriveKey(password.toUtf8(), start.mid(magic.size(), saltSize), 200'000);
    } catch (const Platform::Security::CipherError&) {
        throw VMProVaultError(Kind::keyDerivationFailed);
    }
    return {start, AesGcm(direction, key, start.mid(headerSize), start.first(headerSize))};
}

void requirePassword(const QString& password) {
    if (password.isEmpty()) throw VMProVaultError(Kind::emptyPassword);
}

Vault newVault(const QString& password) {
    requirePassword(password);
    QByteArray random;
    try {
        // One draw gives the salt and then the nonce. With a new salt each vault has its own key,
        // so no nonce is used twice under the same one.
        random = Platform::Security::randomBytes(saltSize + AesGcm::nonceSize);
    } catch (const std::exception& error) {
        throw VMProVaultError(Kind::ioFailure,
                              QStringLiteral("CSPRNG salt generation failed (%1)").arg(Platform::errorText(error)));
    }
    return vault(AesGcm::Direction::seal, magic + random, password);
}

Vault openVault(const QByteArray& start, qint64 size, const QString& password) {
    // At least one byte must lie between the start and the tag. Checking this first spares a
    // needless key derivation.
    if (size <= startSize + AesGcm::tagSize || !start.startsWith(magic))
        throw VMProVaultError(Kind::invalidEncryptedArchive);
    return vault(AesGcm::Direction::open, start, password);
}

// The archive in a vault file, from its beginning. Reading to the end throws unless every byte was genuine.
class VaultReader {
public:
    // The key is derived anew for each reader. openVault() refuses a file that is too small before
    // m_left is computed from its size.
    VaultReader(QFile& file, const QString& password, VMDiskMeter& meter)
        : m_file(file)
        , m_meter(meter)
        , m_vault(openVault(start(), file.size(), password))
        , m_left(file.size() - startSize - AesGcm::tagSize) {}

    // Gives up to size bytes, and 0 at the end, once the tag has been checked. Ask for at least
    // one byte: a request for none is taken for the end.
    qsizetype read(char* buffer, qsizetype size) {
        size = qMin<qint64>(size, m_left);
        if (size == 0) {
            // The exchange lets a caller ask again at the end without a second tag being read from
            // the file.
            if (!std::exchange(m_verified, true) && !m_vault.cipher.verify(take(AesGcm::tagSize)))
                throw VMProVaultError(Kind::wrongPasswordOrCorrupted);
            return 0;
        }
        take(buffer, size);
        m_vault.cipher.apply(buffer, size);
        m_left -= size;
        m_meter.advance(size);
        return size;
    }

private:
    QByteArray start() {
        // Several readers use the same file one after another, so each has to go back to the
        // beginning.
        if (!m_file.seek(0))
            throw Platform::Files::Error(m_file.fileName(), Platform::systemError(m_file.errorString()));
        return m_file.size() < startSize ? QByteArray() : take(startSize);
    }
    QByteArray take(qsizetype size) {
        QByteArray bytes(size, Qt::Uninitialized);
        take(bytes.data(), size);
        return bytes;
    }
    void take(char* buffer, qsizetype size) {
        // A short read is an error too, for instance when the file shrank after its size was
        // taken.
        if (m_file.read(buffer, size) != size)
            throw Platform::Files::Error(m_file.fileName(), Platform::systemError(m_file.errorString()));
    }

    // The order matters: members are initialized as declared, and making m_vault already reads
    // from m_file.
    QFile& m_file;
    VMDiskMeter& m_meter;
    Vault m_vault;
    qint64 m_left;
    bool m_verified = false;
};

// Reading all of it takes minutes where it is large. After a slip in the password nothing begins like an archive.
// Earlier versions took the line break along that a pasted password may end with.
QString passwordThatFits(QFile& file, const QString& typed, VMDiskMeter& meter) {
    for (const QString& password : {typed, typed + u'\n'}) {
        // Filled with zeros, so content shorter than the three bytes can't match. A wrong password
        // passes by chance about once in 16.7 million times, and the full check during import then
        // refuses it.
        QByteArray start(gzipMagic.size(), '\0');
        VaultReader(file, password, meter).read(start.data(), start.size());
        if (start == gzipMagic) return password;
    }
    throw VMProVaultError(Kind::wrongPasswordOrCorrupted);
}

} // namespace

namespace VMSecurityVaultEngine {

QByteArray encryptData(const QByteArray& plain, const QString& password) {
    Vault vault = newVault(password);
    QByteArray sealed = vault.start + plain;
    // Encrypts in place behind the start, which has to stay readable. The tag is only complete
    // after this.
    vault.cipher.apply(sealed.data() + startSize, plain.size());
    return sealed + vault.cipher.tag();
}

QByteArray decryptData(const QByteArray& sealed, const QString& password) {
    requirePassword(password);
    // This takes the password exactly as given; the second try with a line break belongs to
    // import. openVault() also ensures that there is a tag to cut off below.
    Vault vault = openVault(sealed.left(startSize), sealed.size(), password);
    QByteArray plain = sealed.mid(startSize).chopped(AesGcm::tagSize);
    vault.cipher.apply(plain.data(), plain.size());
    // The bytes are decrypted by now but leave this function only if the tag matches.
    if (!vault.cipher.verify(QByteArrayView(sealed).last(AesGcm::tagSize)))
        throw VMProVaultError(Kind::wrongPasswordOrCorrupted);
    return plain;
}

// GCM can encrypt just under 64 GiB with one nonce. The export below reports a cipher error during
// writing with this text.
QString tooLargeForVault() {
    return vexoText("An encrypted vault holds up to 64 GB.", "Şifreli bir kasa en fazla 64 GB alır.");
}

void exportEncryptedBundle(const VMMachineClaim& claim, const VMMachineSpec& machine, const QString& destination,
                           const QString& password, const VMDiskWork& work) {
    claim.mustCover(machine.bundlePath);
    // Comes before the target is made, so an empty password fails without touching the
    // destination.
    Vault vault = newVault(password);
    ExportTarget target(destination, machine);
    target.append(vault.start.constData(), vault.start.size());
    // Encrypts in the archive writer's own buffer, whose plain bytes are gone afterwards.
    const auto seal = [&](char* bytes, qsizetype size) {
        vault.cipher.apply(bytes, size);
        target.append(bytes, size);
    };
    try {
        VMBundleArchive::write(machine, seal, work);
    } catch (const Platform::Security::CipherError&) {
        throw VMProVaultError(Kind::ioFailure, tooLargeForVault());
    }
    const QByteArray tag = vault.cipher.tag();
    // The tag covers all the bytes before it, so it goes last, and the target is committed only
    // once it is complete.
    target.append(tag.constData(), tag.size());
    target.commit(work);
}

VMBundleArchive::Imported importEncryptedBundle(const QString& path, const QString& storageRoot,
                                                const QString& password, const VMDiskWork& work) {
    requirePassword(password);
    const auto file = Platform::GuestGround::openFile(path);
    // Twice the size, because the whole file is read once to verify it and once to unpack it.
    VMDiskMeter meter(work, 2 * file->size());
    const QString fitting = passwordThatFits(*file, password, meter);
    {
        // Nothing is unpacked before all of it is known to be genuine.
        VaultReader reader(*file, fitting, meter);
        QByteArray buffer(1 << 20, Qt::Uninitialized);
        // The bytes are thrown away. What counts is the last call, which checks the tag and throws
        // if it doesn't match.
        while (reader.read(buffer.data(), buffer.size()) > 0) {
        }
    }
    // A new reader is needed, as the cipher and the count of bytes left in the first one are used
    // up.
    VaultReader reader(*file, fitting, meter);
    const auto read = [&](char* buffer, qsizetype size) { return reader.read(buffer, size); };
    return VMBundleArchive::read(read, storageRoot, file->size());
}

} // namespace VMSecurityVaultEngine
