/*
 * Checks the address of the web feedback form and the refusal of unusable base addresses, both for
 * building that form's address and for submitting a report.
 */
#include "Tests/Support/Await.h"
#include "VexoKit/Feedback/VexoFeedbackService.h"
#include <QUrlQuery>
#include <gtest/gtest.h>

TEST(VexoFeedbackService, TheWebFormKnowsTheProgram) {
    const VexoAppVersion version{QStringLiteral("1.2.3"), QStringLiteral("4")};
    // The blanks around the base and its trailing slash are dropped, and the path follows the
    // language. The application's name is reduced to lower-case letters and digits, "My App 2.0"
    // becoming "myapp20".
    const QUrl url =
        VexoFeedbackService::webFeedbackURL(QStringLiteral("My App 2.0"), version, VexoFeedbackKind::newApp,
                                            VexoLanguage::tr, QStringLiteral(" https://a.example/x/ "));
    EXPECT_EQ(url.toString(QUrl::RemoveQuery), QStringLiteral("https://a.example/x/tr/geri-bildirim"));
    const QUrlQuery query(url);
    EXPECT_EQ(query.queryItemValue(QStringLiteral("type")), QStringLiteral("new_app"));
    EXPECT_EQ(query.queryItemValue(QStringLiteral("app")), QStringLiteral("myapp20"));
    EXPECT_EQ(query.queryItemValue(QStringLiteral("version")), QStringLiteral("1.2.3"));
    EXPECT_TRUE(VexoFeedbackService::webFeedbackURL({}, {}, VexoFeedbackKind::bug, VexoLanguage::ptBR)
                    .path()
                    .startsWith(QStringLiteral("/pt-BR/feedback")));
}

// Gives the kind of error that submitting ends with, or nothing if it succeeds. Exceptions of
// other types pass through and fail the test.
static std::optional<VexoFeedbackError::Kind> refusal(const VexoFeedbackReport& report) {
    try {
        await(VexoFeedbackService::submit(report));
        return {};
    } catch (const VexoFeedbackError& error) {
        return error.kind;
    }
}

TEST(VexoFeedbackService, ABaseThatIsNoWebAddressIsNeitherOpenedNorSentTo) {
    // The bases have a blank in the host or path, no scheme, a scheme other than the web's, or
    // nothing but slashes.
    for (const char* base : {"https://a b.example", "https://a.example/b c", "a.example", "file://host/tmp", "///"}) {
        EXPECT_FALSE(
            VexoFeedbackService::webFeedbackURL("App", {}, VexoFeedbackKind::bug, VexoLanguage::en, base).isValid())
            << base;
        EXPECT_EQ(refusal({.email = "a@b.c", .message = "0123456789", .baseURL = base}),
                  VexoFeedbackError::Kind::invalidEndpoint)
            << base;
    }
}
