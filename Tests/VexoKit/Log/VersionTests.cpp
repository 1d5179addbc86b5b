/*
 * Covers version numbers and the log of releases. Versions are parsed from text, and a change from
 * one to the next is checked against the kind of step announced. The log tests write a file of
 * JSON lines, load it with and without a program's name, and choose summaries by language.
 */
#include "Platform/Foundation/Files.h"
#include "VexoKit/Log/VexoAppVersion.h"
#include "VexoKit/Log/VexoReleaseLog.h"
#include <gtest/gtest.h>

namespace {

using Bump = VexoVersionBumpKind;
using Kind = VexoSemVerError::Kind;

TEST(VexoSemVer, ReadsThreeNumbers) {
    // An empty version means that the text must be refused. Spaces around it, one leading v, a
    // plus sign and leading zeros are accepted and vanish from the description. The last number is
    // 2 to the power of 63, one more than a signed 64-bit integer holds.
    const struct {
        const char *text, *version;
    } cases[] = {{" v1.4.2 ", "1.4.2"},
                 {"V10.0.1", "10.0.1"},
                 {"1.02.3", "1.2.3"},
                 {"+1.2.3", "1.2.3"},
                 {"1.2", ""},
                 {"1.2.3.4", ""},
                 {"1..3", ""},
                 {"1.2.x", ""},
                 {"1.2.3-beta", ""},
                 {"1.-2.3", ""},
                 {"1. 2.3", ""},
                 {"vv1.2.3", ""},
                 {"", ""},
                 {"1.2.9223372036854775808", ""}};
    for (const auto& [text, version] : cases) {
        const auto parsed = VexoSemVer::parsed(QString::fromUtf8(text));
        EXPECT_EQ(parsed ? parsed->description() : QString(), QString::fromUtf8(version)) << text;
    }
    try {
        VexoSemVer::parse(QStringLiteral(" x "));
        ADD_FAILURE();
    } catch (const VexoSemVerError& error) {
        // The message quotes the text as it was given, with its spaces.
        EXPECT_EQ(error.text(), "Invalid SemVer 2.0.0 string: ' x ' (expected MAJOR.MINOR.PATCH).");
    }
}

TEST(VexoSemVer, OnlySingleStepsPass) {
    // Each case starts from 1.2.3. A step back is reported as such whatever kind was announced,
    // and a jump of two is told apart from a wrong kind. 2.5.7 raises the major number by one but
    // is refused because the lower numbers did not return to zero.
    const struct {
        const char* to;
        Bump kind;
        std::optional<Kind> problem;
    } cases[] = {
        {"1.2.4", Bump::patch, {}},
        {"1.3.0", Bump::minor, {}},
        {"2.0.0", Bump::major, {}},
        {"1.2.3", Bump::build, {}},
        {"1.2.2", Bump::major, Kind::downgradeNotAllowed},
        {"1.2.5", Bump::patch, Kind::multiStepJumpBlocked},
        {"1.4.0", Bump::minor, Kind::multiStepJumpBlocked},
        {"3.0.0", Bump::major, Kind::multiStepJumpBlocked},
        {"2.5.7", Bump::major, Kind::unexpectedBumpKind},
        {"1.2.4", Bump::minor, Kind::unexpectedBumpKind},
        {"1.2.3", Bump::patch, Kind::unexpectedBumpKind},
        {"1.3.7", Bump::minor, Kind::unexpectedBumpKind},
    };
    for (const auto& [to, kind, problem] : cases) {
        // Stays empty when nothing is thrown, so one comparison covers accepted and refused steps.
        std::optional<Kind> found;
        try {
            VexoSemVer::validateTransition({1, 2, 3}, VexoSemVer::parse(QString::fromUtf8(to)), kind);
        } catch (const VexoSemVerError& error) {
            found = error.kind;
        }
        EXPECT_EQ(found, problem) << to;
    }
}

TEST(VexoReleaseLog, NewestFirstWithoutTheUnreadable) {
    QTemporaryDir folder;
    const QString path = folder.filePath("release-log.jsonl");
    Platform::Files::replace(path, R"({"app":"VexoVM","toVersion":"1.0.1"}
{"app":"vexovm","toVersion":"1.1.0","toBuild":"57"}

{"app":"Other","toVersion":"3.0.0"}
{"app":"VEXOVM","toVersion":"1.1.1","timestamp":"2026-03-01T10:00:00Z","toBuild":57}
{}
)");
    const auto records = VexoReleaseLogReader::load(path, QStringLiteral("VexoVM"));
    // The program's name is compared without regard to case, so three lines match. The one for
    // 1.1.0 is dropped because its toBuild is a string instead of a number.
    ASSERT_EQ(records.size(), 2);
    EXPECT_EQ(records[0].id(), "2026-03-01T10:00:00Z-VEXOVM-1.1.1-57");
    EXPECT_EQ(records[1].toVersion, "1.0.1");
    // Without a name, four remain: the blank line and 1.1.0 are left out, while the empty object
    // counts as a record.
    EXPECT_EQ(VexoReleaseLogReader::load(path).size(), 4);
    EXPECT_TRUE(VexoReleaseLogReader::load(folder.filePath("none")).isEmpty());
}

TEST(VexoReleaseLog, SummariesFallBackToParentThenEnglish) {
    VexoReleaseLogRecord record{.summary = QStringLiteral("plain"), .details = {QStringLiteral("a")}};
    EXPECT_EQ(record.localizedSummary(VexoLanguage::de), "plain");
    // Portuguese of Portugal has no text here and takes the Brazilian one. The Turkish text is
    // there but empty, which counts as missing, so English is used.
    record.summaryI18n = {{"en", "E"}, {"tr", ""}, {"pt-BR", "B"}};
    EXPECT_EQ(record.localizedSummary(VexoLanguage::ptPT), "B");
    EXPECT_EQ(record.localizedSummary(VexoLanguage::tr), "E");
    // Details have no translations in this record, so the plain list is returned.
    EXPECT_EQ(record.localizedDetails(VexoLanguage::tr), QStringList("a"));
}

} // namespace
