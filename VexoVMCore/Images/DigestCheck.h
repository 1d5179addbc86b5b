/*
 * Checks a blob while it streams: add() takes the pieces in order and fails as soon as they exceed
 * the promised size, and finish(), called once after the last, finds missing bytes and compares
 * the digest. Until finish() returns, nothing is proven about the content.
 */
#pragma once
#include "Platform/Security/Hash.h"
#include "VexoKit/Texts/VexoText.h"
#include "VexoVMCore/Images/OCIImageReference.h"

// Holds bytes that come piece by piece against the size and the digest that a manifest promised. Throws OCIError.
class DigestCheck {
public:
    DigestCheck(QString digest, qint64 size) : m_digest(std::move(digest)), m_missing(size) {}

    void add(QByteArrayView bytes) {
        if ((m_missing -= bytes.size()) < 0) fail(vexoText("it is larger than announced", "bildirilenden büyük"));
        m_hash.add(bytes);
    }
    void finish() {
        if (m_missing > 0) fail(vexoText("it is smaller than announced", "bildirilenden küçük"));
        // Compared as text, so a digest of another algorithm than sha256 fails here too.
        if (m_digest != QString::fromLatin1("sha256:" + m_hash.result().toHex()))
            fail(vexoText("its checksum is another", "sağlama toplamı farklı"));
    }

private:
    [[noreturn]] void fail(const QString& problem) const {
        const QString layer = m_digest.left(19);
        throw OCIError(vexoText("The layer {0} is damaged: {1}.", "{0} katmanı hasarlı: {1}.", {layer, problem}));
    }

    QString m_digest;
    qint64 m_missing;
    Platform::Security::Sha256 m_hash;
};
