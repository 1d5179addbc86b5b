/*
 * Checks the hash, the key derivation and the cipher against fixed answers, and the random source
 * and the password check by what they must not do. The cipher works in place: apply() changes the
 * caller's bytes, in as many pieces as one likes, and the tag is made or verified after the last
 * of them.
 */
#include "Platform/Security/Cipher.h"
#include "Platform/Security/Hash.h"
#include "Platform/Security/Random.h"
#include "Platform/Security/UserPassword.h"
#include <gtest/gtest.h>

using namespace Platform::Security;

namespace {

QByteArray hex(const char* digits) { return QByteArray::fromHex(digits); }

TEST(Hash, KnownAnswers) {
    EXPECT_EQ(Sha256::hex("abc"), QStringLiteral("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
    Sha256 pieces;
    pieces.add("a");
    // An empty piece must leave the digest as it is.
    pieces.add({});
    pieces.add("bc");
    EXPECT_EQ(pieces.result(), Sha256::of("abc"));
    EXPECT_TRUE(constantTimeEqual("abc", "abc"));
    EXPECT_FALSE(constantTimeEqual("abc", "abd"));
    EXPECT_FALSE(constantTimeEqual("abc", "abcd"));
    EXPECT_TRUE(constantTimeEqual({}, ""));
}

TEST(Cipher, KnownAnswers) {
    EXPECT_EQ(deriveKey("passwd", "salt", 1), hex("55a1fa4ae808556f7f2768adb58865222bdc39ffaea92a38ec66276b6d81d7a5"));
    // Test case 16 of the mode's own publication.
    const auto key = hex("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    const auto nonce = hex("cafebabefacedbaddecaf888"), header = hex("feedfacedeadbeeffeedfacedeadbeefabaddad2");
    const auto plain = hex("d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
                           "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39");
    QByteArray data = plain;
    AesGcm seal(AesGcm::Direction::seal, key, nonce, header);
    // Cut at 7, inside a 16-byte block, to show that the key stream goes on between calls.
    seal.apply(data.data(), 7);
    seal.apply(data.data() + 7, data.size() - 7);
    EXPECT_EQ(data, hex("522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
                        "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662"));
    const QByteArray tag = seal.tag();
    EXPECT_EQ(tag, hex("76fc6ece0f4e1768cddf8853bb2d551b"));

    const auto open = [&](QByteArray sealed, const QByteArray& header) {
        AesGcm cipher(AesGcm::Direction::open, key, nonce, header);
        // The bytes are already decrypted when the tag is checked, so a failure must discard them.
        cipher.apply(sealed.data(), sealed.size());
        return cipher.verify(tag) ? sealed : QByteArray();
    };
    EXPECT_EQ(open(data, header), plain);
    EXPECT_EQ(open(data, {}), QByteArray());
    // A single flipped bit must be enough to fail the tag, as the other header was above.
    data[3] = char(data[3] ^ 1);
    EXPECT_EQ(open(data, header), QByteArray());
    EXPECT_THROW(AesGcm(AesGcm::Direction::open, "short", nonce), CipherError);
}

TEST(Random, IsNotRepeated) {
    EXPECT_EQ(randomBytes(32).size(), 32);
    // Two equal draws of 256 random bits are too unlikely to ever fail this by chance.
    EXPECT_NE(randomBytes(32), randomBytes(32));
}

TEST(UserPassword, AWrongOneIsRefused) {
    EXPECT_FALSE(checkUserPassword(QStringLiteral("surely not \n the password")).result());
    EXPECT_FALSE(checkUserPassword({}).result());
}

} // namespace
