#pragma once
#include "Platform/Security/Hash.h"
#include "VexoVMCore/Images/OCIImageReference.h"

// Holds bytes that come piece by piece against the size and the digest that a manifest promised. Throws OCIError.
class DigestCheck {
public:
    DigestCheck(QString digest, qint64 size) : m_digest(std::move(digest)), m_missing(size) {}

    void add(QByteArrayView bytes) {
        if ((m_missing -= bytes.size()) < 0) fail(QStringLiteral("it is larger than announced"));
        m_hash.add(bytes);
    }
    void finish() {
        if (m_missing > 0) fail(QStringLiteral("it is smaller than announced"));
        if (m_digest != QString::fromLatin1("sha256:" + m_hash.result().toHex()))
            fail(QStringLiteral("its checksum is another"));
    }

private:
    [[noreturn]] void fail(const QString& problem) const {
        throw OCIError(OCIError::Kind::damaged,
                       QStringLiteral("The layer %1 is damaged: %2.").arg(m_digest.left(19), problem));
    }

    QString m_digest;
    qint64 m_missing;
    Platform::Security::Sha256 m_hash;
};
