/*
 * Pins down how product names are turned into identities. Loose names go through resolve, while
 * stored ones go through fromRawValue or JSON, which accept the exact form only. The second test
 * also fixes the number of products, some of their positions and the form of their stored names.
 */
#include "VexoKit/Identity/VexoAppIdentity.h"
#include <gtest/gtest.h>

namespace {

using Identity = VexoAppIdentity;

TEST(VexoAppIdentity, NamesResolveAsPeopleAndSystemsWriteThem) {
    // Case, spaces, underscores and hyphens do not matter, and of a dotted name the last part that
    // is not empty counts: "org.example.vexo-vm" is found by "vexo-vm", but "VexoVM.app" is looked
    // up as "app" and fails.
    const struct {
        const char* name;
        std::optional<Identity> identity;
    } cases[] = {
        {"vexovm", Identity::vexoVM},
        {"VexoVM", Identity::vexoVM},
        {"Vexo VM", Identity::vexoVM},
        {"VEXO_VM", Identity::vexoVM},
        {"org.example.vexo-vm", Identity::vexoVM},
        {"vexovm.", Identity::vexoVM},
        {"Vexo Memory Tool", Identity::vexoMemory},
        {"VexoVM.app", {}},
        {"", {}},
        {".", {}},
        {"...", {}},
        {"vexovmé", {}},
    };
    for (const auto& [name, identity] : cases) EXPECT_EQ(Identity::resolve(QString::fromUtf8(name)), identity) << name;
}

// Files, peers and the emblems rely on the order and on the form of the names.
TEST(VexoAppIdentity, TheProductLineKeepsItsOrder) {
    ASSERT_EQ(Identity::allCases().size(), 82);
    EXPECT_EQ(Identity::vexoVM, 75);
    EXPECT_EQ(Identity::vexoMixer, 31);
    EXPECT_EQ(Identity::vexoTerminal, 49);
    for (Identity identity : Identity::allCases()) {
        const QString slug = identity.rawValue();
        EXPECT_TRUE(QRegularExpression("^[a-z]{6,16}$").match(slug).hasMatch()) << slug.toStdString();
        EXPECT_EQ(Identity::fromRawValue(slug), identity);
    }
    // Unlike resolve, this does not overlook the case of letters.
    EXPECT_FALSE(Identity::fromRawValue(u"VexoVM"));
    EXPECT_THROW(Json::decode<Identity>("VexoVM"), Json::Error);
    EXPECT_EQ(Json::decode<Identity>("vexovm"), Identity::vexoVM);
}

} // namespace
